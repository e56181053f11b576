// The decoded picture hash (H.274 8.8), the only SEI message that the decoder reads.
#pragma once

#include "codec/vvc/decode/picture.h"

class vvrix_syntax_reader;

// If a suffix SEI unit begins with an MD5 hash, the picture (may be null) gets it. Returns result bits.
int vvrix_decode_sei(vvrix_picture* picture, vvrix_syntax_reader* reader);

// Logs how a decoded picture compares with its hash; true also when it has none.
bool vvrix_matches_hash(const vvrix_picture& picture);
