// The handles of the encoder, and its calls.
#include "jbig2/encode/encoder.h"

#include <utility>

#include "jbig2/encode/export.h"
#include "jbig2/encode/page_encoder.h"

namespace nimbrel {

using namespace jbig2;

/// Both handles live in the caller's memory. The document takes the memory context over from the compression.
struct JB2_Handle {
    // Compared with the `ownTag` of the handle's type, so that a compression passed as a document
    // is refused.
    uint32_t tag;
    // Everything the handle owns is freed through this, so it must outlive the handle.
    JB2_Memory* memory;
    JB2_Message message;
};

struct JB2_Compression : JB2_Handle {
    static constexpr uint32_t ownTag = 0x6A636D70;

    JB2_Compression_Properties properties;
    std::optional<Bitmap> page;  ///< Made by the first row.
    // Also the index of the next row.
    int32_t rows = 0;
    std::optional<JB2_File> file;  ///< Made by the last row.
    // Becomes the status of the encoding after the last row, so that JB2_Compress_End can tell a
    // page that is short of rows from one that failed to encode.
    int32_t unfinishedStatus = cJB2_Not_Finished;
};

struct JB2_Document : JB2_Handle {
    static constexpr uint32_t ownTag = 0x6A646563;

    JB2_File file;
};

namespace {

constexpr char noWidth[] = "Width must be larger than 0!";
constexpr char noHeight[] = "Height must be larger than 0!";

template <class Handle>
bool isValid(const Handle* handle) {
    return handle && handle->tag == Handle::ownTag;
}

/// Runs `body` and turns its failure into a message and a status.
int32_t statusOf(const JB2_Message& message, const char* outOfMemory, auto body) {
    // Running out of memory is the preset outcome, which a thrown Failure replaces. With a null
    // text the status is returned without a message. No other exception is caught, so `body` must
    // not let one out.
    Failure failure{cJB2_Out_Of_Memory, outOfMemory};
    try {
        body();
        return cJB2_OK;
    } catch (const Failure& thrown) {
        failure = thrown;
    } catch (const std::bad_alloc&) {
    }
    if (failure.message) message.complain(cJB2_Message_Error, failure.message);
    return failure.status;
}

template <class T>
T* create(JB2_Memory& memory, T&& value) {
    return std::pmr::polymorphic_allocator<>(&memory).new_object<T>(std::move(value));
}

template <class T>
void destroy(JB2_Memory& memory, T* object) {
    std::pmr::polymorphic_allocator<>(&memory).delete_object(object);
}

/// The context frees itself last. Returns what the free procedure has refused, if anything.
int32_t releaseMemory(JB2_Memory* memory) {
    // The context lies in a block of its own, so a copy has to free it. The copy also brings along
    // an earlier refusal and outlives the block to report it.
    JB2_Memory copy = *memory;
    destroy(copy, memory);
    return copy.freeStatus();
}

void setProperty(JB2_Compression& handle, uint32_t key, uint32_t value) {
    JB2_Compression_Properties& properties = handle.properties;
    // The check comes before the assignment, so a refused value leaves the property as it was.
    const auto set = [&](uint32_t& property, bool acceptable, const char* refusal) {
        if (!acceptable) throw Failure{cJB2_Bad_Value, refusal};
        property = value;
    };
    switch (key) {
        case cJB2_Prop_Width: return set(properties.page.width, value > 0, noWidth);
        case cJB2_Prop_Height: return set(properties.page.height, value > 0, noHeight);
        case cJB2_Prop_X_Resolution:
            return set(properties.page.xResolution, value > 0, "X Resolution must be larger than 0!");
        case cJB2_Prop_Y_Resolution:
            return set(properties.page.yResolution, value > 0, "Y Resolution must be larger than 0!");
        case cJB2_Prop_Bitmap_Coder:
            return set(properties.bitmapCoder, value == cJB2_Coder_MMR || value == cJB2_Coder_Arithmetic,
                       "Only MMR and Arithmetic bitmap coders supported!");
        case cJB2_Prop_Generic_Template:
            return set(properties.genericTemplate, value < 4, "Generic template must be less than 4!");
        case cJB2_Prop_Text_Template:
            return set(properties.textTemplate, value < 4, "Text template must be less than 4!");
        case cJB2_Prop_Symbol_Matching:
            return set(properties.symbolMatching, value <= cJB2_Matching_Dictionary, "Invalid symbol matching mode!");
        case cJB2_Prop_Matching_Quality:
            return set(properties.matchingQuality, value <= 10,
                       "Symbol matching quality must be less than or equal to 10!");
        case cJB2_Prop_Encoding_Mode:
            return set(properties.encodingMode, value <= cJB2_Encoding_Lossy, "Encoding mode must be set to 0 or 1!");
    }
    // `complain` takes no arguments for a format, so the message and its closing empty text are
    // sent here. The Failure then carries no text, which keeps statusOf from reporting a second
    // time.
    handle.message.report(cJB2_Message_Error, "Invalid property key (%d)!", int32_t(key));
    handle.message.report(cJB2_Message_Error, "%s", "");
    throw Failure{cJB2_Unknown_Key};
}

void startPage(JB2_Compression& handle) {
    const PageInformation& page = handle.properties.page;
    if (page.width == 0) throw Failure{cJB2_Bad_Value, noWidth};
    if (page.height == 0) throw Failure{cJB2_Bad_Value, noHeight};
    if (page.xResolution == 0) handle.message.complain(cJB2_Message_Warning, "X Resolution is set to 0 dpm!");
    if (page.yResolution == 0) handle.message.complain(cJB2_Message_Warning, "Y Resolution is set to 0 dpm!");
    // Tested here rather than in setProperty, because the two properties may be set in either
    // order.
    if (!handle.properties.isLossless() && handle.properties.symbolMatching == cJB2_Matching_None)
        throw Failure{cJB2_Bad_Value, "Lossy encoding is only possible with symbol matching!"};
    // Bitmap sizes are signed, so sides this large are answered like a lack of memory.
    if (page.width >= INT32_MAX || page.height >= INT32_MAX) throw std::bad_alloc();
    // If anything above or here throws, there is still no page. The properties then stay open to
    // change, and the next row tries again.
    handle.page.emplace(page.width, page.height, handle.memory);
}

int32_t encodePage(JB2_Compression& handle) {
    // The status is kept as well as returned, because JB2_Compress_End needs it later.
    return handle.unfinishedStatus = statusOf(handle.message, "Error compressing line!", [&] {
               handle.file.emplace(JB2_Encode_Page(*handle.page, handle.properties));
           });
}

int32_t makeDocument(JB2_Compression& handle, JB2_Document*& document) {
    // Cleared first, so that a pointer that is not null afterwards means that a document was made.
    // JB2_Compress_End relies on this.
    document = nullptr;
    return statusOf(handle.message, "Unable to allocate document handle!", [&] {
        if (handle.unfinishedStatus == cJB2_Not_Finished)
            throw Failure{cJB2_Not_Finished, "Unable to create document handle : Compression has not yet finished!"};
        // The encoding has failed and was reported at the last row, so just its status is passed
        // on.
        if (!handle.file) throw Failure{JB2_Status(handle.unfinishedStatus)};
        // The file is moved out of the compression, which must therefore still exist at this
        // point.
        document = create(*handle.memory,
                          JB2_Document{{JB2_Document::ownTag, handle.memory, handle.message}, std::move(*handle.file)});
    });
}

}  // namespace

int32_t JB2_Compress_Start(JB2_Compression** handle, JB2_Alloc_Proc allocate, void* allocateData, JB2_Free_Proc free,
                           void* freeData, JB2_Message_Proc messageProc, void* messageData) {
    if (!handle) return cJB2_Bad_Handle;
    if (!allocate) return cJB2_No_Alloc_Proc;
    if (!free) return cJB2_No_Free_Proc;
    *handle = nullptr;

    const JB2_Message message{messageProc, messageData};
    // A temporary context allocates the block for the lasting one, which starts as its copy.
    JB2_Memory procedures(allocate, allocateData, free, freeData);
    JB2_Memory* memory = nullptr;
    int32_t status = statusOf(message, "Unable to create compression handle",
                              [&] { memory = create(procedures, JB2_Memory(procedures)); });
    if (status != cJB2_OK) return status;
    status = statusOf(message, "Unable to allocate compression handle!", [&] {
        *handle = create(*memory, JB2_Compression{{JB2_Compression::ownTag, memory, message}});
    });
    // Without a handle, nobody else could free the context.
    if (status != cJB2_OK) releaseMemory(memory);
    return status;
}

int32_t JB2_Compress_Set_Property(JB2_Compression* handle, uint32_t key, uint32_t value) {
    if (!isValid(handle)) return cJB2_Bad_Handle;
    // No text is needed for a lack of memory.
    return statusOf(handle->message, nullptr, [&] {
        // The page exists from the first row on, and was made with the properties of that moment.
        if (handle->page)
            throw Failure{cJB2_Properties_Locked, "Compression has started and properties cannot now be altered!"};
        setProperty(*handle, key, value);
    });
}

int32_t JB2_Compress_Line(JB2_Compression* handle, const uint8_t* row) {
    if (!isValid(handle)) return cJB2_Bad_Handle;
    const int32_t status = statusOf(handle->message, "Unable to allocate stripe encoder object!", [&] {
        // Tested before the page is made, so a null row does not lock the properties.
        if (!row) throw Failure{cJB2_Null_Argument, "Empty line buffer passed to JB2_Compress_Line!"};
        if (!handle->page) startPage(*handle);
        // With a height of 2, the third call ends here. The page is therefore not encoded again,
        // as the status below is then not OK.
        if (handle->rows == handle->page->height()) throw Failure{cJB2_Misuse, "Error compressing line!"};
        handle->page->setRow(handle->rows++, row);
    });
    // The status is looked at first, since there may be no page after a failure.
    return status == cJB2_OK && handle->rows == handle->page->height() ? encodePage(*handle) : status;
}

int32_t JB2_Compress_End(JB2_Compression** handle, JB2_Document** document) {
    if (!handle || !isValid(*handle)) return cJB2_Bad_Handle;
    // Read now, because the handle is gone by the time the context is needed again.
    JB2_Memory* memory = (*handle)->memory;
    const int32_t status = document ? makeDocument(**handle, *document) : cJB2_OK;
    // The caller's pointer is cleared along with the handle, whether or not a document was made.
    destroy(*memory, std::exchange(*handle, nullptr));
    // A new document goes on using the context, and JB2_Document_End releases it. In the other
    // cases this is its last use. A failure to make the document takes precedence over a refused
    // free.
    const int32_t freeStatus = document && *document ? memory->freeStatus() : releaseMemory(memory);
    return status != cJB2_OK ? status : freeStatus;
}

int32_t JB2_Document_Export_Document(JB2_Document* document, JB2_Write_Proc write, void* writeData, uint32_t format) {
    if (!isValid(document)) return cJB2_Bad_Handle;
    return statusOf(document->message, "Unable to allocate write data object!", [&] {
        if (!write) throw Failure{cJB2_Null_Argument, "Invalid write callback passed to JB2_Document_Export_Document!"};
        // Made anew for each call, so one document can be exported several times and in different
        // formats.
        JB2_Write_Data out{write, writeData, document->message};
        switch (format) {
            case cJB2_Export_Format_JBIG2_File: return JB2_Export_JBIG2_File(document->file, out);
            case cJB2_Export_Format_PDF_File: return JB2_Export_PDF_File(document->file, out);
            case cJB2_Export_Format_Stream_For_PDF: return JB2_Export_Stream_For_PDF(document->file, out);
            default: throw Failure{cJB2_Bad_Export_Format, "Invalid export format!"};
        }
    });
}

int32_t JB2_Document_End(JB2_Document** document) {
    if (!document) return cJB2_Misuse;
    if (!isValid(*document)) return cJB2_Bad_Handle;
    JB2_Memory* memory = (*document)->memory;
    // The document's own blocks go back through the context, so the context is released after it.
    destroy(*memory, std::exchange(*document, nullptr));
    return releaseMemory(memory);
}

}  // namespace nimbrel
