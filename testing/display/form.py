#!/usr/bin/python3
"""A GTK program with one control of each common kind, for those who try screen control.

    form.py [ROWS]    with ROWS: that many lines of ten controls, and nothing else
"""
import sys

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import GLib, Gtk

GLib.set_prgname("form")
window = Gtk.Window(title="Order form")
window.connect("destroy", Gtk.main_quit)
column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL, spacing=4)
window.add(column)
status = Gtk.Label(label="Nothing yet")


def labelled(words, control):
    line = Gtk.Box(spacing=8)
    line.add(Gtk.Label(label=words + ":", mnemonic_widget=control))
    line.pack_start(control, True, True, 0)
    column.add(line)
    return control


def scrolled(content):
    area = Gtk.ScrolledWindow(min_content_height=100)
    area.add(content)
    return area


def button(words):
    made = Gtk.Button(label=words)
    made.connect("clicked", lambda _: status.set_text("Pressed " + words))
    return made


# Takes the place of the dialog that it was opened from.
def insure(_, dialog):
    dialog.hide()
    options = Gtk.Dialog(title="Options", transient_for=window, modal=True)
    options.get_content_area().add(Gtk.CheckButton(label="Insured"))
    options.add_button("Done", 1)
    options.show_all()
    options.run()
    options.destroy()


def ask(_):
    dialog = Gtk.Dialog(title="Send it?", transient_for=window, modal=True)
    dialog.add_buttons("Keep", 0, "Send", 1)
    options = Gtk.Button(label="Options")
    options.connect("clicked", insure, dialog)
    dialog.get_content_area().add(options)
    options.show()
    dialog.get_widget_for_response(0).grab_focus()
    status.set_text("Sent" if dialog.run() == 1 else "Kept")
    dialog.destroy()


def menus():
    keys = Gtk.AccelGroup()
    window.add_accel_group(keys)
    send = Gtk.MenuItem(label="Send…")
    send.connect("activate", ask)
    send.add_accelerator("activate", keys, *Gtk.accelerator_parse("<Control><Shift>s"), Gtk.AccelFlags.VISIBLE)
    order = Gtk.MenuItem(label="Order", submenu=Gtk.Menu())
    for item in (send, Gtk.SeparatorMenuItem(), Gtk.CheckMenuItem(label="Gift wrap", active=True),
                 Gtk.MenuItem(label="Track", sensitive=False)):
        order.get_submenu().append(item)
    bar = Gtk.MenuBar()
    bar.append(order)
    return bar


def table():
    rows = Gtk.ListStore(str, str)

    def load(count):
        for number in range(len(rows) + 1, count + 1):
            rows.append([f"Invoice {number}", "Open"])

    # Short until it is asked: rows are slow to read, and a reading has two seconds however busy the machine is.
    load(5)
    more = Gtk.Button(label="All invoices")
    more.connect("clicked", lambda _: load(80))
    column.add(more)
    view = Gtk.TreeView(model=rows)
    view.get_accessible().set_name("Invoices")
    for index, title in enumerate(("Paper", "State")):
        view.append_column(Gtk.TreeViewColumn(title, Gtk.CellRendererText(), text=index))
    view.get_selection().connect("changed", lambda s: status.set_text("Chose " + rows[s.get_selected()[1]][0]))
    return scrolled(view)


# Many programs read a field only when it is left.
def booking():
    due, book = Gtk.Entry(text="today"), Gtk.Button(label="Book")
    read = [due.get_text()]
    due.get_accessible().set_name("Due")
    due.connect("focus-out-event", lambda *_: read.append(due.get_text()))
    book.connect("clicked", lambda _: status.set_text("Booked for " + read[-1]))
    line = Gtk.Box(spacing=8)
    line.add(due)
    line.add(book)
    return line


def form():
    column.add(menus())
    column.add(status)
    labelled("Name", Gtk.Entry())
    labelled("Password", Gtk.Entry(visibility=False, text="hunter2"))
    labelled("Count", Gtk.SpinButton.new_with_range(0, 99, 1))
    sizes = labelled("Size", Gtk.ComboBoxText())
    for size in ("Small", "Medium", "Large"):
        sizes.append_text(size)
    sizes.set_active(0)
    labelled("Notes", Gtk.TextView(wrap_mode=Gtk.WrapMode.CHAR))
    column.add(Gtk.CheckButton(label="Express"))
    column.add(button("Save"))
    column.add(booking())
    column.add(table())
    pages = Gtk.Notebook()
    for title in ("Home", "Office"):
        pages.append_page(button("To " + title), Gtk.Label(label=title))
    column.add(pages)
    far = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
    for number in range(1, 13):
        far.add(button(f"Extra {number}"))
    column.add(scrolled(far))


def crowd(rows):
    for row in range(rows):
        line = Gtk.Box()
        for place in range(9):
            line.add((Gtk.Label, Gtk.Button, Gtk.CheckButton)[place % 3](label=f"{row}.{place}"))
        column.add(line)


crowd(int(sys.argv[1])) if len(sys.argv) > 1 else form()
window.set_default_size(500, -1)
window.show_all()
Gtk.main()
