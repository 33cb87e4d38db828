/*
 * Turns the packed samples of a decoded frame into rows of encoded colour at the target size.
 * readRows checks the job, builds one read-only Plan and shares bands of rows out over threads,
 * where each piece of work has its own RowDeveloper and sink. A row passes from Mosaic, which
 * unpacks and balances the sites, through demosaicing or the joining of cells, then scaling down
 * and across, to the curve and the sink. Rows are lent from reused buffers, so a sink must be done
 * with one before the next is developed.
 */
#include "ArriImageSdk/Development.h"
#include "ArriImageSdk/Transform.h"
#include "zelcore/SharedWork.h"

#include <algorithm>
#include <cmath>

namespace ArriImageSdk::Transform {
namespace {

/// Red, green and blue of one row.
class ColorRow {
public:
    explicit ColorRow(size_t width) : mMemory(3 * (width + kSlack)) {
        for (size_t c = 0; c < 3; ++c) channels[c] = &mMemory[c * (width + kSlack)];
    }
    // The pointers lead into this object's own memory, so a copy would write into the original.
    ColorRow(const ColorRow&) = delete;
    void clear() { std::ranges::fill(mMemory, 0.0f); }

    float* channels[3];

private:
    std::vector<float> mMemory;
};

/// Which pixels of a line make each pixel of the same line at another length: a tent, as wide as the larger pixels.
class Taps {
public:
    Taps(uint32_t from, uint32_t to) {
        // Enlarging keeps the radius at 1, which interpolates between neighbours. From 4 to 2,
        // step and radius are 2, the centre of pixel 0 lies at 0.5, and taps 0, 1 and 2 get 0.75,
        // 0.75 and 0.25, which become 3/7, 3/7 and 1/7.
        const double step = static_cast<double>(from) / to, radius = std::max(step, 1.0);
        mStarts.push_back(0);
        for (uint32_t pixel = 0; pixel < to; ++pixel) {
            const double centre = (pixel + 0.5) * step - 0.5;
            float sum = 0;
            for (int tap = std::max<int>(std::floor(centre - radius) + 1, 0);
                 tap < std::min<double>(centre + radius, from); ++tap)
                sum += mTaps.emplace_back(tap, 1 - std::abs(tap - centre) / radius).weight;
            // Near the ends the tent is cut off, so the sum varies; dividing by it keeps an even
            // area equally bright.
            for (size_t i = mStarts.back(); i < mTaps.size(); ++i) mTaps[i].weight /= sum;
            mStarts.push_back(mTaps.size());
        }
    }

    struct Tap {
        int position;
        float weight;
    };
    std::span<const Tap> operator[](uint32_t pixel) const {
        return {mTaps.data() + mStarts[pixel], mTaps.data() + mStarts[pixel + 1]};
    }

private:
    std::vector<Tap> mTaps;
    std::vector<size_t> mStarts;
};

/// The balanced sites of the shown picture, which goes on beyond its edges as in a mirror. Keeps the latest rows.
class Mosaic {
public:
    Mosaic(const Development& job, const uint8_t* bytes)
        : mJob(job), mBytes(bytes), mPitch(job.width + 2 * kSlack), mMemory(kRowsKept * mPitch) {}

    /// Stays valid while rows at most kRowsKept - 1 away are asked for.
    const float* row(int y) {
        y = mirror(y, mJob.height);
        // Row 8 replaces row 0 in its slot. The mirrored number is compared, so a row asked for
        // from beyond an edge is found under its real one.
        Kept& kept = mKept[y % kRowsKept];
        if (kept.y != y) kept = {y, unpack(y, &mMemory[y % kRowsKept * mPitch + kGroup])};
        return kept.sites;
    }
    bool hasRed(int y) const { return (mJob.top + y) % 2 == mJob.redRow; }
    // True where exactly one of row and column is red's: a red column holds green in a blue row,
    // but red in a red row.
    bool beginsWithGreen(int y) const { return (mJob.left % 2 == mJob.redColumn) != hasRed(y); }

private:
    static constexpr int kRowsKept = 8;
    struct Kept {
        int y = -1;
        const float* sites = nullptr;
    };

    /// At the outermost sites, so that every colour stays in its place.
    static int mirror(int position, int length) {
        // For length 6 the period is 10: position -1 becomes 1 and 6 becomes 4, both of the same
        // parity as before. The length must be at least 2, as the period is a divisor.
        const int period = 2 * (length - 1), place = std::abs(position) % period;
        return std::min(place, period - place);
    }

    const float* unpack(int y, float* memory) const {
        // Samples are counted through the whole stored picture, so a row may begin inside a packed
        // group. Unpacking starts at that group's beginning, and lead is the number of sites
        // before the first shown one.
        const uint64_t first = uint64_t{mJob.top + y} * mJob.storedWidth + mJob.left;
        const int lead = first % kGroup, width = mJob.width;
        const auto& gains = mJob.balance.gains;
        // Parity counts from the group's start, not from the shown edge: with a lead of 3 and a
        // row that begins with green, green sits at the odd positions.
        const int greenParity = (lead + !beginsWithGreen(y)) % 2;
        RowBalance balance;
        balance.gains[greenParity] = gains[1];
        balance.gains[1 - greenParity] = gains[hasRed(y) ? 0 : 2];
        // Where one colour is full the others end too, or burnt-out whites would be tinted.
        balance.limit = (kSensorFull - kSensorBlack) * std::ranges::min(gains);
        mJob.kernels->unpack[mJob.packing](mBytes + first / kGroup * kGroupBytes[mJob.packing],
                                           (lead + width + kGroup - 1) / kGroup, balance, memory);
        float* sites = memory + lead;
        // Overwrites what the groups brought in from beside the shown picture.
        for (int beyond = 1; beyond <= kReach; ++beyond)
            for (const int x : {-beyond, width - 1 + beyond}) sites[x] = sites[mirror(x, width)];
        return sites;
    }

    const Development& mJob;
    const uint8_t* const mBytes;
    const size_t mPitch;
    std::vector<float> mMemory;
    Kept mKept[kRowsKept];
};

/// What all bands of a picture share.
struct Plan {
    // Joining cells halves both lengths in place of demosaicing. A job of 4000 x 2000 for 1000 x
    // 500 is joined to 2000 x 1000 and then scaled by half; at a target of exactly half, no taps
    // are made.
    explicit Plan(const Development& development)
        : job(development),
          joinsCells(job.hasFilterArray && job.targetWidth <= job.width / 2 && job.targetHeight <= job.height / 2),
          width(job.width >> joinsCells),
          height(job.height >> joinsCells) {
        if (width != job.targetWidth) across.emplace(width, job.targetWidth);
        if (height != job.targetHeight) down.emplace(height, job.targetHeight);
        const Matrix3 toGamut = leadToGamut(job.balance.toAwg3, job.gamut);
        for (int i = 0; i < 9; ++i) matrix[i] = static_cast<float>(toGamut[i / 3][i % 3] * job.exposureScale);
    }

    const Development& job;
    const bool joinsCells;
    const uint32_t width, height; ///< before scaling
    std::optional<Taps> across, down;
    float matrix[9];
};

/// Develops rows on one thread. It scales before the curve, where light still adds up.
class RowDeveloper {
public:
    RowDeveloper(const Plan& plan, const uint8_t* bytes)
        : mPlan(plan),
          mJob(plan.job),
          mMosaic(mJob, bytes),
          mPixels(plan.width),
          mSum(plan.down ? plan.width : 0),
          mScaled(plan.across ? mJob.targetWidth : 0) {}

    /// Valid until the next call.
    const float* const* develop(uint32_t y) {
        if (mJob.flips) y = mJob.targetHeight - 1 - y;
        // Scaling down first lets the sideways pass run once per output row, not once for each
        // source row.
        float* const* channels = mPlan.down ? scaleDown(y) : makePixels(y);
        if (mPlan.across) channels = scaleAcross(channels);
        mJob.kernels->encode[mJob.curve.shape](channels, mJob.targetWidth, mPlan.matrix, mJob.curve);
        if (mJob.flops)
            for (int c = 0; c < 3; ++c) std::reverse(channels[c], channels[c] + mJob.targetWidth);
        return channels;
    }

private:
    float* const* makePixels(int y) {
        float* const* channels = mPixels.channels;
        if (!mJob.hasFilterArray) {
            // Copied, because encode changes the channels in place and the mosaic may hand out the
            // same row again.
            for (int c = 0; c < 3; ++c) std::copy_n(mMosaic.row(y), mPlan.width, channels[c]);
            return channels;
        }
        const int siteRow = y << mPlan.joinsCells;
        // Joining reads one row above and one below the cell's own two: pixel row 0 takes site
        // rows -1 to 2, and the mosaic answers -1 with row 1.
        const int first = siteRow - (mPlan.joinsCells ? 1 : kReach), count = mPlan.joinsCells ? 4 : 2 * kReach + 1;
        const float* rows[2 * kReach + 1];
        for (int i = 0; i < count; ++i) rows[i] = mMosaic.row(first + i);
        // The colour that shares this row with green. Swapping the outputs lets the same kernel
        // serve red and blue rows.
        const int own = mMosaic.hasRed(siteRow) ? 0 : 2;
        (mPlan.joinsCells ? mJob.kernels->joinCells : mJob.kernels->demosaic)(
            rows, mPlan.width, mMosaic.beginsWithGreen(siteRow), channels[own], channels[1], channels[2 - own]);
        return channels;
    }

    float* const* scaleDown(uint32_t y) {
        mSum.clear();
        // makePixels reuses one buffer, so a row has to be added in before the next is made.
        for (const auto [position, weight] : (*mPlan.down)[y]) {
            float* const* pixels = makePixels(position);
            for (int c = 0; c < 3; ++c) mJob.kernels->accumulate(pixels[c], weight, mPlan.width, mSum.channels[c]);
        }
        return mSum.channels;
    }

    float* const* scaleAcross(const float* const* channels) {
        for (uint32_t x = 0; x < mJob.targetWidth; ++x) {
            float sums[3] = {};
            for (const auto [position, weight] : (*mPlan.across)[x])
                for (int c = 0; c < 3; ++c) sums[c] += channels[c][position] * weight;
            // Written to a buffer of its own, since later pixels may still need the source at x.
            for (int c = 0; c < 3; ++c) mScaled.channels[c][x] = sums[c];
        }
        return mScaled.channels;
    }

    const Plan& mPlan;
    const Development& mJob;
    Mosaic mMosaic;
    ColorRow mPixels, mSum, mScaled;
};

} // namespace

Result readRows(const Sample& sample, uint32_t width, uint32_t height, const std::function<RowSink()>& makeSink) {
    const Development* job = sample.development.get();
    if (!job || job->targetWidth != width || job->targetHeight != height)
        return {Result::kInvalidArgument, "The ARRIRAW frame was not decoded for a picture of this size"};
    const Plan plan(*job);
    constexpr uint64_t kSitesPerThread = 256 * 1024; // below, another thread costs more than it saves
    const auto threads = static_cast<int>(uint64_t{job->width} * job->height / kSitesPerThread);
    zelcore::threads::ShareWork((height + kBandRows - 1) / kBandRows, threads, [&](int first, int end, int) {
        // Made inside the work, so that threads share no row buffers. makeSink may therefore be
        // called from several threads at once.
        RowDeveloper developer(plan, sample.block->data());
        const RowSink sink = makeSink();
        for (uint32_t y = first * kBandRows; y < std::min(end * kBandRows, height); ++y) sink(y, developer.develop(y));
    });
    return {};
}

} // namespace ArriImageSdk::Transform
