// The functions that the desktop window binds into the page. In a plain browser all are missing, so each use is
// written `native.drag?.()`, or asks first: `if (webview.selectWorkingDirectory)`.

export interface PickedFile {
  filename: string;
  dataURL: string;
  path?: string;
}

interface Bindings {
  KOVOWENLO_PLATFORM?: string;
  activateKovoWenlo?(): Promise<void>;
  doubleClick?(): Promise<void>;
  drag?(): Promise<void>;
  resize?(width: number, height: number): Promise<void>;
  setContextMenuItems?(items: { label: string }[]): Promise<void>;
  setNativeTheme?(theme: string): Promise<void>;
  setOnboardingWindow?(onboarding: boolean): Promise<void>;
}

export const native = globalThis as Bindings;
const page = globalThis as Record<string, unknown>;

export const isMac = native.KOVOWENLO_PLATFORM
  ? native.KOVOWENLO_PLATFORM === "darwin"
  : /mac/i.test(navigator.platform);

/** What the person calls the machine. */
export const thisComputer = isMac ? "this Mac" : "this computer";

/** A binding that returns at once and answers later through a global function, with null for "cancelled". */
function asking<Answer, Arguments extends unknown[] = []>(name: string, callback = `__${name}Callback`) {
  const binding = page[name];
  if (typeof binding !== "function") return undefined;
  return (...values: Arguments) =>
    new Promise<Answer | null>((resolve, reject) => {
      page[callback] = (answer: Answer | null) => {
        delete page[callback];
        resolve(answer ?? null);
      };
      Promise.resolve(binding(...values)).catch(reject);
    });
}

const selectFiles = asking<PickedFile[]>("selectFiles");
const selectUploadFiles = asking<string[], [boolean]>("selectUploadFiles");
const showMenu = asking<string, [{ label: string }[]]>("setContextMenuItems", "handleContextMenuResult");

export const webview = {
  selectFile: selectFiles && (async () => (await selectFiles())?.[0] ?? null),
  selectMultipleFiles: selectFiles,
  selectMediaFiles: asking<PickedFile[]>("selectMediaFiles"),
  selectUploadFiles: selectUploadFiles && (async (several: boolean) => (await selectUploadFiles(several)) ?? []),
  /** Those that were just dropped, in a window that hides them from the page. */
  droppedFiles: asking<PickedFile[]>("droppedFiles"),
  selectModelsDirectory: asking<string>("selectModelsDirectory"),
  selectWorkingDirectory: asking<string>("selectWorkingDirectory"),
  /** Adds the items to the window's own context menu, and gives the chosen one. */
  menu:
    showMenu &&
    (async <Item extends { label: string }>(items: Item[]) => {
      const label = await showMenu(items);
      return items.find((item) => item.label === label);
    }),
};

const onBareStrip = (act: () => void) => (event: { target: EventTarget; currentTarget: Element; button: number }) => {
  const target = event.target as Element;
  // React also hands up the events of menus and dialogs that a control of the strip has opened.
  const bare = event.currentTarget.contains(target) && !target.closest("a, button, input, label, select, textarea");
  if (bare && event.button === 0) act();
};

/** Spread on a strip that stands in for the window's title bar. */
export const titleBar = {
  onMouseDown: onBareStrip(() => native.drag?.()),
  onDoubleClick: onBareStrip(() => native.doubleClick?.()),
};

/** The window hands new windows to the person's own browser. */
export function openOutside(address: string) {
  window.open(address, "_blank", "noopener,noreferrer");
}
