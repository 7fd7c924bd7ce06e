#include "desktop/dialog/chooser.h"

#import <UniformTypeIdentifiers/UniformTypeIdentifiers.h>

#include "desktop/native/mac/cocoa.h"

namespace dialog {

using native::ToCocoa;

base::Hold openChooser(const Request& request, std::function<void(std::vector<std::string>)> answer) {
    NSOpenPanel* panel = [NSOpenPanel openPanel];
    panel.title = ToCocoa(request.Title);
    panel.canChooseDirectories = request.Choice == Choice::Folder;
    panel.canChooseFiles = request.Choice != Choice::Folder;
    panel.allowsMultipleSelection = request.Choice == Choice::Files;
    panel.showsHiddenFiles = request.ShowHidden;
    panel.canCreateDirectories = panel.floatingPanel = YES;
    if (!request.StartFolder.empty()) panel.directoryURL = [NSURL fileURLWithPath:ToCocoa(request.StartFolder)];
    if (!request.StartFile.empty()) panel.nameFieldStringValue = ToCocoa(request.StartFile);

    NSMutableArray<UTType*>* types = [NSMutableArray array];
    for (const auto& filter : request.Filters) {
        for (const auto& extension : filter.Extensions) {
            if (extension == "*")
                panel.allowsOtherFileTypes = YES;
            else if (UTType* type = [UTType typeWithFilenameExtension:ToCocoa(extension)])
                [types addObject:type];
        }
    }
    panel.allowedContentTypes = types;

    [panel beginWithCompletionHandler:^(NSModalResponse response) {
      std::vector<std::string> paths;
      if (response == NSModalResponseOK)
          for (NSURL* url in panel.URLs) paths.emplace_back(url.fileURL ? url.fileSystemRepresentation : "");
      answer(std::move(paths));
    }];
    return base::Hold([panel] { [panel close]; });
}

}  // namespace dialog
