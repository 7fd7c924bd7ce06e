/*
 * Plays clicks and keys through the XTEST extension in the name of Xvfb's own devices, which sets
 * them apart from xdotool's. Each call opens its own connection to the display that DISPLAY names.
 */
#include "testing/display/person.h"

#include <xcb/xinput.h>
#include <xcb/xtest.h>

#include <bit>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <string>

namespace test::person {
namespace {

constexpr int shiftCode = 50;

auto connect() {
    return std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)>(xcb_connect(nullptr, nullptr),
                                                                          xcb_disconnect);
}

// XCB replies are allocated with malloc and null on failure, so they are checked and then freed
// with free.
template <typename Answer>
auto must(Answer* answer) {
    if (!answer) throw std::runtime_error("the display does not answer");
    return std::unique_ptr<Answer, void (*)(void*)>(answer, std::free);
}

int deviceNamed(xcb_connection_t* x, const std::string& name) {
    const auto all =
        must(xcb_input_xi_query_device_reply(x, xcb_input_xi_query_device(x, XCB_INPUT_DEVICE_ALL), nullptr));
    for (auto at = xcb_input_xi_query_device_infos_iterator(all.get()); at.rem;
         xcb_input_xi_device_info_next(&at))
        if (std::string_view(xcb_input_xi_device_info_name(at.data), at.data->name_len) == name)
            return at.data->deviceid;
    throw std::runtime_error("the display has no " + name);
}

// The release is the event after the press.
void strike(const std::string& device, int press, int detail) {
    const auto x = connect();
    const int id = deviceNamed(x.get(), device);
    // The server assigns each extension its first event number. If that is 66, a button press, 3,
    // is sent as 69 and its release as 70.
    const int first = xcb_get_extension_data(x.get(), &xcb_input_id)->first_event;
    for (int event : {press, press + 1})
        xcb_test_fake_input(x.get(), first + event, detail, XCB_CURRENT_TIME, XCB_NONE, 0, 0, id);
    // The focus itself doesn't matter: waiting for a reply ensures the server has taken the events
    // before the connection closes.
    must(xcb_get_input_focus_reply(x.get(), xcb_get_input_focus(x.get()), nullptr));
}

}  // namespace

void Click(int button) { strike("Xvfb mouse", XCB_INPUT_DEVICE_BUTTON_PRESS, button); }
void PressShift() { strike("Xvfb keyboard", XCB_INPUT_DEVICE_KEY_PRESS, shiftCode); }

int KeysHeldDown() {
    const auto x = connect();
    const auto map = must(xcb_query_keymap_reply(x.get(), xcb_query_keymap(x.get()), nullptr));
    int held = 0;
    // The map has one bit for each key, so a byte of 00000101 adds 2.
    for (auto eight : map->keys) held += std::popcount(eight);
    return held;
}

}  // namespace test::person
