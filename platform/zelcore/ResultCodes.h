#pragma once

#include <cstdint>

/** What an importer answers its host. */
namespace host {

// Answers of the selectors.
constexpr int32_t kNoError = 0;
constexpr int32_t kPastEndOfAudio = 1;
constexpr int32_t kCannotOpenFile = 2; ///< also: cannot be described
constexpr int32_t kBufferTooSmall = 2; ///< for captions
constexpr int32_t kUnsupported = 3;
constexpr int32_t kOutOfMemory = 4;
constexpr int32_t kFailed = 5;
constexpr int32_t kUnknownCodec = 9;
constexpr int32_t kNoTimecode = 12;
constexpr int32_t kNotReady = 13;
constexpr int32_t kUnsupportedDescription = 18;
constexpr int32_t kNoColorDescription = 19;
constexpr int32_t kCopyStopped = 21;
constexpr int32_t kCopyFailed = 22;
constexpr int32_t kAskForNextSize = 24; ///< the host goes on with the next index
constexpr int32_t kNoFramePosition = 28;
constexpr int32_t kNoMetadata = 29;
constexpr int32_t kNoSegments = 31;
constexpr int32_t kNothingDescribed = 32;
constexpr int32_t kWrongSettings = 37;
constexpr int32_t kEndOfAudioData = 38;
constexpr int32_t kNoMoreCaptions = 40;
constexpr int32_t kNoInstance = 99;
constexpr int32_t kAnswerTo28 = 100;
constexpr int32_t kAnswerTo36 = 101;
constexpr int32_t kAnswerTo71 = 102;
constexpr int32_t kIndexPastEnd = 301;
constexpr int32_t kStarted = 400; ///< a good start, not `kNoError`

// Answers of decode requests, file operations and suites. Failures are negative.
constexpr int32_t kDataComplete = 0x20130001;
constexpr int32_t kFrameInFlight = 0x200F0003;
constexpr int32_t kOperationFailed = static_cast<int32_t>(0xA00F0001);
constexpr int32_t kStopped = static_cast<int32_t>(0xA00F0002);
constexpr int32_t kLibraryException = static_cast<int32_t>(0xA00F0005);
constexpr int32_t kNoBuffer = static_cast<int32_t>(0xA00F0006);
constexpr int32_t kNothingToDo = static_cast<int32_t>(0xA00F0007);
constexpr int32_t kTargetExists = static_cast<int32_t>(0xA00F000A);
constexpr int32_t kNoDecoder = static_cast<int32_t>(0xA00F000C);
constexpr int32_t kCancelTaken = static_cast<int32_t>(0xA0130001); ///< a request's answer to a cancel
constexpr int32_t kNoNewPicture = static_cast<int32_t>(0x80000000);
constexpr int32_t kAudioReadFailed = -1;
constexpr int32_t kNoSuiteProvider = 0x21416371; ///< positive, and a failure all the same

} // namespace host
