#pragma once

#include <cstdint>

/** Reads the headers of H.264 streams (ITU-T H.264). A parser takes the payload of one NAL unit: the bytes behind the
 *  one-byte NAL header, emulation-prevention bytes still in them. It allocates nothing, copies nothing and belongs to
 *  one thread. Fields are named after the syntax elements of the standard. */
namespace BitstreamUtils {

/// Place of a bit in the caller's bytes: the byte's offset, -1 for none, and the bit in it, 7 the most significant.
struct BitPosition {
    int32_t byteOffset = -1;
    uint32_t bitIndex = 0;
};

/// The bit reader. Bits past the end read as 1 and set the error.
class BaseImpl {
public:
    enum Error : uint32_t { kNone = 0, kPastTheEnd = 1, kBadExpGolomb = 2 };

    virtual ~BaseImpl() = default;
    /// Parses what the derived parser is made for, from the current position. False after a reader error.
    virtual bool DoParse() = 0;

    /// Forgets the payload, and no more.
    void Reset();
    /// Starts at a payload that stays alive and may be edited through `WriteBitAt`.
    void Attach(uint8_t* data, uint32_t size);
    /// Starts at a payload that is only read.
    void AttachNoStart(const uint8_t* data, uint32_t size);
    /// `Attach` and `DoParse`.
    bool Parse(uint8_t* data, uint32_t size);

    uint32_t ReadBit();
    /// Up to 32 bits, the first one most significant.
    uint32_t ReadBits(uint32_t count);
    uint32_t ReadUE();
    int32_t ReadSE();

    /// Where the next bit lies; none at the end and for payloads that are only read.
    BitPosition GetBitPosition() const;
    /// False, with nothing written, for a place outside the payload or a payload that is only read.
    bool WriteBitAt(BitPosition position, uint32_t value);
    Error GetError() const { return mError; }

private:
    void GoToNextByte();

    Error mError = kNone;
    bool mAfterZeroByte = false;
    uint8_t* mStart = nullptr;
    const uint8_t* mCurrent = nullptr; ///< null at the end
    uint32_t mTotal = 0;
    int32_t mRemaining = 0;    ///< from the current byte on
    uint32_t mBitPosition = 0; ///< 0 is the most significant bit
};

/// What one or more parses have told. Elements that a stream does not carry keep their earlier value, at first 0.
struct H264ParseState {
    struct Hrd {
        uint32_t bit_rate_scale = 0;
        uint32_t cpb_size_scale = 0;
        uint32_t cpb_cnt = 0;
        uint32_t bit_rate_value_minus1[32] = {};
        uint32_t cpb_size_value_minus1[32] = {};
        uint32_t cbr_flag[32] = {};
        uint32_t initial_cpb_removal_delay_length_minus1 = 0;
        uint32_t cpb_removal_delay_length_minus1 = 0;
        uint32_t dpb_output_delay_length_minus1 = 0;
        uint32_t time_offset_length = 0;
    };
    struct Vui {
        bool aspect_ratio_info_present_flag = false;
        uint32_t aspect_ratio_idc = 0;
        bool extended_sar = false;
        uint32_t sar_width = 0;
        uint32_t sar_height = 0;
        bool overscan_info_present_flag = false;
        uint32_t overscan_appropriate_flag = 0;
        bool video_signal_type_present_flag = false;
        uint32_t video_format = 0;
        uint32_t video_full_range_flag = 0;
        bool colour_description_present_flag = false;
        uint32_t colour_primaries = 0;
        uint32_t transfer_characteristics = 0;
        uint32_t matrix_coefficients = 0;
        bool chroma_loc_info_present_flag = false;
        uint32_t chroma_sample_loc_type_top_field = 0;
        uint32_t chroma_sample_loc_type_bottom_field = 0;
        bool timing_info_present_flag = false;
        uint32_t num_units_in_tick = 0;
        uint32_t time_scale = 0;
        uint32_t fixed_frame_rate_flag = 0;
        bool nal_hrd_parameters_present_flag = false;
        Hrd nal_hrd;
        bool vcl_hrd_parameters_present_flag = false;
        Hrd vcl_hrd;
        uint32_t low_delay_hrd_flag = 0;
        uint32_t pic_struct_present_flag = 0;
        bool bitstream_restriction_flag = false;
        uint32_t motion_vectors_over_pic_boundaries_flag = 0;
        uint32_t max_bytes_per_pic_denom = 0;
        uint32_t max_bits_per_mb_denom = 0;
        uint32_t log2_max_mv_length_horizontal = 0;
        uint32_t log2_max_mv_length_vertical = 0;
        uint32_t max_num_reorder_frames = 0;
        uint32_t max_dec_frame_buffering = 0;
    };
    struct SliceHeader {
        bool valid = false;
        uint32_t first_mb_in_slice = 0;
        uint32_t slice_type = 0;
        uint32_t pic_parameter_set_id = 0;
    };

    bool valid = false; ///< the last sequence parameter set was read without an error
    uint32_t profile_idc = 0;
    uint32_t constraint_set_flag[6] = {};
    uint32_t level_idc = 0;
    uint32_t seq_parameter_set_id = 0;
    bool high_profile_fields_present = false;
    uint32_t chroma_format_idc = 0;
    uint32_t separate_colour_plane_flag = 0;
    uint32_t bit_depth_luma_minus8 = 0;
    uint32_t bit_depth_chroma_minus8 = 0;
    uint32_t qpprime_y_zero_transform_bypass_flag = 0;
    uint32_t seq_scaling_matrix_present_flag = 0;
    uint32_t seq_scaling_list_present_flag[12] = {};
    uint32_t scaling_list_4x4[6][16] = {};
    uint32_t scaling_list_8x8[6][64] = {};
    uint32_t use_default_4x4_flag[6] = {};
    uint32_t use_default_8x8_flag[6] = {};
    uint32_t log2_max_frame_num_minus4 = 0;
    uint32_t pic_order_cnt_type = 0;
    uint32_t log2_max_pic_order_cnt_lsb_minus4 = 0;
    uint32_t delta_pic_order_always_zero_flag = 0;
    int32_t offset_for_non_ref_pic = 0;
    int32_t offset_for_top_to_bottom_field = 0;
    uint32_t num_ref_frames_in_pic_order_cnt_cycle = 0;
    int32_t offset_for_ref_frame[255] = {};
    uint32_t max_num_ref_frames = 0;
    uint32_t gaps_in_frame_num_value_allowed_flag = 0;
    uint32_t pic_width_in_mbs_minus1 = 0;
    uint32_t pic_height_in_map_units_minus1 = 0;
    uint32_t frame_mbs_only_flag = 0;
    uint32_t mb_adaptive_frame_field_flag = 0;
    uint32_t direct_8x8_inference_flag = 0;
    bool frame_cropping_flag = false;
    uint32_t frame_crop_left_offset = 0;
    uint32_t frame_crop_right_offset = 0;
    uint32_t frame_crop_top_offset = 0;
    uint32_t frame_crop_bottom_offset = 0;
    bool vui_parameters_present_flag = false;
    Vui vui;
    SliceHeader slice;

    // Without a valid parameter set the answers are 0 or false, the chroma format 1 (4:2:0).

    /// Bits of a sample; 0 also when luma and chroma differ.
    uint32_t GetBitDepth() const;
    uint32_t GetChromaFormat() const;
    /// Size of 4:2:0 pictures that carry cropping; 0 for all others.
    uint32_t GetCroppedWidth() const;
    uint32_t GetCroppedHeight() const;
    /// Size of the pictures as they are shown; 0 x 0 for sizes that no picture has.
    void GetFrameSize(uint32_t& width, uint32_t& height) const;
    /// Frames a second. False, with 0/1, when the stream does not tell.
    bool GetFrameRate(uint32_t& numerator, uint32_t& denominator) const;
    bool IsInterlaced() const;
    /// Bits a second that the stream's buffer model was made for; 0 when it does not tell.
    uint32_t GetHrdBitRate() const;
    /// -1 before any slice header.
    int32_t GetSliceType() const;
    bool HasFrameCropping() const { return frame_cropping_flag; }
    bool IsVideoFullRange() const;
};

namespace H264Parser {

class Impl final : public BaseImpl {
public:
    /// Parses a sequence parameter set, from profile_idc on.
    bool DoParse() override;
    bool ParseSequenceParameterSet(const uint8_t* data, uint32_t size);
    /// The first three elements of a slice header.
    void ParseSliceHeader(const uint8_t* data, uint32_t size);
    void ParseSliceHeader();

    const H264ParseState* GetParseState() const { return &mState; }
    /// Rewrites the flag in the bytes given to `Parse`. False when the stream does not carry it.
    bool SetVideoFullRangeFlag(bool value);

private:
    void ParseHighProfileFields();
    void ParseScalingList(uint32_t* list, int32_t size, uint32_t& useDefault);
    void ParsePictureOrder();
    bool ParseVuiParameters();
    bool ParseHrdParameters(H264ParseState::Hrd& hrd);

    H264ParseState mState;
    BitPosition mFullRangePosition;
};

} // namespace H264Parser
} // namespace BitstreamUtils
