#!/usr/bin/python3
"""A GTK program with a small red square and a field. It adds a line to a file for all that reaches it.

    target.py FILE
"""
import sys

import gi

gi.require_version("Gtk", "3.0")
gi.require_version("Gdk", "3.0")
from gi.repository import Gdk, GLib, Gtk

GLib.set_prgname("target")
log = open(sys.argv[1], "a", buffering=1, encoding="utf-8")


def note(*words):
    print(*words, file=log)


def painted_red(widget):
    style = Gtk.CssProvider()
    style.load_from_data(b"* { background-color: #f00; }")
    widget.get_style_context().add_provider(style, Gtk.STYLE_PROVIDER_PRIORITY_USER)
    return widget


square = painted_red(Gtk.EventBox(width_request=13, height_request=13))
square.add_events(Gdk.EventMask.SCROLL_MASK)
square.connect("button-press-event", lambda _, e: note("press", e.button, int(e.x), int(e.y)))
square.connect("button-release-event", lambda _, e: note("release", e.button, int(e.x), int(e.y)))
square.connect("scroll-event", lambda _, e: note("scroll", e.direction.value_nick))

field = Gtk.Entry(width_request=360)
field.connect("activate", lambda _: note("entered", field.get_text()))

board = Gtk.Fixed(width_request=400, height_request=300)
board.put(field, 20, 20)
board.put(square, 250, 180)
window = Gtk.Window(title="Target")
window.add(board)
window.connect("destroy", Gtk.main_quit)
window.connect("focus-in-event", lambda *_: note("focused"))
window.show_all()
Gtk.main()
