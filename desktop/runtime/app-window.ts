// One application window: its place and state on the screen, and how it closes.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { OpenedTarget } from './browser.ts';
import type { BrowserSession } from './browser-pipe.ts';
import { allowed, createEvents, type Events, type Preventable } from './events.ts';
import type { Page } from './page.ts';
import type { PageState } from './page-script.ts';

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Without a position the window is centred. */
export type Placement = Pick<Rect, 'width' | 'height'> & Partial<Rect>;

export interface WindowEvents {
  /** The user or `close` asks; `prevent` keeps the window. Its bounds are up to date then. */
  close: Preventable;
  /** The window is gone; `died` when its browser ended under it. */
  closed: { died: boolean };
  /** Size, focus, minimised or maximised may have changed. */
  state: undefined;
}

export interface AppWindow extends Events<WindowEvents> {
  readonly id: number;
  readonly page: Page;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  /** Of its page, as a language tag; empty until it is known. */
  readonly language: string;
  /** The outer bounds as last heard. */
  bounds(): Rect;
  setBounds(bounds: Partial<Rect>): Promise<void>;
  show(options?: { focus?: boolean }): Promise<void>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  restore(): Promise<void>;
  setFullScreen(on: boolean): Promise<void>;
  close(): void;
  /** Closes without asking the page or a listener. */
  destroy(): void;
}

export interface WindowFrame extends Omit<AppWindow, 'page'> {
  hidden(): boolean;
  place(bounds: Rect, hidden: boolean): Promise<void>;
  closeRequested(): void;
  stateChanged(state: PageState): void;
  gone(died: boolean): void;
}

type State = NonNullable<Protocol.Browser.Bounds['windowState']>;

/** Waits are counted in looks: while the computer stands still for a moment, a window has had no time to move. */
const LOOK_MS = 20;
const SETTLE_LOOKS = 50;
const STEADY_LOOKS = 5;
const STUBBORN_LOOKS = 15;
/** How long a page may take to ask for its size before it counts as one that hangs. */
const ASKING_MS = 2000;

export function createWindowFrame(
  id: number,
  browser: BrowserSession,
  target: OpenedTarget,
  windowId: Protocol.Browser.WindowID,
  minimum: { width: number; height: number },
): WindowFrame {
  const events = createEvents<WindowEvents>();
  let current: Rect = { x: 0, y: 0, width: 0, height: 0 };
  let wanted: Rect | null = null;
  let state: State = 'normal';
  let language = '';
  let hidden = false;
  let isSizeLent = false;
  let focused = false;
  let destroyed = false;

  async function refresh(): Promise<void> {
    const { bounds } = await browser.send('Browser.getWindowBounds', { windowId });
    state = bounds.windowState ?? 'normal';
    current = {
      x: bounds.left ?? 0,
      y: bounds.top ?? 0,
      width: bounds.width ?? 0,
      height: bounds.height ?? 0,
    };
  }

  /** Window managers answer in their own time, and drop a size that comes before the state has changed. */
  async function settle(change: Protocol.Browser.Bounds, reached: () => boolean): Promise<void> {
    await browser.send('Browser.setWindowBounds', { windowId, bounds: change });
    for (let look = 0; look < SETTLE_LOOKS; look += 1) {
      await refresh();
      if (reached()) return;
      await sleep(LOOK_MS);
    }
  }

  async function setState(next: State): Promise<void> {
    if (state === next) return;
    if (state !== 'normal' && next !== 'normal') {
      await settle({ windowState: 'normal' }, () => state === 'normal');
    }
    await settle({ windowState: next }, () => state === next);
  }

  /**
   * Some window managers let a restored window fly in, and set its place again at the end of each step. Others keep it
   * a little off the wanted place, for good.
   */
  async function move(bounds: Rect): Promise<void> {
    const { x: left, y: top, width, height } = bounds;
    let place = '';
    let since = 0;
    let hasAnswered = false;
    for (let look = 0; look < SETTLE_LOOKS; look += 1) {
      await refresh();
      const there =
        current.x === left && current.y === top && current.width === width && current.height === height;
      const now = JSON.stringify([state, current]);
      if (now !== place) {
        hasAnswered = place !== '';
        since = look;
      }
      place = now;
      // Until it has moved at all, the window manager may just be slow.
      const enough = there ? STEADY_LOOKS : hasAnswered ? STUBBORN_LOOKS : SETTLE_LOOKS;
      if (state !== 'minimized' && look - since >= enough) return;
      if (!there || state === 'minimized') {
        // A window that is still on its way out of sight comes back first.
        if (state === 'minimized')
          await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
        await browser
          .send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
          .catch(() => {});
      }
      await sleep(LOOK_MS);
    }
  }

  /**
   * A hidden window already has the size in which it will be seen, so nothing moves in its page when it comes into sight.
   * While it is minimised it takes that size from its page alone. A system that keeps it small lends the page a size.
   */
  async function placeUnseen(bounds: Rect): Promise<void> {
    wanted = bounds;
    const { x, y, width, height } = bounds;
    const asked = target.session.send('Runtime.evaluate', {
      expression: `resizeTo(${width}, ${height}); moveTo(${x}, ${y})`,
    });
    // Neither a page that hangs nor one that is just loading may hold up its window.
    await Promise.race([asked.catch(() => {}), sleep(ASKING_MS, undefined, { ref: false })]);
    for (let look = 0; look < STUBBORN_LOOKS; look += 1) {
      await refresh();
      if (current.width === width && current.height === height) return;
      await sleep(LOOK_MS);
    }
    // One pixel more than the window will have: a page that is lent exactly that size falls back to the one from before.
    const metrics = { width, height: height + 1, deviceScaleFactor: 0, mobile: false };
    await target.session.send('Emulation.setDeviceMetricsOverride', metrics);
    isSizeLent = true;
  }

  async function keepMinimum(): Promise<void> {
    await refresh();
    const width = Math.max(current.width, minimum.width);
    const height = Math.max(current.height, minimum.height);
    const tooSmall = width > current.width || height > current.height;
    if (tooSmall && state === 'normal' && !hidden) await move({ ...current, width, height });
  }

  // One after the other: a window that is still being shown can't be moved yet.
  let last = Promise.resolve();
  const act =
    <Args extends unknown[]>(work: (...args: Args) => Promise<void>) =>
    (...args: Args): Promise<void> => {
      const step = last.then(async () => {
        if (destroyed) return;
        // The window may close at any moment, and then nothing is left to do.
        await work(...args).catch(() => {});
        if (!destroyed) events.emit('state', undefined);
      });
      // A listener that fails must not block the window.
      last = step.catch(() => {});
      return step;
    };

  const settled = act(keepMinimum);

  /** The page comes first: what is typed into a window in sight is lost until its page has the focus. */
  async function takeFocus(): Promise<void> {
    await target.session.send('Page.bringToFront');
    if (state === 'minimized') await setState('normal');
  }

  function destroy(): void {
    if (!destroyed) browser.send('Target.closeTarget', { targetId: target.id });
  }

  async function close(): Promise<void> {
    await refresh().catch(() => {});
    if (!destroyed && allowed((event) => events.emit('close', event))) destroy();
  }

  return {
    id,
    on: events.on,
    get destroyed() {
      return destroyed;
    },
    get visible() {
      return !destroyed && !hidden && state !== 'minimized';
    },
    get focused() {
      return focused && !hidden && !destroyed;
    },
    get minimized() {
      return state === 'minimized' && !hidden;
    },
    get maximized() {
      return state === 'maximized';
    },
    get fullScreen() {
      return state === 'fullscreen';
    },
    get language() {
      return language;
    },
    hidden: () => hidden,
    bounds: () => ({ ...(wanted ?? current) }),
    setBounds: act(async (change) => {
      const next = { ...(wanted ?? current), ...change };
      if (hidden) return placeUnseen(next);
      await setState('normal');
      await move(next);
    }),
    show: act(async ({ focus = true } = {}) => {
      if (focus) await takeFocus();
      if (!hidden) return;
      await settle({ windowState: 'normal' }, () => state === 'normal');
      const { height } = wanted ?? current;
      // Without its loan the page is as small as before it, unless the window takes another size meanwhile. The window of
      // a page that was slow to ask has the right one already.
      if (isSizeLent && current.height === height) {
        await settle({ height: height - 1 }, () => current.height !== height);
      }
      if (wanted) await move(wanted);
      if (isSizeLent) await target.session.send('Emulation.clearDeviceMetricsOverride');
      wanted = null;
      isSizeLent = false;
      hidden = false;
    }),
    focus: act(takeFocus),
    minimize: act(() => setState('minimized')),
    maximize: act(() => setState('maximized')),
    restore: act(() => setState('normal')),
    setFullScreen: act((on: boolean) => setState(on ? 'fullscreen' : 'normal')),
    close: () => void close(),
    destroy,
    async place(bounds, isHidden) {
      hidden = isHidden;
      await refresh();
      if (isHidden) return placeUnseen(bounds);
      const { x: left, y: top, width, height } = bounds;
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } });
    },
    closeRequested: () => void close(),
    stateChanged(page) {
      focused = page.focused;
      language = page.language;
      settled();
    },
    gone(died) {
      if (destroyed) return;
      destroyed = true;
      events.emit('closed', { died });
    },
  };
}
