#!/usr/bin/python3
"""A GTK 4 program, which shows its controls to others in its own way."""
import gi

gi.require_version("Gtk", "4.0")
from gi.repository import GLib, Gtk

GLib.set_prgname("ticket")
loop = GLib.MainLoop()
window = Gtk.Window(title="Ticket")
window.connect("close-request", lambda _: loop.quit())
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
window.set_child(column)
status = Gtk.Label(label="Nothing yet")
entry = Gtk.Entry()
button = Gtk.Button(label="Reserve")
button.connect("clicked", lambda _: status.set_label("Reserved for " + entry.get_text()))
closed = Gtk.MenuButton(label="More", popover=Gtk.Popover(child=Gtk.Button(label="Not open")))
for each in (status, entry, button, closed):
    column.append(each)
window.present()
loop.run()
