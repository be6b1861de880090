// A dialog is a small window of the host's own beside the window that it belongs to, where no page script reaches it.
import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AppWindow, Rect } from '../app-window.ts';
import { createIpcRegistry, type IpcCalls } from '../ipc.ts';
import type { WindowsHost } from '../windows.ts';
import { dialogParts } from './dialog-parts.ts';
import type { DialogTexts } from './dialog-texts.ts';

export interface DialogLook {
  /** Style sheet text with the application's tokens, each with its values under `[data-theme]`. */
  tokens: string;
  /** Address of the window's icon. */
  icon?: string;
  /** For a window by its language. */
  texts(owner: AppWindow | null): DialogTexts;
}

export interface DialogRequest<Result> {
  size: { width: number; height: number };
  minimum?: { width: number; height: number };
  /** The page's side, as text of a function that takes the bridge and the shared parts. */
  page: string;
  values: Record<string, unknown>;
  /** What the dialog means when it is closed without an answer. */
  dismissed: Result;
  channels?(channels: IpcCalls, finish: (result: Result) => void): void;
}

/** Finds the look of what the user has before him: the colours may be chosen in the application. */
const READ_LOOK = `(() => {
  const element = document.elementFromPoint(innerWidth / 2, innerHeight / 2) ?? document.documentElement;
  return { ...element.closest('[data-theme]')?.dataset };
})()`;

const LOOK_MS = 300;

/** The windows that wait for a dialog, with the number of their dialogs. */
export type WaitingWindows = Map<AppWindow, number>;

export async function askInWindow<Result>(
  windows: WindowsHost,
  waiting: WaitingWindows,
  style: DialogLook,
  owner: AppWindow | null,
  request: DialogRequest<Result>,
): Promise<Result> {
  const { promise, resolve } = Promise.withResolvers<Result>();
  const around = owner && !owner.destroyed && owner.visible ? owner : null;
  const look = await lookOf(windows, around);
  const channels = createIpcRegistry();
  const values = {
    ...request.values,
    look,
    texts: style.texts(owner),
    icon: style.icon ?? '',
    style: `${style.tokens}\n${readFileSync(`${import.meta.dirname}/dialog.css`, 'utf8')}`,
  };
  for (const [name, value] of Object.entries(values)) channels.value(name, () => value);
  channels.handle('finish', (_, result) => resolve(result as Result));
  request.channels?.(channels, resolve);

  const place = (area: Rect, { width, height } = request.size): Rect => {
    const over = around?.bounds() ?? area;
    const x = Math.round(over.x + (over.width - width) / 2);
    const y = Math.round(over.y + (over.height - height) / 3);
    return { x: Math.max(area.x, x), y: Math.max(area.y, y), width, height };
  };
  const areas = () => windows.workAreas()[0] as Rect;

  channels.handle('show', async ({ window, page }, height) => {
    const size = { ...request.size, ...(typeof height === 'number' && { height }) };
    await window.setBounds(place(areas(), size));
    // From here on the page knows when it is seen.
    await page.setBackgroundThrottling(true);
    await window.show();
    void giveKeyboard(window);
  });

  let dialog: AppWindow | undefined;
  // Before it is there: the second press of a double click would ask for another one.
  const release = around && hold(waiting, around, () => dialog);
  try {
    dialog = await windows.createOwn({
      place: (area) => place(area),
      minimum: request.minimum,
      show: false,
      bridgeScript: `(${request.page})(desktopBridge, (${dialogParts})(desktopBridge));`,
      channels,
    });
    dialog.on('closed', () => resolve(request.dismissed));
    return await promise;
  } finally {
    dialog?.destroy();
    release?.();
  }
}

/**
 * On a busy machine the window can be in front and its page without the keyboard: no key would ever answer it. Once the page has
 * had it, whoever goes to another program stays there.
 */
async function giveKeyboard(window: AppWindow): Promise<void> {
  for (let looks = 0; looks < 10; looks += 1) {
    await sleep(LOOK_MS);
    if (window.destroyed || window.focused) return;
    await window.focus();
  }
}

async function lookOf(windows: WindowsHost, owner: AppWindow | null): Promise<Record<string, string>> {
  const asked = owner?.page.evaluate(READ_LOOK).catch(() => null);
  // A page that hangs must not keep back the question about it.
  const own = await Promise.race([asked, sleep(LOOK_MS, null)]);
  return { theme: windows.theme().dark ? 'dark' : 'light', ...(own as Record<string, string> | null) };
}

/** The owner takes no input while its dialog is open, and sends the user back to it. */
function hold(waiting: WaitingWindows, owner: AppWindow, dialog: () => AppWindow | undefined): () => void {
  const count = (change: number) => {
    const dialogs = (waiting.get(owner) ?? 0) + change;
    if (dialogs) waiting.set(owner, dialogs);
    else waiting.delete(owner);
    owner.page.shade(dialogs > 0);
  };
  count(1);
  const offs = [
    owner.on('state', () => {
      if (owner.focused && dialog()?.visible) dialog()?.focus();
    }),
    owner.on('closed', () => dialog()?.destroy()),
  ];
  return () => {
    for (const off of offs) off();
    if (owner.destroyed) return;
    count(-1);
    owner.focus();
  };
}
