// The options stand in Options.def. Here are the keys of nodes, and all others that hosts may set and read
// back: these mean nothing to the engine, and so have no names.
#include "engine/player/PanelSchema.h"

#include "runtime/engine/AVNumbers.h"
#include "runtime/kit/Singleton.h"

namespace com::zq::qxm::player {

namespace {

// A row is a key range with both ends included, a default and flags. What is left out is zero:
// {{132, 133}, 1} gives two keys the default 1, while {{28, 29}} gives two keys the default 0.
// Flags are mostly left out here, because the constructor adds them for a whole table at once.
template <class T>
using Row = typename FieldTable<T>::Row;

// clang-format off
constexpr Row<int32_t> kIntOptions[] = {
#define QX_INT_OPTION(id, name, initial, rights, ...) {{id}, initial, rights},
#define QX_INT_EVENT(id, name, initial, rights, ...) {{id}, initial, rights},
#include "runtime/engine/numbers/Options.def"
};
// The same .def file is read again for each type, and the macros defined just before it decide
// which entries become rows. The rights come from the entry itself, and FieldTable::add() skips an
// entry whose rights include kNoField.
constexpr Row<int64_t> kInt64Options[] = {
#define QX_LONG_OPTION(id, name, initial, rights, ...) {{id}, initial, rights},
#define QX_LONG_EVENT(id, name, initial, rights, ...) {{id}, initial, rights},
#include "runtime/engine/numbers/Options.def"
};
// Options and events of one type end up in the same table and are looked up in the same way.
constexpr Row<float> kFloatOptions[] = {
#define QX_FLOAT_OPTION(id, name, initial, rights, ...) {{id}, initial, rights},
#define QX_FLOAT_EVENT(id, name, initial, rights, ...) {{id}, initial, rights},
#include "runtime/engine/numbers/Options.def"
};

// Before adding a number, check that no other int table and no kept int entry of Options.def has
// it, also inside a range. A duplicate trips the assert in add(); with asserts off, the row added
// first wins and the later default and flags are ignored. This goes for the two option:: keys here
// as well.
constexpr Row<int32_t> kInts[] = {
    {{key::kViewWidth}}, {{key::kViewHeight}}, {{key::kChannelOperation}}, {{key::kVoiceBufferMs}},
    {{key::kVoiceLowMs}, 100}, {{key::kBufferingPercent}}, {{key::kHighSpeedRange}}, {{key::kAudioOnly}},
    {{key::kHostInt1}, -1}, {{key::kHostInt2}, -1}, {{key::kLoopsDone}}, {{key::kVideoStreamAvailable}, 1},
    {{key::kMaxExpiredSkips}, 3}, {{key::kMaxTimeoutDrops}, 30}, {{key::kPostStart}}, {{key::kSeekFlag}, -1},
    {{key::kPostPrepare}}, {{key::kLifeId}}, {{key::kEnableExternalProtocol}, 1}, {{key::kPlayWhenPrepared}},
    {{key::kAudioWaitsForVideo}}, {{key::kAskVoiceIfEmpty}, 1}, {{key::kAdvanceClockAtEnd}},
    {{key::kStartPlaySync}}, {{key::kVoicePool}}, {{key::kRetryVoiceStart}, 1}, {{key::kReleaseInvoked}},
    {{key::kCloseFromReset}}, {{option::kEnableSonexaEldrune}}, {{option::kChannelExpandSide}},
    // Without a meaning here:
    {{28, 29}}, {{55}}, {{132, 133}, 1}, {{134}, 9}, {{135}, -1}, {{187}, 1}, {{210}, 1}, {{227, 229}},
    {{233}}, {{237}, 1}, {{244}}, {{248}, 16}, {{282}, 4}, {{286}, 1}, {{290}}, {{320, 327}}, {{331}},
    {{333}}, {{337}}, {{339}}, {{341, 342}}, {{343}, -1}, {{349}}, {{370}}, {{372}, 1}, {{373}},
    {{374}, 1280}, {{375}, 3}, {{385}}, {{387}}, {{389, 393}}, {{394}, 6000}, {{395}}, {{398, 399}},
    {{406, 407}}, {{409, 410}}, {{417}}, {{418}, -1}, {{419, 420}}, {{424}}, {{436}}, {{438}, 1}, {{490}},
    {{506}, 1}, {{523, 524}, -1}, {{539}, 1}, {{546, 548}}, {{551}}, {{556, 559}}, {{560}, 1048576},
    {{561}, 409600}, {{562}, 5000}, {{563}, 10000}, {{564}}, {{565, 566}, 1}, {{584}}, {{593}}, {{594}, 1},
    {{596}}, {{598}}, {{613}, 1}, {{623}, 1}, {{636}}, {{647}, 10}, {{676, 677}}, {{707, 709}}, {{737}},
    {{752}, 1}, {{753, 754}}, {{761}}, {{768}, 60}, {{784}}, {{788}}, {{790}}, {{796}}, {{798}}, {{812}},
    {{860, 862}}, {{885}}, {{886}, -1}, {{887}}, {{889, 894}}, {{898}}, {{902, 903}}, {{904}, 200}, {{905}},
    {{922, 923}}, {{927}}, {{930, 931}}, {{935, 938}}, {{940, 941}}, {{946, 947}}, {{949}}, {{956, 957}},
    {{962, 964}}, {{974}}, {{1003}, 1}, {{1004, 1005}}, {{1006}, -1}, {{1007, 1009}}, {{1013}}, {{1018}},
    {{1024, 1027}}, {{1028}, 1}, {{1036, 1037}}, {{1038}, 16}, {{1058}}, {{1060}}, {{1061}, 8},
    {{1062, 1063}}, {{1064}, 10}, {{1065}, 300}, {{1066}, 3}, {{1073, 1075}}, {{1079}}, {{1094}, -1},
    {{1096}}, {{1115}, -1}, {{1116, 1118}}, {{1125}}, {{1131, 1132}, -16}, {{1133}}, {{1134}, -1}, {{1135}},
    {{1139}}, {{1141}, -1}, {{1142}}, {{1147}, -1}, {{1175, 1178}}, {{1182, 1184}}, {{1190, 1191}}, {{1213}},
    {{1216, 1217}}, {{22024}}, {{22028, 22029}}, {{25019}}, {{25021, 25022}}, {{25026}}, {{25030}, 10000},
    {{25031}, -1}, {{25036, 25037}}, {{25040}, 4096}, {{25041}, 100000}, {{25042}, 4096}, {{25043}, 100000},
    {{25044}, 1}, {{25045}, 10000}, {{25046}}, {{25050}, 1}, {{25051}, 15000}, {{25052}, 100}, {{25053}, 1},
    {{25054, 25055}}, {{25056}, 2000000}, {{25057}}, {{25073}, 5000000}, {{25083}}, {{25090}, -1}, {{25091}},
    {{25095}}, {{25097, 25100}}, {{25102}}, {{25105, 25106}}, {{25109}}, {{25123, 25125}}, {{25127}},
    {{25131}, 1}, {{25133, 25134}}, {{25140}}, {{25142}}, {{25143}, 1}, {{25144, 25146}}, {{25149, 25150}},
    {{25152}}, {{25158, 25159}}, {{25161}}, {{25162}, 1}, {{25164}, 1}, {{25169}}, {{25170}, 1}, {{25171}},
    {{25172}, 1}, {{25173, 25174}}, {{25175}, -1}, {{25183, 25185}}, {{25186}, 1000}, {{25187, 25191}},
    {{25194}}, {{25195}, -1}, {{25197}}, {{25204}}, {{25236}}, {{25238}}, {{25240}}, {{25242}}, {{25243}, -1},
    {{25246, 25249}}, {{25251}}, {{25254}}, {{25258}, 1048576}, {{25259, 25261}}, {{25262}, 1},
    {{25263, 25264}}, {{25267, 25269}}, {{25271, 25274}}, {{25278, 25283}}, {{25284}, 1000}, {{25286, 25288}},
    {{25291}, 1}, {{25294, 25299}}, {{25306}}, {{25309, 25313}}, {{25314}, 5}, {{25315}, 100},
    {{25316, 25324}}, {{25325}, 4}, {{25327, 25328}}, {{25388}}, {{25389}, 32}, {{25390}}, {{25392}},
    {{25401, 25402}}, {{25405}}, {{25407}, 1}, {{25412}, 2}, {{25415}}, {{25418}}, {{25419}, 3}, {{25420}, 1},
    {{25421}}, {{25424, 25425}}, {{25430}},
};
// These differ from kInts only in kPerPlay, which the constructor adds. A release takes such a key
// back to the default in its row, not to 0: 603 returns to 2 and 605 to INT32_MAX. So a default
// here is also the state in which the next play starts.
constexpr Row<int32_t> kPerPlayInts[] = {
    {{key::kAudioSegmentFlag}}, {{key::kVideoSegmentFlag}}, {{key::kAudioHitCdnCache}, -1},
    {{key::kVideoHitCdnCache}, -1}, {{key::kAudioTimeToSource}, -1}, {{key::kVideoTimeToSource}, -1},
    {{key::kAudioTimeForCdn}, -1}, {{key::kVideoTimeForCdn}, -1}, {{key::kManifestRetries}},
    {{key::kCertVerifyFailed}}, {{key::kVideoQuicConfigCached}, -1}, {{key::kAudioQuicConfigCached}, -1},
    {{key::kVideoQuicHelloCount}, -1}, {{key::kAudioQuicHelloCount}, -1}, {{key::kQuicOpenResult}, -1},
    {{key::kQuicReceiveBuffer}, 8388608}, {{key::kTransportErrorCode}, -1}, {{key::kHttp2StartCost}, -1},
    {{key::kVideoHttpVersion}, -1}, {{key::kAudioHttpVersion}, -1},
    // Without a meaning here:
    {{148}}, {{151}}, {{404}}, {{602}}, {{603}, 2}, {{604}, 300}, {{605}, INT32_MAX}, {{606, 607}},
    {{608}, INT32_MAX}, {{609}, 1}, {{610, 611}}, {{612}, 1}, {{614}}, {{624}}, {{675}, 65535}, {{678, 681}},
    {{682}, 2}, {{688}}, {{689}, 5}, {{690}}, {{693, 694}}, {{698, 706}}, {{710}, 2}, {{711}}, {{712}, 43},
    {{713}, 1}, {{714, 715}}, {{717, 718}}, {{719}, 2}, {{720, 721}}, {{722}, 3}, {{723, 724}}, {{725}, 5},
    {{726}}, {{727}, 33554432}, {{728}, 16777216}, {{729}, 8388608}, {{730}, 1200}, {{735, 736}}, {{738}},
    {{743}}, {{760}, -1}, {{762}}, {{965, 969}}, {{982}}, {{1080, 1081}}, {{1205}}, {{25113}}, {{25137}},
    {{25178}}, {{25212}, 1200}, {{25213, 25220}}, {{25221}, 1}, {{25222}}, {{25223, 25224}, 1}, {{25225}, 50},
    {{25226}}, {{25228, 25229}, 1}, {{25230}, 33554432}, {{25231}, 16777216}, {{25400}},
};
// Kept in the int table like the others, with kBool as the only difference, so they need keys that
// no int row uses.
constexpr Row<int32_t> kBools[] = {
    {{388}}, {{400}}, {{880}}, {{25141}}, {{25201}},
};
// The player writes these, by setters with a rule of their own.
constexpr Row<int32_t> kReadOnlyInts[] = {
    {{key::kMute}}, {{key::kViewRotation}}, {{key::kImageLayout}, 1}, {{key::kStoppedSinceSource}, 1},
    {{key::kEglVersion}, 2}, {{key::kRadioModeWanted}}, {{key::kRestartCount}}, {{key::kSubtitleEnabled}},
    {{key::kSubtitleId}, -1}, {{key::kFormaterOption}}, {{key::kStagedStartUp}},
    // Without a meaning here:
    {{439}}, {{773, 774}, 1}, {{775}, 6}, {{776}, -14}, {{777}, 65535}, {{778}, -32}, {{1030}},
};
// Seven Fs, so the low 28 bits are set (268435455). An eighth F would no longer fit int32_t, and
// the braces would refuse to compile it.
constexpr Row<int32_t> kReadOnlyPerPlayInts[] = {
    {{key::kFeatureBits}, 0xFFFFFFF},
};
// A find() that asks for kRead returns null for these, though each still has a slot and a default.
constexpr Row<int32_t> kWriteOnlyInts[] = {
    {{key::kEndWithVideo}}, {{key::kWriteOnlyZero}}, {{key::kPlayerNodeFlags}},
    // Without a meaning here:
    {{411}}, {{959, 960}}, {{986}}, {{25293}}, {{25304}}, {{25305}, 3},
};
// The player hands these to each new audio outlet, which answers for them.
constexpr Row<int32_t> kAudioOutletInts[] = {
    {{key::kSessionId}}, {{key::kSmoothClock}},
};

// These keep their values when the player closes or resets. A key moves to the table below if each
// play has to start afresh. Ranges work as for ints: {{491, 494}, -1} makes four fields, each
// starting at -1.
constexpr Row<int64_t> kInt64s[] = {
    {{key::kRedirectTime}}, {{key::kPreRenderEndTime}}, {{key::kPlayerStartTime}}, {{key::kAllConnectedTime}},
    {{key::kAllFirstByteTime}}, {{key::kAllRequestSentTime}}, {{key::kAllResponseReadTime}},
    {{key::kManifestOpenTime}}, {{key::kManifestOpenedTime}}, {{key::kManifestReadTime}},
    {{key::kAudioLiveOpenTime}}, {{key::kVideoLiveOpenTime}}, {{key::kAudioLiveConnectTime}},
    {{key::kVideoLiveConnectTime}}, {{key::kAudioCachedCount}}, {{key::kVideoCachedCount}},
    {{key::kDroppedStartAudioMs}}, {{key::kDroppedStartAudioCostMs}}, {{key::kBufferingEndTime}, -1},
    {{key::kVoiceTag}}, {{key::kPtsBufferBeforeSwitch}},
    // Without a meaning here:
    {{297, 298}}, {{491, 494}, -1}, {{1012}}, {{34010}, 1000},
};
// The defaults differ within this table: the segment times return to -1 and the cache and live
// times to 0. Code that tests whether a time has been set must compare with the default of that
// very key.
constexpr Row<int64_t> kPerPlayInt64s[] = {
    {{key::kVideoSegmentOpenTime}, -1}, {{key::kAudioSegmentOpenTime}, -1},
    {{key::kVideoSegmentConnectTime}, -1}, {{key::kAudioSegmentConnectTime}, -1},
    {{key::kVideoSegmentReadTime}, -1}, {{key::kAudioSegmentReadTime}, -1}, {{key::kAllTracksTransportTime}},
    {{key::kCacheOpenStartTime}}, {{key::kCacheOpenEndTime}}, {{key::kCacheReadEndTime}},
    {{key::kLiveOpenStartTime}}, {{key::kLiveOpenEndTime}}, {{key::kLiveFirstPacketTime}},
    // Without a meaning here:
    {{755}, -1}, {{34004}, -1},
};
// Only the access differs from kInt64s: a find() that asks for kWrite returns null, so the player
// needs a way of its own to store these.
constexpr Row<int64_t> kReadOnlyInt64s[] = {
    {{key::kFirstVideoToDecodeTime}}, {{key::kFirstAudioToDecodeTime}},
    // Without a meaning here:
    {{834}}, {{836}}, {{850, 851}},
};
// A table for a single key, because access and lifetime are given per table in the constructor.
constexpr Row<int64_t> kReadOnlyPerPlayInt64s[] = {
    {{1078}, -1},
};

// Whole numbers such as 200 may stand in these braces only because they are constants that a float
// holds exactly; a variable int would not compile. As with the ints, the option:: key must not
// also get a kept float row from Options.def.
constexpr Row<float> kFloats[] = {
    {{key::kHostFloat1}}, {{key::kHostFloat2}}, {{key::kFlvTagSpeed}}, {{key::kChannelExpandAnalysisTime}},
    {{key::kChannelExpandLevelDiff}}, {{option::kChannelExpandRatio}},
    // Without a meaning here:
    {{595}}, {{942, 945}}, {{1128, 1129}, 1}, {{1140}}, {{1143, 1146}}, {{37016}, 200}, {{37017}, 3},
    {{37018, 37022}}, {{37023}, 10}, {{37025}, 50}, {{37028}, 0.2f}, {{42186, 42187}},
};
// Starts at 0 and returns to 0 on release.
constexpr Row<float> kPerPlayFloats[] = {
    {{key::kTransportSpeed}},
};
// Without kPerPlay, so the volumes outlast a reset. They start at -1, not at 0, until the player
// stores real ones.
constexpr Row<float> kReadOnlyFloats[] = {
    {{key::kLeftVolume}, -1}, {{key::kRightVolume}, -1},
};
// No default is given, so the speed reads 0, not 1, until the player stores one, and again after a
// release.
constexpr Row<float> kReadOnlyPerPlayFloats[] = {
    {{key::kSpeed}},
};

// Borrowed from whoever sets them.
constexpr Row<void*> kPointers[] = {
    {{key::kLibraryCallbacks}}, {{key::kHostObject}}, {{key::kDownloadCallback}},
    {{key::kNativeAudioProcessor}}, {{key::kExternInfoCallback}}, {{key::kSubtitleCallback}},
    {{key::kAbrRecordCallback}}, {{key::kAbrQueryCallback}},
    // Without a meaning here:
    {{371}}, {{498, 499}}, {{503}}, {{505}}, {{555}}, {{785}}, {{791}}, {{852, 856}}, {{864}}, {{877}},
    {{921}}, {{1021}},
};

// The default of a text is a null pointer, not an empty string, so code that uses a field's
// initial value has to check it before building a string from it.
constexpr Row<const char*> kReportedTexts[] = {
    {{key::kServerInfo}}, {{key::kRedirectUrl}}, {{key::kTransportErrorText}}, {{key::kResponseHeaders}},
    // Without a meaning here:
    {{687}}, {{695, 697}}, {{733, 734}}, {{970, 973}}, {{1048}},
};
// Two names in one pair of braces are the ends of a range, not a list: any key between them would
// belong to it too. The first must not be greater than the second, or add() would make no field at
// all.
constexpr Row<const char*> kPlayerTexts[] = {
    {{key::kErrorContext}}, {{key::kPrivateCodecName, key::kPrivateCodecName2}},
    {{key::kVideoHistory, key::kAudioHistory}}, {{key::kSubtitlePath}}, {{key::kBuffersContext}},
};
// clang-format on

}  // namespace

// Handed out as const, so the tables keep the state the constructor gave them, and callers may
// hold on to the Field pointers that find() returns.
const PanelSchema& PanelSchema::instance() { return plinthkit::Singleton<PanelSchema>::GetInstance(); }

// Fills one table per value type. Slots are numbered in the order of the calls, separately for
// each table: if kIntOptions yields n fields, the first key of kInts gets slot n, and a range of
// two keys takes two neighbouring slots. Inserting a row therefore shifts the slots after it, so
// look slots up by key and don't store them as constants. A key has to be unique within its table
// only.
PanelSchema::PanelSchema() {
    // No flags are passed, since each of these rows brings its own rights.
    ints.add(kIntOptions);
    ints.add(kInts, kReadWrite);
    ints.add(kPerPlayInts, kReadWrite | kPerPlay);
    ints.add(kBools, kReadWrite | kBool);
    ints.add(kReadOnlyInts, kRead);
    ints.add(kReadOnlyPerPlayInts, kRead | kPerPlay);
    ints.add(kWriteOnlyInts, kWrite);
    // kNeither adds no flag, so a find() that asks for kRead or kWrite returns null, while one
    // without flags still finds the field.
    ints.add(kAudioOutletInts, kNeither);
    // Has to follow the calls that add int rows, because at() throws for a key the table doesn't
    // have yet. The initial value stays as it was.
    ints.setReleaseValue(option::kQuicVersion, 43);  // a release leaves another value than the default

    int64s.add(kInt64Options);
    int64s.add(kInt64s, kReadWrite);
    int64s.add(kPerPlayInt64s, kReadWrite | kPerPlay);
    int64s.add(kReadOnlyInt64s, kRead);
    int64s.add(kReadOnlyPerPlayInt64s, kRead | kPerPlay);

    floats.add(kFloatOptions);
    floats.add(kFloats, kReadWrite);
    floats.add(kPerPlayFloats, kReadWrite | kPerPlay);
    floats.add(kReadOnlyFloats, kRead);
    floats.add(kReadOnlyPerPlayFloats, kRead | kPerPlay);

    // Not per play, so a pointer stays set through a close or reset. Whoever set it must keep its
    // object alive or replace the pointer.
    pointers.add(kPointers, kReadWrite);

    // Nodes and hosts may write these, and they are dropped after each play.
    texts.add(kReportedTexts, kReadWrite | kPerPlay);
    // Read-only, and without kPerPlay a release doesn't bring back their default.
    texts.add(kPlayerTexts, kRead);
}

}  // namespace com::zq::qxm::player
