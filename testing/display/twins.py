#!/usr/bin/python3
"""A GTK program with two windows of one title, the one exactly above the other, as two that are maximized.
A palette stays above both."""
import gi

gi.require_version("Gtk", "3.0")
from gi.repository import GLib, Gtk

GLib.set_prgname("twins")
for words in ("Left", "Right"):
    window = Gtk.Window(title="Untitled")
    page = Gtk.TextView()
    page.get_accessible().set_name(words)
    window.add(page)
    window.maximize()
    window.show_all()
palette = Gtk.Window(title="Tools", accept_focus=False)
palette.set_keep_above(True)
palette.show_all()
Gtk.main()
