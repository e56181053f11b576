// The engine talks in numbers. Each family is listed once, with names.
#pragma once

#include "runtime/engine/numbers/Error.h"
#include "runtime/engine/numbers/Key.h"
#include "runtime/engine/numbers/MessageKind.h"
#include "runtime/engine/numbers/NodeId.h"
#include "runtime/engine/numbers/Notice.h"
#include "runtime/engine/numbers/Option.h"
#include "runtime/engine/numbers/Pack.h"
