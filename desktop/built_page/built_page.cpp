#include "desktop/built_page/built_page.h"

#ifdef __APPLE__
#define READ_ONLY_SECTION "__TEXT,__const"
#else
#define READ_ONLY_SECTION ".rodata"
#endif

// The assembler copies the file as it is; a compiler would take minutes over an array of that size.
asm(".pushsection " READ_ONLY_SECTION
    "\n"
    "built_page_begin: .incbin \"" PAGE_ARCHIVE
    "\"\n"
    "built_page_end: .byte 0\n"
    ".popsection\n");

extern const char pageBegin[] asm("built_page_begin");
extern const char pageEnd[] asm("built_page_end");

namespace desktop {

std::string_view BuiltPage() { return {pageBegin, pageEnd}; }

}  // namespace desktop
