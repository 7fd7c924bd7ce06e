// The shared components. They take a tone, size or kind; a className only places them.
export { Button, type ButtonProps, CopyButton, ExternalLink, IconButton, Kbd } from "./Button";
export { Card, type Column, Disclosure, Pager, Row, RowButton, Table, Well, YourTurn } from "./Card";
export { Checkbox, type Option, RadioGroup, Segmented, Switch, Tabs, Toggles } from "./Choice";
export { Confirm, Dialog, Modal } from "./Dialog";
export { Field, SearchField, TextArea, TextInput } from "./Field";
export { FilterField } from "./FilterField";
export { Menu, MenuAt, MenuItem, MenuNote, MenuQuestion, MenuSeparator } from "./Menu";
export { Notices, notify } from "./Notices";
export { Page, Panel, PanelLine, Section, Strip, StripSlot } from "./Page";
export { Floating, type OpenerProps, Popover, useOpener } from "./Popover";
export { Screen } from "./Screen";
export { OptionRow, Select, SelectButton } from "./Select";
export { Banner, Diagnostics, Empty, ErrorBoundary, Loaded, Loading } from "./States";
export { Avatar, Badge, Figure, Progress, Skeleton, Spinner, StatusDot, Tile } from "./Status";
export { cx, type Tone, toneFill, toneWash } from "./tone";
export { useListKeys } from "./useListKeys";
