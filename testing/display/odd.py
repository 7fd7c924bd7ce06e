#!/usr/bin/python3
"""A GTK program as careless as many are: its labels belong to no field, and its menu is filled as it opens."""
import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Atk, GLib, Gtk

GLib.set_prgname("odd")
window = Gtk.Window(title="Picture 1", default_width=500, default_height=500)
window.connect("destroy", Gtk.main_quit)
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL, spacing=4)
window.add(column)
status = Gtk.Label(label="Nothing yet")


def said(words):
    return lambda *_: status.set_text(words)


menu = Gtk.Menu()
opened = []


def fill(_):
    for old in menu.get_children():
        menu.remove(old)
    opened.append(1)
    for words in ("Print", f"Opened {len(opened)}"):
        item = Gtk.MenuItem(label=words, visible=True)
        item.connect("activate", said("Chose " + words))
        menu.append(item)


late = Gtk.MenuItem(label="Late", submenu=menu)
late.connect("select", fill)
empty = Gtk.MenuItem(label="Empty", submenu=Gtk.Menu())
bar = Gtk.MenuBar()
bar.append(late)
bar.append(empty)

people = Gtk.Grid(column_spacing=8)
for row, words in enumerate(("First name", "Last name", "Town")):
    people.attach(Gtk.Label(label=words + ":"), 0, row, 1, 1)
    people.attach(Gtk.Entry(), 1, row, 1, 1)
sizes = Gtk.ComboBoxText.new_with_entry()
for words in ("Small", "Large"):
    sizes.append_text(words)
people.attach(Gtk.Label(label="Size:"), 0, 3, 1, 1)
people.attach(sizes, 1, 3, 1, 1)

forward = Gtk.Button(label="Forward")
forward.connect("clicked", lambda _: window.set_title("Picture 2"))

far = Gtk.ListBox()
for number in range(1, 13):
    button = Gtk.Button(label=f"Extra {number}")
    button.connect("clicked", said(f"Pressed Extra {number}"))
    far.add(button)
scrolled = Gtk.ScrolledWindow(min_content_height=100)
scrolled.add(far)

tiles = Gtk.FlowBox()
tile = Gtk.Button(label="Tile")
tile.connect("clicked", said("Pressed Tile"))
tiles.add(tile)

rows = Gtk.ListStore(str)
for words in ("Milk", "Bread"):
    rows.append([words])
table = Gtk.TreeView(model=rows, headers_visible=False)
table.append_column(Gtk.TreeViewColumn("", Gtk.CellRendererText(), text=0))
table.get_selection().set_mode(Gtk.SelectionMode.MULTIPLE)
table.get_accessible().set_name("Groceries")

spices = Gtk.ListStore(str)
for words in ("Salt", "Pepper"):
    spices.append([words])
unselectable = Gtk.TreeView(model=spices, headers_visible=False)
unselectable.append_column(Gtk.TreeViewColumn("", Gtk.CellRendererText(), text=0))
unselectable.get_selection().set_mode(Gtk.SelectionMode.NONE)

# As a web page's label may be.
around = Gtk.Box()
around.get_accessible().set_role(Atk.Role.LABEL)
around.get_accessible().set_name("Street")
street = Gtk.Entry()
street.get_accessible().set_name("Street")
around.add(street)

notes = Gtk.TextView()
notes.get_accessible().set_name("Notes")
notes.get_buffer().set_text("\n".join(f"Line {number}" for number in range(1, 101)))
paper = Gtk.ScrolledWindow(min_content_height=60)
paper.add(notes)

for each in (bar, status, people, forward, scrolled, tiles, table, unselectable, around, paper):
    column.add(each)
window.show_all()
Gtk.main()
