// The pictures and recordings of tool steps lie in files named after their content. Events and stored messages
// carry only an address.
#pragma once
#include <vector>

#include "assistant/event.h"
#include "desktop/store/store.h"
#include "desktop/ui/http/call.h"

namespace ui {

// The same with addresses in place of bytes. What can't be kept is left out.
std::vector<assistant::EventMedia> KeepStepMedia(const std::vector<assistant::EventMedia>& media);
// The attachments by which a stored message refers to kept media.
std::vector<store::File> StepMediaFiles(const std::vector<assistant::EventMedia>& media);

base::Result<> AgentStepMedia(Call& call);

// Removes the files that no stored message refers to, unless a run may just have written them.
void SweepStepMedia(store::Store& store);

}  // namespace ui
