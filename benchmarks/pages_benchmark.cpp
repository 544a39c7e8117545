// The cost of a page must not grow with the number of pages.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "document/document.h"
#include "document/page.h"
#include "support/format.h"

namespace nimbrel {
namespace {

/// A temporary file with all its pages under one node, the hardest shape for look-ups.
class FlatDocumentFile {
public:
    explicit FlatDocumentFile(int pages) {
        std::string kids;
        for (int i = 0; i < pages; ++i) kids += formatted("%d 0 R ", i + 3);
        add("<</Type/Catalog/Pages 2 0 R>>");
        add("<</Type/Pages/MediaBox[0 0 612 792]/Kids[" + kids + formatted("]/Count %d>>", pages));
        for (int i = 0; i < pages; ++i) add("<</Type/Page/Parent 2 0 R>>");
        std::ofstream(path_) << body_ << "xref\n0 " << size_ << "\n0000000000 65535 f \n"
                             << rows_ << "trailer\n<</Root 1 0 R/Size " << size_ << ">>\nstartxref\n"
                             << body_.size() << "\n%%EOF\n";
    }
    ~FlatDocumentFile() { unlink(path_.c_str()); }

    DocPtr open() const {
        return DocPtr(QDDocOpen(PathPtr(QUPathFromPlatformPath(path_.c_str())).get(), nullptr, nullptr, false));
    }

private:
    void add(const std::string& value) {
        rows_ += formatted("%010zu 00000 n \n", body_.size());
        body_ += formatted("%d 0 obj\n", size_++) + value + "\nendobj\n";
    }

    std::string path_ = std::filesystem::temp_directory_path() / formatted("nimbrel-pages-%d.pdf", getpid());
    std::string body_ = "%PDF-1.7\n", rows_;
    int size_ = 1;
};

void openAndAcquireEveryPage(benchmark::State& state) {
    const auto pages = int32_t(state.range());
    const FlatDocumentFile file(pages);
    for (auto _ : state) {
        const DocPtr doc = file.open();
        for (int32_t i = 0; i < pages; ++i)
            benchmark::DoNotOptimize(QDPageNumFromQabObj(acquirePage(doc.get(), i)->object));
    }
    state.SetItemsProcessed(state.iterations() * pages);
}
BENCHMARK(openAndAcquireEveryPage)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

void appendPages(benchmark::State& state) {
    const QUFixedRect box = {0, QUFixedOne, QUFixedOne, 0};
    for (auto _ : state) {
        const DocPtr doc(QDDocCreate());
        for (int64_t i = 0; i < state.range(); ++i) QDPageRelease(QDDocCreatePage(doc.get(), QDLastPage, &box));
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(appendPages)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
