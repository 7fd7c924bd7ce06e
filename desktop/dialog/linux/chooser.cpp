/*
 * Builds GTK's native file chooser from a Request, shows it and returns at once; the answer comes
 * later, from the main loop, through the callback. A dialog that ends in any way but acceptance
 * answers with an empty list. The returned Hold owns the dialog, and ending it closes the chooser.
 */
#include "desktop/dialog/chooser.h"

#include <fmt/format.h>

#include "base/files/files.h"
#include "desktop/native/linux/gtk.h"

namespace dialog {
namespace {

// "*.[pP][dD][fF]": a pattern minds letter case.
std::string patternOf(const std::string& extension) {
    if (extension == "*") return "*";
    std::string pattern = "*.";
    // A digit simply stands twice: "mp3" gives "*.[mM][pP][33]".
    for (const char c : extension) pattern += fmt::format("[{}{}]", g_ascii_tolower(c), g_ascii_toupper(c));
    return pattern;
}

// Merges the patterns of all filters into one, named after the first, so the person is offered no
// choice between them. Without filters, any file can be chosen.
void addFilters(GtkFileChooser* chooser, const std::vector<FileFilter>& filters) {
    if (filters.empty()) return;
    auto* all = gtk_file_filter_new();
    gtk_file_filter_set_name(all, filters.front().Desc.c_str());
    for (const auto& filter : filters)
        for (const auto& extension : filter.Extensions)
            gtk_file_filter_add_pattern(all, patternOf(extension).c_str());
    gtk_file_chooser_add_filter(chooser, all);
}

std::vector<std::string> chosenIn(GtkFileChooser* chooser) {
    std::vector<std::string> paths;
    GSList* files = gtk_file_chooser_get_files(chooser);
    for (GSList* at = files; at; at = at->next) {
        const char* path = g_file_peek_path(G_FILE(at->data));
        // The text belongs to the GFile, so it is copied before the list is freed below.
        paths.emplace_back(path ? path : "");
    }
    g_slist_free_full(files, g_object_unref);
    return paths;
}

}  // namespace

base::Hold openChooser(const Request& request, std::function<void(std::vector<std::string>)> answer) {
    const auto action =
        request.Choice == Choice::Folder ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER : GTK_FILE_CHOOSER_ACTION_OPEN;
    auto* panel =
        gtk_file_chooser_native_new(request.Title.c_str(), native::ShownWindow(), action, nullptr, nullptr);
    auto* chooser = GTK_FILE_CHOOSER(panel);
    gtk_file_chooser_set_select_multiple(chooser, request.Choice == Choice::Files);
    gtk_file_chooser_set_show_hidden(chooser, request.ShowHidden);
    addFilters(chooser, request.Filters);
    // By itself it begins with the recent files, which a new person has none of.
    gtk_file_chooser_set_current_folder(
        chooser, request.StartFolder.empty() ? g_get_home_dir() : request.StartFolder.c_str());
    if (!request.StartFile.empty() && request.Choice == Choice::File)
        gtk_file_chooser_set_filename(chooser, files::Join(request.StartFolder, request.StartFile).c_str());

    native::On(panel, "response", [chooser, answer = std::move(answer)](GtkNativeDialog*, int response) {
        answer(response == GTK_RESPONSE_ACCEPT ? chosenIn(chooser) : std::vector<std::string>{});
    });
    gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(panel), true);
    gtk_native_dialog_show(GTK_NATIVE_DIALOG(panel));
    // Destroying closes the dialog but releases no reference; the one from
    // gtk_file_chooser_native_new is dropped after it.
    return base::Hold([panel] {
        gtk_native_dialog_destroy(GTK_NATIVE_DIALOG(panel));
        g_object_unref(panel);
    });
}

}  // namespace dialog
