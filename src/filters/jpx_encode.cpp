// Encoding rows of pixels as JPEG 2000.
#include "filters/jpx.h"
#include "platform/jpeg2000.h"
#include "platform/system.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

using platform::JpcEncodeParams;

constexpr size_t layerCount = 5;  // given
constexpr int waveletLevels = 6;  // given

/// Without a rate the last layer has no limit, and the others are sized as for this one.
constexpr double unlimitedBaseRate = 0.04;  // given

/// Each layer ends at about half the bytes of the next.
std::vector<uint64_t> layerTargets(size_t inputBytes, float rate) {
    // For 1,000,000 input bytes and a rate of 0.25 the targets are 15626, 31251, 62501, 125001 and
    // 250000.
    std::vector<uint64_t> targets(layerCount);
    targets.back() = saturate<uint32_t>(double(inputBytes) * (rate > 0 ? rate : unlimitedBaseRate));
    // Works from the last layer to the first. The added 1 keeps these targets above 0, the value
    // that frees the last layer of its limit.
    for (size_t layer = layerCount - 1; layer > 0; --layer) targets[layer - 1] = targets[layer] / 2 + 1;
    // For tiny images the added 1 can lift a layer above the last one: a last target of 0 puts 1
    // before it. The last is then raised, so that the targets do not fall.
    targets.back() = rate > 0 ? std::max(targets.back(), targets[layerCount - 2]) : 0;
    return targets;
}

void JpcEncoderLogParams(const JpcEncodeParams& params, float rate) {
    QUDebugLog("input img info:img_w=%u,img_h=%u,num_components=%u,precison=0", params.width, params.height,
               params.components);
    QUDebugLog("enc param info:rlvls=%d,layers=%zu,orders=0,reversible=0,rate=%g", params.levels,
               params.layerBytes.size(), rate);
}

// An empty result means failure. It is logged with its own code and handed on to the caller.
Bytes JpcEncoderRun(const JpcEncodeParams& params, float rate) {
    constexpr int failureResult = 3;
    QUDebugLog("=======jpc_encoder created=========\n\n====JPC Encoder");
    JpcEncoderLogParams(params, rate);
    const uint32_t start = QUGetTickCount();
    QUDebugLog("init threads:%d\ninit codestream\nstart compress!", params.threads);
    const std::vector<uint8_t> encoded = platform::encodeJpeg2000(params);
    if (!encoded.empty())
        QUDebugLog("push_stripe!\nfinish!\n!compressed!\nfini codestream\nfini threads\nwrite enc dat to stream");
    QUDebugLog("====EncTime(ms)=%u,ret=%d", QUGetTickCount() - start, encoded.empty() ? failureResult : 0);
    return {encoded.begin(), encoded.end()};
}

}  // namespace

Bytes QUJpxEncode(int32_t width, int32_t height, bool grey, float rate, ByteView pixels) {
    const uint32_t components = grey ? 1 : 3;
    // Dividing avoids a product that could overflow, and needs `width` to be checked first. With
    // 100 bytes of RGB and a width of 10, 100 / 3 / 10 = 3 full rows are there, so a height of 4
    // is refused.
    if (width <= 0 || height <= 0 || pixels.size() / components / width < size_t(height)) return {};
    // One processor is passed on as 0 threads, and two or more as their own number.
    const int processors = usableProcessors();
    return JpcEncoderRun({.width = uint32_t(width),
                          .height = uint32_t(height),
                          .components = components,
                          .pixels = pixels.data(),
                          .levels = waveletLevels,
                          .layerBytes = layerTargets(size_t(width) * height * components, rate),
                          .threads = processors < 2 ? 0 : processors},
                         rate);
}

StreamPtr QUFilterOpenJPXEncode(StreamPtr source, int32_t columns, int32_t rows, int32_t colors, float rate) {
    require(colors == 1 || colors == 3);
    // Checked ahead of checkedSize and the read, so bad dimensions throw before the source is
    // touched.
    require(columns > 0 && rows > 0, error::Internal);
    // If fewer bytes arrive than the dimensions need, QUJpxEncode returns nothing and the next
    // check throws.
    Bytes encoded = QUJpxEncode(columns, rows, colors == 1, rate, source->readAll(checkedSize(columns, rows, colors)));
    require(!encoded.empty(), error::Internal);
    return openBytes(std::move(encoded));
}

}  // namespace nimbrel
