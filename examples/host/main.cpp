// The example host: shows how to use the library, and runs it on real files. This file is its command line.
#include <CLI/CLI.hpp>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <map>

#include "host.h"

namespace {

enum ExitCode { Success = 0, Failure = 1, WrongUsage = 2 };

using Verb = void (*)(const Options&);

// What the command line asks for. The parser's callbacks write into it through references, so it
// must outlive them and stay where it is.
struct Request {
    Verb verb = nullptr;
    Options options;
    std::string resources;
};

using DescribeOptions = void (*)(CLI::App& command, Options& options);

/// The options of a command are described when it is chosen: all together would take longer than many a page.
void addCommand(CLI::App& app, Request& request, const char* name, const char* description, Verb verb,
                DescribeOptions describeOptions) {
    CLI::App& command = *app.add_subcommand(name, description);
    // Lets an option that the command does not know reach the main program, so --resources may
    // also follow the verb.
    command.fallthrough();
    // Only notes the verb. It runs later, in runVerb, once the library has been started.
    command.callback([&request, verb] { request.verb = verb; });
    // Called when the command is met on the command line and before its own arguments are read, so
    // the options added here are known in time.
    command.preparse_callback([&command, &options = request.options, describeOptions](size_t) {
        command.add_option("--password", options.password, "The user's or the owner's password");
        describeOptions(command, options);
    });
}

void addInput(CLI::App& command, Options& options) {
    command.add_option("IN", options.input, "A PDF file, or an http or https URL")->required();
}

void addPageRange(CLI::App& command, Options& options) {
    // Takes "2-5" as 2 and 5, and a lone "3" as both ends. For "-3" or "2-" one part is empty, and
    // for "2-5-7" the second part is "5-7"; read() refuses these.
    const auto parse = [&options](const std::string& range) {
        const size_t dash = range.find('-');
        const std::string last = dash == range.npos ? range : range.substr(dash + 1);
        const auto read = [](std::string_view text, int& number) {
            const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
            // The whole text must have been used, or "2x" would pass as 2.
            return error == std::errc() && end == text.end();
        };
        if (!read(range.substr(0, dash), options.firstPage) || !read(last, options.lastPage) || options.firstPage < 1 ||
            options.firstPage > options.lastPage)
            throw CLI::ValidationError("--pages", "expected a range such as 2-5");
    };
    command.add_option_function<std::string>("--pages", parse, "Pages, counted from 1 (default: all)")
        ->type_name("A-B");
}

void addEncryption(CLI::App& command, Options& options) {
    // The key lengths are in bytes. The map is static because the callback below uses it after
    // this function has returned.
    static const std::map<std::string, Cipher> ciphers = {
        {"rc4-128", {.keyLength = 16, .revision = 3, .method = StdSecurityRC4}},
        {"aes-128", {.keyLength = 16, .revision = 4, .method = StdSecurityAESV2}},
        {"aes-256", {.keyLength = 32, .revision = 6, .method = StdSecurityAESV3}}};
    // The membership check runs before this callback, so at() always finds the name.
    const auto choose = [&options](const std::string& name) { options.cipher = ciphers.at(name); };
    CLI::Option* encrypt = command.add_option_function<std::string>("--encrypt", choose, "Encrypts with this cipher")
                               ->check(CLI::IsMember(ciphers));
    // A password for OUT means nothing without a cipher, so giving one without --encrypt is an
    // error.
    command.add_option("--user-password", options.userPassword, "The password that opens OUT")->needs(encrypt);
    command.add_option("--owner-password", options.ownerPassword, "The password that gives every right to OUT")
        ->needs(encrypt);
}

void describeRendering(CLI::App& render, Options& options) {
    // Positional arguments are filled in the order in which they are added, so IN must be added
    // before OUT.
    addInput(render, options);
    addPageRange(render, options);
    render.add_option("--dpi", options.dpi, "Pixels per inch (default: 144)")->check(CLI::PositiveNumber);
    render.add_option("OUT", options.output, "A PNG file (.png) or else a PPM file; %d becomes the page number")
        ->required();
}

void describePrinting(CLI::App& print, Options& options) {
    addInput(print, options);
    addPageRange(print, options);
    // Has a field of its own because its default of 300 differs from the 144 of render.
    print.add_option("--dpi", options.printDpi, "The printer's dots per inch (default: 300)")
        ->check(CLI::PositiveNumber);
    print.add_option("--level", options.psLevel, "The PostScript language level (default: 3)")->check(CLI::Range(2, 3));
    print.add_option("OUT", options.output, "A PostScript job (.ps), or a picture as for render")->required();
}

void describeText(CLI::App& text, Options& options) {
    addInput(text, options);
    addPageRange(text, options);
}

void describeSaving(CLI::App& save, Options& options) {
    addInput(save, options);
    save.add_option("--title", options.title, "Sets the title first");
    // Kept for the exclusions below: an update appended to the old bytes cannot go with options
    // that lay out the whole file anew.
    CLI::Option* incremental =
        save.add_flag("--incremental", options.incremental, "Keeps the bytes of IN and appends an update");
    save.add_flag("--linearize", options.linearize, "Orders the file for viewing while it downloads")
        ->excludes(incremental);
    save.add_flag("--rewrite", options.rewrite, "Takes every page apart and writes its content anew");
    save.add_flag("--object-streams", options.objectStreams, "Packs objects into compressed streams");
    CLI::Option* optimize =
        save.add_flag("--optimize", options.optimize,
                      "Makes the file smaller. This is lossy: images are compressed anew. Implies --linearize")
            ->excludes(incremental);
    save.add_flag("--jpeg", options.jpeg, "With --optimize: uses JPEG in place of JPEG 2000")->needs(optimize);
    // The field stays empty unless the option is given, so that a quality of 0, which is valid,
    // can be told from none.
    save.add_option("--quality", options.quality, "With --optimize: the quality of images, in percent")
        ->needs(optimize)
        ->check(CLI::Range(0, 100));
    addEncryption(save, options);
    save.add_option("OUT", options.output, "The PDF file to write")->required();
}

void describeMerging(CLI::App& merge, Options& options) {
    // The last name is the output and the ones before it are the inputs: "a.pdf b.pdf c.pdf"
    // merges the first two into c.pdf.
    const auto takeFiles = [&options](std::vector<std::string> files) {
        options.output = std::move(files.back());
        files.pop_back();
        options.inputs = std::move(files);
    };
    merge
        .add_option_function<std::vector<std::string>>("FILES", takeFiles, "The documents, and then the file to write")
        ->type_name("")
        ->expected(2, INT32_MAX)
        ->required();
}

void describeStamping(CLI::App& stamp, Options& options) {
    addInput(stamp, options);
    addPageRange(stamp, options);
    stamp.add_option("--font", options.font, "An installed font (default: one that has every character)")
        ->type_name("FAMILY");
    stamp.add_option("--text", options.text, "The line of text")->required();
    stamp.add_option("OUT", options.output, "The PDF file to write")->required();
}

void describeCommandLine(CLI::App& app, Request& request) {
    app.set_version_flag("--version", "nimbrel " NIMBREL_VERSION);
    app.add_option("--resources", request.resources,
                   "The resource folder (default: ../share/nimbrel beside the program)")
        ->type_name("DIR");
    // Exactly one verb must be given. When parsing succeeds, request.verb is therefore set and
    // runVerb may call it unchecked.
    app.require_subcommand(1);

    const auto add = [&](const char* name, const char* description, Verb verb, DescribeOptions describeOptions) {
        addCommand(app, request, name, description, verb, describeOptions);
    };
    // This verb takes nothing but IN, so addInput serves directly as its description.
    add("info", "Prints the version, the pages and the document information", describeDocument, addInput);
    add("render", "Draws pages as pictures", renderPages, describeRendering);
    add("print", "Prints pages", printPages, describePrinting);
    add("text", "Prints the text of pages as UTF-8", printText, describeText);
    add("save", "Writes the document to a file, which may be IN", saveDocument, describeSaving);
    add("merge", "Puts the pages of several documents into a new one", mergeDocuments, describeMerging);
    add("stamp", "Adds a line of text at the lower left of pages", stampPages, describeStamping);
}

std::string resourcesBesideProgram() {
    std::error_code ignored;
    // For a program at /opt/nimbrel/bin/nimbrel this gives /opt/nimbrel/bin/../share/nimbrel. If
    // the link cannot be read, the path is empty and the result is relative to the working
    // directory.
    return std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path() / "../share/nimbrel";
}

/// The message itself names the file when `file` is empty.
ExitCode complain(const std::string& file, const char* message) {
    std::fprintf(stderr, "nimbrel: %s%s%s\n", file.c_str(), file.empty() ? "" : ": ", message);
    return Failure;
}

ExitCode runVerb(const Request& request) {
    try {
        // Must live for as long as the verb runs. It stands inside the try block, so unwinding
        // pops it before the handler reports the failure.
        const ThrowingFrame frame;
        request.verb(request.options);
    } catch (const std::exception& failure) {
        return complain(request.options.input, failure.what());
    }
    // Standard output is buffered, so a write may fail only at this flush. The error flag also
    // catches writes that failed earlier, whose results the verbs need not check one by one.
    return std::fflush(stdout) == 0 && !std::ferror(stdout)
               ? Success
               : complain(request.options.input, "The output could not be written.");
}

}  // namespace

// The order matters: parse first, so that help and wrong usage need no library, then start the
// library, run the verb and shut the library down.
int main(int argc, char** argv) {
    // The default is set before parsing, so that --resources can replace it.
    Request request{.resources = resourcesBesideProgram()};
    CLI::App app("Describes, draws, prints, reads and saves PDF files with the Nimbrel library.", "nimbrel");
    describeCommandLine(app, request);
    try {
        app.parse(argc, argv);
    } catch (const CLI::ParseError& problem) {
        // Requests for help or the version arrive as exceptions too. For these exit() prints the
        // text and returns 0, which counts as success.
        return app.exit(problem) == 0 ? Success : WrongUsage;
    }

    if (CoreLibInit(request.resources.c_str()) != 0)
        return complain(request.resources, "The library cannot start from this resource folder.");
    const ExitCode result = runVerb(request);
    // Reached after a failed verb as well, since runVerb turns exceptions into an exit code. By
    // now its error frame has been popped.
    CoreLibFin();
    return result;
}
