// Why a chat failed, where its status does not tell: error.Is(sdk::ErrConnection). The engine's record of the
// failure names the kinds by these words, in "kinds".
#pragma once
#include "base/error.h"

namespace sdk {

inline constexpr base::ErrorKind ErrConnection{"connection"};          // the one to the cloud, or one behind it
inline constexpr base::ErrorKind ErrContextLength{"context_length"};   // the prompt is too long for the model
inline constexpr base::ErrorKind ErrAnswerCutOff{"answer_cut_off"};    // it stopped early, or was malformed
inline constexpr base::ErrorKind ErrCallCutOff{"call_cut_off"};        // it stopped in the midst of a call
inline constexpr base::ErrorKind ErrAnswerTooLong{"answer_too_long"};  // its calls didn't fit the length limit
inline constexpr base::ErrorKind ErrToolsRefused{"tools_refused"};
inline constexpr base::ErrorKind ErrThinkingRefused{"thinking_refused"};  // or its absence: a guess
inline constexpr base::ErrorKind ErrThinkValue{"think_value"};            // certainly the request's setting
inline constexpr base::ErrorKind ErrMayPass{"may_pass"};                  // the same request may succeed later
inline constexpr base::ErrorKind ErrTooLarge{"too_large"};  // more than the cloud ever takes at once
inline constexpr base::ErrorKind ErrContentForbidden{"content_forbidden"};  // by the provider's rules
inline constexpr base::ErrorKind ErrUnexplained{"unexplained"};  // something in the request is refused, and
                                                                 // none of the other kinds tells what

inline constexpr const base::ErrorKind* ChatFailures[] = {
    &ErrConnection,    &ErrContextLength, &ErrAnswerCutOff,     &ErrCallCutOff,
    &ErrAnswerTooLong, &ErrToolsRefused,  &ErrThinkingRefused,  &ErrThinkValue,
    &ErrMayPass,       &ErrTooLarge,      &ErrContentForbidden, &ErrUnexplained};

}  // namespace sdk
