#include "assistant/run/session.h"
