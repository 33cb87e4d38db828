/*
 * Reads H.264 sequence parameter sets and the start of slice headers bit by bit, and derives size,
 * frame rate, bit depth and similar answers from them. BaseImpl supplies the bits and drops the
 * bytes inserted against false start codes; Impl reads the syntax into mState, and H264ParseState
 * computes the answers. Data must be attached before anything is read. A read error stays set
 * until the next attach, so the parse functions check it once at the end and record it in a valid
 * flag. Without that flag the getters return neutral values.
 */
#include "Codecs/H264BitstreamParser.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <numeric>

namespace BitstreamUtils {

// ---- Bits

void BaseImpl::Reset() { AttachNoStart(nullptr, 0); }

void BaseImpl::Attach(uint8_t* data, uint32_t size) {
    AttachNoStart(data, size);
    // Must follow AttachNoStart, which clears mStart. Only data attached this way have bit
    // positions and can be written to.
    mStart = data;
}

void BaseImpl::AttachNoStart(const uint8_t* data, uint32_t size) {
    mError = kNone;
    mAfterZeroByte = false;
    mStart = nullptr;
    // The remaining bytes are counted in a signed integer, so larger sizes are cut to what it can
    // hold.
    mTotal = std::min<uint32_t>(size, std::numeric_limits<int32_t>::max());
    // A null mCurrent marks the end of the data. With size 0 the very first read therefore reports
    // kPastTheEnd.
    mCurrent = mTotal > 0 ? data : nullptr;
    mRemaining = static_cast<int32_t>(mTotal);
    mBitPosition = 0;
}

bool BaseImpl::Parse(uint8_t* data, uint32_t size) {
    Attach(data, size);
    return DoParse();
}

uint32_t BaseImpl::ReadBit() {
    if (!mCurrent) {
        mError = kPastTheEnd;
        // The answer past the end is 1 and not 0, so that the loop over leading zeros in ReadUE
        // stops at once.
        return 1;
    }
    // Bits are taken from the most significant down: position 0 reads bit 7 of the byte.
    const uint32_t bit = *mCurrent >> (7 - mBitPosition) & 1;
    if (++mBitPosition == 8) GoToNextByte();
    return bit;
}

void BaseImpl::GoToNextByte() {
    mBitPosition = 0;
    // Behind two zero bytes a 03 only keeps start codes from arising; it is no data.
    if (mAfterZeroByte && *mCurrent == 0 && mRemaining > 1 && mCurrent[1] == 3) {
        ++mCurrent;
        --mRemaining;
    }
    // After a skip mCurrent is on the 03, so the count of zeros starts afresh. The bytes 00 00 03
    // 01 are thus read as 00 00 01.
    mAfterZeroByte = *mCurrent == 0;
    mCurrent = --mRemaining > 0 ? mCurrent + 1 : nullptr;
}

// Gives 0 for a count of 0, which ReadUE uses when there are no leading zeros. At most 32 bits fit
// into the result.
uint32_t BaseImpl::ReadBits(uint32_t count) {
    uint32_t value = 0;
    while (count-- > 0) value = value << 1 | ReadBit();
    return value;
}

uint32_t BaseImpl::ReadUE() {
    uint32_t zeros = 0;
    while (ReadBit() == 0) {
        // At most 31 zeros are accepted, so the shift below stays defined and the largest value,
        // 2^32 - 2, still fits.
        if (++zeros == 32) {
            mError = kBadExpGolomb;
            return 0;
        }
    }
    // The bits 00101 have two zeros, which gives 4 - 1, and the two bits behind the 1 add 1: the
    // value is 4.
    return (uint32_t{1} << zeros) - 1 + ReadBits(zeros);
}

int32_t BaseImpl::ReadSE() {
    const int64_t code = ReadUE();
    // Odd codes are positive and even ones negative or zero: 1, 2, 3, 4 become 1, -1, 2, -2. The
    // 64-bit code makes the negation signed.
    return static_cast<int32_t>(code % 2 ? (code + 1) / 2 : -code / 2);
}

BitPosition BaseImpl::GetBitPosition() const {
    if (!mCurrent || !mStart) return {};
    // This is the place of the next bit to be read. The byte offset counts inserted 03 bytes too,
    // so it fits the raw buffer, and the bit index is 0 for the least significant bit, as
    // WriteBitAt expects.
    return {static_cast<int32_t>(mCurrent - mStart), 7 - mBitPosition};
}

// Changes the attached buffer in place and leaves the reading position alone. Fails for data
// attached without a start and for places outside the buffer.
bool BaseImpl::WriteBitAt(BitPosition position, uint32_t value) {
    if (!mStart || position.byteOffset < 0 || position.bitIndex > 7) return false;
    if (static_cast<uint32_t>(position.byteOffset) >= mTotal) return false;
    const uint8_t mask = 1u << position.bitIndex;
    uint8_t& byte = mStart[position.byteOffset];
    byte = value ? byte | mask : byte & ~mask;
    return true;
}

// ---- Answers

namespace {

/// 0 for what is no side of a picture, as damaged cropping values give.
uint32_t PictureSide(int64_t samples) { return samples >= 1 && samples <= 65535 ? static_cast<uint32_t>(samples) : 0; }

} // namespace

uint32_t H264ParseState::GetBitDepth() const {
    // One depth can be given only if luma and chroma agree. Stored values of 2 and 2 give 10, but
    // 2 and 0 give 0.
    return valid && bit_depth_luma_minus8 == bit_depth_chroma_minus8 ? bit_depth_luma_minus8 + 8 : 0;
}

// Falls back to 1, the value DoParse also assumes for profiles that do not state a format.
uint32_t H264ParseState::GetChromaFormat() const { return valid ? chroma_format_idc : 1; }

uint32_t H264ParseState::GetCroppedWidth() const {
    // 0 means here that nothing is cropped or known, not that the picture is empty; GetFrameSize
    // also gives a size without cropping.
    if (!valid || !frame_cropping_flag) return 0;
    return PictureSide(
        2 * (8 * (int64_t{pic_width_in_mbs_minus1} + 1) - frame_crop_left_offset - int64_t{frame_crop_right_offset}));
}

uint32_t H264ParseState::GetCroppedHeight() const {
    if (!valid || !frame_cropping_flag) return 0;
    // A progressive 4:2:0 picture with 68 rows of macroblocks and a bottom offset of 4 gives 2 *
    // (544 - 4) = 1080.
    return PictureSide(2 * (8 * (2 - int64_t{frame_mbs_only_flag}) * (int64_t{pic_height_in_map_units_minus1} + 1) -
                            frame_crop_top_offset - int64_t{frame_crop_bottom_offset}));
}

void H264ParseState::GetFrameSize(uint32_t& width, uint32_t& height) const {
    width = height = 0;
    if (!valid) return;

    const bool hasChromaArrays = chroma_format_idc != 0 && !separate_colour_plane_flag;
    // Without frame_mbs_only_flag a map unit spans two macroblock rows, one for each field, which
    // doubles both the height and the vertical crop unit.
    const int64_t fieldsPerUnit = 2 - int64_t{frame_mbs_only_flag};
    const int64_t cropUnitX = hasChromaArrays && (chroma_format_idc == 1 || chroma_format_idc == 2) ? 2 : 1;
    // For interlaced 4:2:0 the unit is 4 rows: 34 map units make 1088 rows, and a bottom offset of
    // 2 takes off 8, leaving 1080.
    const int64_t cropUnitY = (hasChromaArrays && chroma_format_idc == 1 ? 2 : 1) * fieldsPerUnit;
    const int64_t cropX = int64_t{frame_crop_left_offset} + frame_crop_right_offset;
    const int64_t cropY = int64_t{frame_crop_top_offset} + frame_crop_bottom_offset;
    const uint32_t w = PictureSide(16 * (int64_t{pic_width_in_mbs_minus1} + 1) - cropUnitX * cropX);
    const uint32_t h =
        PictureSide(16 * fieldsPerUnit * (int64_t{pic_height_in_map_units_minus1} + 1) - cropUnitY * cropY);
    // Either both sides are returned or neither, so callers never see half a size.
    if (w == 0 || h == 0) return;
    width = w;
    height = h;
}

bool H264ParseState::GetFrameRate(uint32_t& numerator, uint32_t& denominator) const {
    numerator = 0;
    denominator = 1;
    if (!valid || !vui_parameters_present_flag || !vui.timing_info_present_flag) return false;

    const uint64_t fieldsPerTimeScale = vui.time_scale;
    // A tick lasts one field, so a frame takes two of them. A time scale of 60000 with 1001 units
    // gives 60000/2002, reduced to 30000/1001.
    const uint64_t unitsPerFrame = 2 * uint64_t{vui.num_units_in_tick};
    if (unitsPerFrame == 0) return false; // forbidden, and yet written
    const uint64_t divisor = std::gcd(fieldsPerTimeScale, unitsPerFrame);
    constexpr uint64_t kLargest = std::numeric_limits<int32_t>::max();
    // Tested after the reduction, so large terms with a common divisor still pass. On failure the
    // outputs stay 0 and 1.
    if (fieldsPerTimeScale / divisor > kLargest || unitsPerFrame / divisor > kLargest) return false;
    numerator = static_cast<uint32_t>(fieldsPerTimeScale / divisor);
    denominator = static_cast<uint32_t>(unitsPerFrame / divisor);
    return true;
}

bool H264ParseState::IsInterlaced() const { return valid && frame_mbs_only_flag == 0; }

uint32_t H264ParseState::GetHrdBitRate() const {
    if (!valid || !vui_parameters_present_flag || !vui.nal_hrd_parameters_present_flag) return 0;
    // Only the first schedule is used. A stored value of 781249 with scale 0 gives 781250 << 6 =
    // 50000000 bits per second.
    return (vui.nal_hrd.bit_rate_value_minus1[0] + 1) << (6 + vui.nal_hrd.bit_rate_scale);
}

// -1 stands for no readable slice header, since 0 is a slice type of its own.
int32_t H264ParseState::GetSliceType() const { return slice.valid ? static_cast<int32_t>(slice.slice_type) : -1; }

bool H264ParseState::IsVideoFullRange() const {
    return valid && vui_parameters_present_flag && vui.video_signal_type_present_flag && vui.video_full_range_flag;
}

// ---- Syntax, in the order of the standard

namespace H264Parser {

// The data must begin with profile_idc, behind the header byte of the NAL unit. The order of the
// reads is the syntax itself: a field left out or moved shifts all that follow.
bool Impl::DoParse() {
    auto& s = mState;
    s.profile_idc = ReadBits(8);
    for (uint32_t& flag : s.constraint_set_flag) flag = ReadBit();
    // These two bits are not kept, but must be consumed to arrive at the level.
    ReadBits(2);
    s.level_idc = ReadBits(8);
    s.seq_parameter_set_id = ReadUE();

    constexpr uint32_t kHighProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128};
    s.high_profile_fields_present = std::ranges::find(kHighProfiles, s.profile_idc) != std::end(kHighProfiles);
    if (s.high_profile_fields_present) {
        ParseHighProfileFields();
    } else {
        // Other profiles do not write the format; the standard infers 4:2:0 for them.
        s.chroma_format_idc = 1;
    }
    ParsePictureOrder();

    s.max_num_ref_frames = ReadUE();
    s.gaps_in_frame_num_value_allowed_flag = ReadBit();
    s.pic_width_in_mbs_minus1 = ReadUE();
    s.pic_height_in_map_units_minus1 = ReadUE();
    s.frame_mbs_only_flag = ReadBit();
    if (!s.frame_mbs_only_flag) s.mb_adaptive_frame_field_flag = ReadBit();
    s.direct_8x8_inference_flag = ReadBit();
    s.frame_cropping_flag = ReadBit();
    if (s.frame_cropping_flag) {
        s.frame_crop_left_offset = ReadUE();
        s.frame_crop_right_offset = ReadUE();
        s.frame_crop_top_offset = ReadUE();
        s.frame_crop_bottom_offset = ReadUE();
    }
    s.vui_parameters_present_flag = ReadBit();
    if (s.vui_parameters_present_flag) ParseVuiParameters();
    // The results of the nested parsers need no test, because their errors are still set here.
    return s.valid = GetError() == kNone;
}

void Impl::ParseHighProfileFields() {
    auto& s = mState;
    s.chroma_format_idc = ReadUE();
    if (s.chroma_format_idc == 3) s.separate_colour_plane_flag = ReadBit();
    s.bit_depth_luma_minus8 = ReadUE();
    s.bit_depth_chroma_minus8 = ReadUE();
    s.qpprime_y_zero_transform_bypass_flag = ReadBit();
    s.seq_scaling_matrix_present_flag = ReadBit();
    if (!s.seq_scaling_matrix_present_flag) return;

    // The first six lists are 4x4 and the rest 8x8, so list 6 goes to index 0 of the 8x8 arrays.
    // Only chroma format 3 has all twelve.
    const uint32_t listCount = s.chroma_format_idc == 3 ? 12 : 8;
    for (uint32_t i = 0; i < listCount; ++i) {
        s.seq_scaling_list_present_flag[i] = ReadBit();
        if (!s.seq_scaling_list_present_flag[i]) continue;
        if (i < 6) {
            ParseScalingList(s.scaling_list_4x4[i], 16, s.use_default_4x4_flag[i]);
        } else {
            ParseScalingList(s.scaling_list_8x8[i - 6], 64, s.use_default_8x8_flag[i - 6]);
        }
    }
}

void Impl::ParseScalingList(uint32_t* list, int32_t size, uint32_t& useDefault) {
    int64_t lastScale = 8, nextScale = 8;
    for (int32_t i = 0; i < size; ++i) {
        if (nextScale != 0) {
            nextScale = (lastScale + ReadSE() + 256) % 256;
            // A first delta of -8 gives (8 - 8 + 256) % 256 = 0 and asks for the default list. The
            // list itself is then filled with 8, so a reader must look at the flag before using
            // it.
            useDefault = i == 0 && nextScale == 0;
        }
        // Once nextScale is 0 no more deltas are read, and the last scale is repeated to the end
        // of the list.
        if (nextScale != 0) lastScale = nextScale;
        list[i] = static_cast<uint32_t>(lastScale);
    }
}

void Impl::ParsePictureOrder() {
    auto& s = mState;
    s.log2_max_frame_num_minus4 = ReadUE();
    s.pic_order_cnt_type = ReadUE();
    if (s.pic_order_cnt_type == 0) s.log2_max_pic_order_cnt_lsb_minus4 = ReadUE();
    // Type 0 has only the field above and type 2 has none; the rest belongs to type 1.
    if (s.pic_order_cnt_type != 1) return;

    s.delta_pic_order_always_zero_flag = ReadBit();
    s.offset_for_non_ref_pic = ReadSE();
    s.offset_for_top_to_bottom_field = ReadSE();
    s.num_ref_frames_in_pic_order_cnt_cycle = ReadUE();
    // The limit keeps a damaged count from writing past the array.
    const uint32_t count =
        std::min<uint32_t>(s.num_ref_frames_in_pic_order_cnt_cycle, std::size(s.offset_for_ref_frame));
    for (uint32_t i = 0; i < count; ++i) s.offset_for_ref_frame[i] = ReadSE();
}

bool Impl::ParseVuiParameters() {
    constexpr uint32_t kExtendedSAR = 255;
    auto& v = mState.vui;
    v.aspect_ratio_info_present_flag = ReadBit();
    if (v.aspect_ratio_info_present_flag) {
        v.aspect_ratio_idc = ReadBits(8);
        // Only this code is followed by an explicit width and height; other codes stand for ratios
        // in the standard's table.
        v.extended_sar = v.aspect_ratio_idc == kExtendedSAR;
        if (v.extended_sar) {
            v.sar_width = ReadBits(16);
            v.sar_height = ReadBits(16);
        }
    }
    v.overscan_info_present_flag = ReadBit();
    if (v.overscan_info_present_flag) v.overscan_appropriate_flag = ReadBit();
    v.video_signal_type_present_flag = ReadBit();
    if (v.video_signal_type_present_flag) {
        v.video_format = ReadBits(3);
        // The position must be noted right before the flag is read, as SetVideoFullRangeFlag later
        // writes to this place.
        mFullRangePosition = GetBitPosition();
        v.video_full_range_flag = ReadBit();
        v.colour_description_present_flag = ReadBit();
        if (v.colour_description_present_flag) {
            v.colour_primaries = ReadBits(8);
            v.transfer_characteristics = ReadBits(8);
            v.matrix_coefficients = ReadBits(8);
        }
    }
    v.chroma_loc_info_present_flag = ReadBit();
    if (v.chroma_loc_info_present_flag) {
        v.chroma_sample_loc_type_top_field = ReadUE();
        v.chroma_sample_loc_type_bottom_field = ReadUE();
    }
    v.timing_info_present_flag = ReadBit();
    if (v.timing_info_present_flag) {
        v.num_units_in_tick = ReadBits(32);
        v.time_scale = ReadBits(32);
        v.fixed_frame_rate_flag = ReadBit();
    }
    v.nal_hrd_parameters_present_flag = ReadBit();
    if (v.nal_hrd_parameters_present_flag) ParseHrdParameters(v.nal_hrd);
    v.vcl_hrd_parameters_present_flag = ReadBit();
    if (v.vcl_hrd_parameters_present_flag) ParseHrdParameters(v.vcl_hrd);
    // The flag is present if at least one of the two HRD blocks is, and it is written once for
    // both.
    if (v.nal_hrd_parameters_present_flag || v.vcl_hrd_parameters_present_flag) v.low_delay_hrd_flag = ReadBit();
    v.pic_struct_present_flag = ReadBit();
    v.bitstream_restriction_flag = ReadBit();
    if (v.bitstream_restriction_flag) {
        v.motion_vectors_over_pic_boundaries_flag = ReadBit();
        v.max_bytes_per_pic_denom = ReadUE();
        v.max_bits_per_mb_denom = ReadUE();
        v.log2_max_mv_length_horizontal = ReadUE();
        v.log2_max_mv_length_vertical = ReadUE();
        v.max_num_reorder_frames = ReadUE();
        v.max_dec_frame_buffering = ReadUE();
    }
    return GetError() == kNone;
}

bool Impl::ParseHrdParameters(H264ParseState::Hrd& hrd) {
    hrd.cpb_cnt = ReadUE() + 1;
    hrd.bit_rate_scale = ReadBits(4);
    hrd.cpb_size_scale = ReadBits(4);
    // cpb_cnt keeps the count from the stream, while only as many schedules are stored as the
    // arrays hold.
    const uint32_t count = std::min<uint32_t>(hrd.cpb_cnt, std::size(hrd.cbr_flag));
    for (uint32_t i = 0; i < count; ++i) {
        hrd.bit_rate_value_minus1[i] = ReadUE();
        hrd.cpb_size_value_minus1[i] = ReadUE();
        hrd.cbr_flag[i] = ReadBit();
    }
    hrd.initial_cpb_removal_delay_length_minus1 = ReadBits(5);
    hrd.cpb_removal_delay_length_minus1 = ReadBits(5);
    hrd.dpb_output_delay_length_minus1 = ReadBits(5);
    hrd.time_offset_length = ReadBits(5);
    return GetError() == kNone;
}

bool Impl::ParseSequenceParameterSet(const uint8_t* data, uint32_t size) {
    // The data are read-only here, so no start is kept and SetVideoFullRangeFlag fails afterwards.
    // Use Parse if the flag is to be changed.
    AttachNoStart(data, size);
    return DoParse();
}

void Impl::ParseSliceHeader(const uint8_t* data, uint32_t size) {
    // Replaces the attached data, so a full-range flag has to be changed before this call. The
    // sequence fields in mState stay as they are.
    AttachNoStart(data, size);
    ParseSliceHeader();
}

void Impl::ParseSliceHeader() {
    mState.slice.first_mb_in_slice = ReadUE();
    mState.slice.slice_type = ReadUE();
    mState.slice.pic_parameter_set_id = ReadUE();
    // Slices have their own valid flag, so a damaged slice header does not spoil the answers about
    // the sequence.
    mState.slice.valid = GetError() == kNone;
}

bool Impl::SetVideoFullRangeFlag(bool value) { return WriteBitAt(mFullRangePosition, value); }

} // namespace H264Parser
} // namespace BitstreamUtils
