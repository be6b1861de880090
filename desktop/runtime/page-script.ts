// The script that runs in every document of a window before the page's own: it takes the way to the host off the
// global object, gives it to the bridge script in the top frame, and turns a browser tab into an application window.
import { type WireFormat, wireFormat } from './wire-format.ts';

/** What the bridge script gets as `desktopBridge`. */
export interface PageBridge {
  /** Rejects with the handler's error: its message, and its code and values where it has them. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): () => void;
  /** The registry's values, as they were when the page was loaded. */
  values: Readonly<Record<string, unknown>>;
  /** The path of a file that the user picked or dropped; empty for one made in the page. */
  filePath(file: File): Promise<string>;
  /** The file that the host has lent to this page under the id; it can be taken once. */
  takeLentFile(id: number): File | undefined;
}

export interface PageState {
  focused: boolean;
  dark: boolean;
  forcedColors: boolean;
  highContrast: boolean;
  /** What the page says it is written in. */
  language: string;
}

export type PageMessage =
  | ['invoke', id: number, channel: string]
  | ['send', id: 0, channel: string]
  | ['file', id: number]
  /** Whether the page could read the long bytes that it was lent. */
  | ['taken', id: number]
  | ['open', id: 0]
  | ['state', id: 0];

/** A handler's error, on its way to the page. */
export interface ToldError {
  message: string;
  code?: string;
  values?: object;
}

/** What the host reaches in the page, under the name of `receiver`. */
export interface PageReceiver {
  /** A piece of the next delivery's text. */
  part(text: string): void;
  /**
   * With the ids of the long bytes that belong to it; without a text, that is the last of them. Each delivery waits for those
   * before it.
   */
  deliver(
    kind: 'answer' | 'error' | 'event',
    key: number | string,
    text: string,
    lent: readonly number[],
  ): void;
  /** Long bytes that the page couldn't read as a file; their text ends with this piece. */
  give(id: number, text: string): void;
  file(id: number): File | undefined;
  /** An element into which the browser puts a file of this machine, for the page to take. */
  shelf(id: number): HTMLInputElement;
  /** Whether the user's own hand touched the page just now; a page can't pretend it. */
  touched(): boolean;
  /** While a dialog of the host is open, the page rests behind a shade. */
  shade(on: boolean): void;
}

export interface PageScriptOptions {
  binding: string;
  receiver: string;
  /** A document that gets no bridge: the blank page before the first load. */
  blank: string | null;
  values: unknown;
}

export function pageScript(options: PageScriptOptions, bridgeScript: string): string {
  const settings = JSON.stringify({ ...options, values: wireFormat().encode(options.values) });
  return `(${runInPage})(${settings}, (${wireFormat})(), (desktopBridge) => {\n${bridgeScript}\n});`;
}

/** Handed over as text: it uses nothing from outside itself. */
function runInPage(
  options: Omit<PageScriptOptions, 'values'> & { values: string },
  wire: WireFormat,
  startBridge: (bridge: PageBridge) => void,
): void {
  const scope = globalThis as unknown as Record<string, unknown>;
  const call = scope[options.binding] as ((text: string) => void) | undefined;
  delete scope[options.binding];
  if (window.top !== window || !call) return;
  if (location.href === options.blank || location.protocol === 'chrome-error:') return;

  const answers = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const files = new Map<number, File>();
  const lent = new Map<number, HTMLInputElement>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const now = performance.now.bind(performance);
  let lastId = 0;
  let lastTouch = Number.NEGATIVE_INFINITY;

  const post = (message: PageMessage, payload?: unknown) => {
    const pieces = wire.pieces(`${JSON.stringify(message)}\n${wire.encode(payload)}`);
    for (const [index, piece] of pieces.entries()) call(`${index < pieces.length - 1 ? '+' : '.'}${piece}`);
  };
  const ask = (message: (id: number) => PageMessage, payload?: unknown) =>
    new Promise<unknown>((resolve, reject) => {
      const id = ++lastId;
      const text = message(id);
      answers.set(id, { resolve, reject });
      post(text, payload);
    });

  const shade = document.createElement('dialog');
  shade.addEventListener('cancel', (event) => event.preventDefault());
  const input =
    'keydown keypress keyup pointerdown pointerup mousedown mouseup click dblclick auxclick wheel';
  for (const type of input.split(' ')) {
    const stop = (event: Event) => {
      if (!shade.open) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    addEventListener(type, stop, { capture: true, passive: false });
  }

  let parts: string[] = [];
  /** Put together by who reads it: a text may be too long for the browser. */
  const whole = (lastPart: string) => {
    const pieces = [...parts, lastPart];
    parts = [];
    return () => pieces.join('');
  };

  const given = new Map<number, (read: () => Uint8Array) => void>();
  /** The host puts the file on the shelf, or gives the bytes otherwise. */
  const lentBytes = (id: number) =>
    new Promise<() => Uint8Array>((resolve) => {
      const shelf = lent.get(id);
      lent.delete(id);
      given.set(id, resolve);
      shelf?.addEventListener('change', async () => {
        const bytes = await shelf.files?.[0]?.arrayBuffer().catch(() => undefined);
        post(['taken', id], bytes !== undefined);
        if (!bytes) return;
        given.delete(id);
        resolve(() => new Uint8Array(bytes));
      });
    });

  const arrive = (kind: string, key: number | string, value: unknown) => {
    if (kind === 'event') {
      for (const listener of [...(listeners.get(String(key)) ?? [])]) {
        try {
          listener(value);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const waiting = answers.get(Number(key));
    answers.delete(Number(key));
    if (kind === 'answer') waiting?.resolve(value);
    else {
      const { message, ...more } = value as ToldError;
      waiting?.reject(Object.assign(new Error(message), more));
    }
  };

  /** Who waits for an answer that can't be read would wait for ever. */
  const read = (kind: string, key: number | string, decode: () => unknown) => {
    let value: unknown;
    try {
      value = decode();
    } catch (error) {
      reportError(error);
      const code = 'host_answer_unreadable';
      if (kind !== 'event') arrive('error', key, { message: code, code, values: {} } satisfies ToldError);
      return;
    }
    arrive(kind, key, value);
  };

  let late: Promise<void> | undefined;
  const receiver: PageReceiver = {
    part: (text) => void parts.push(text),
    deliver(kind, key, lastPart, ids) {
      const text = whole(lastPart);
      if (!late && ids.length === 0) return read(kind, key, () => wire.decode(text()));
      const own: Promise<void> = Promise.all([Promise.all(ids.map(lentBytes)), late])
        .then(([readers]) => {
          if (late === own) late = undefined;
          read(kind, key, () => {
            const long = readers.map((bytes) => bytes());
            return wire.decode(text() || new TextDecoder().decode(long.at(-1)), long);
          });
        })
        .catch(reportError);
      late = own;
    },
    give(id, lastPart) {
      const text = whole(lastPart);
      given.get(id)?.(() => Uint8Array.fromBase64(text()));
      given.delete(id);
    },
    file(id) {
      const file = files.get(id);
      files.delete(id);
      return file;
    },
    shelf(id) {
      const element = document.createElement('input');
      element.type = 'file';
      lent.set(id, element);
      return element;
    },
    touched: () => now() - lastTouch < 5000,
    shade(on) {
      if (!on) {
        shade.close();
        shade.remove();
      } else if (!shade.open) {
        const look = { all: 'unset', position: 'fixed', inset: '0', background: 'rgb(0 0 0 / 0.3)' };
        Object.assign(shade.style, look);
        document.documentElement.append(shade);
        // A modal element makes all others inert, frames too, and gives the focus back in the end.
        shade.showModal();
      }
    },
  };
  Object.defineProperty(scope, options.receiver, { value: Object.freeze(receiver) });

  for (const type of ['pointerdown', 'pointerup', 'keydown']) {
    addEventListener(
      type,
      (event) => {
        if (event.isTrusted) lastTouch = now();
      },
      { capture: true, passive: true },
    );
  }

  // The browser asks before it unloads the page; the host hears the question and decides.
  addEventListener('beforeunload', (event) => event.preventDefault());

  const open = (address: unknown) => {
    try {
      post(['open', 0], new URL(String(address), document.baseURI).href);
    } catch {
      // No address, nothing to open.
    }
  };
  window.open = (address) => {
    open(address);
    return null;
  };
  const followLink = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button > 1) return;
    const link = event.composedPath().find((part) => part instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute('download')) return;
    const leavesWindow = link.target && link.target !== '_self';
    const asksForTab = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
    if (!/^(https?|mailto):/.test(link.href) && !leavesWindow && !asksForTab) return;
    event.preventDefault();
    open(link.href);
  };
  addEventListener('click', followLink);
  addEventListener('auxclick', followLink);

  // What only a browser offers. The page's own handlers come first and are not touched, so this one is added anew for
  // each key: it runs after those that the page has on its window.
  const preventBrowserKey = (event: KeyboardEvent) => {
    const command = event.ctrlKey || event.metaKey;
    const browserKey =
      /^F([1357]|12)$/.test(event.key) ||
      (command && /^[dfghjnoprstu]$/i.test(event.key)) ||
      (command && event.shiftKey && /^[bcijm]$/i.test(event.key)) ||
      (event.altKey && /^(ArrowLeft|ArrowRight|Home)$/.test(event.key));
    if (browserKey) event.preventDefault();
  };
  const comeLast = () => {
    removeEventListener('keydown', preventBrowserKey);
    addEventListener('keydown', preventBrowserKey);
  };
  addEventListener('keydown', comeLast, true);
  addEventListener('contextmenu', (event) => {
    const field = event.composedPath()[0];
    const editable =
      field instanceof HTMLElement && (field.isContentEditable || field.matches('input, textarea'));
    if (!editable) event.preventDefault();
  });
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      const overFilePicker = event.target instanceof HTMLInputElement && event.target.type === 'file';
      if (event.defaultPrevented || overFilePicker || !event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    });
  }

  const queries = ['(prefers-color-scheme: dark)', '(forced-colors: active)', '(prefers-contrast: more)'].map(
    (query) => matchMedia(query),
  );
  const tellState = () => {
    const [dark, forcedColors, highContrast] = queries.map((query) => query.matches);
    // This script may come before the first element.
    const language = document.documentElement?.lang ?? '';
    post(['state', 0], { focused: document.hasFocus(), dark, forcedColors, highContrast, language });
  };
  for (const query of queries) query.addEventListener('change', tellState);
  for (const type of ['focus', 'blur', 'resize']) addEventListener(type, tellState);
  document.addEventListener('visibilitychange', tellState);
  new MutationObserver(tellState).observe(document, { subtree: true, attributeFilter: ['lang'] });
  tellState();

  // A page without an address of its own shows something of the host's; its calls would not be heard.
  if (location.protocol === 'data:') return;
  startBridge(
    Object.freeze({
      invoke: (channel: string, ...args: unknown[]) => ask((id) => ['invoke', id, channel], args),
      send: (channel: string, ...args: unknown[]) => post(['send', 0, channel], args),
      on(channel: string, listener: (payload: unknown) => void) {
        const those = listeners.get(channel) ?? new Set();
        listeners.set(channel, those);
        those.add(listener);
        return () => those.delete(listener);
      },
      values: wire.decode(options.values) as Record<string, unknown>,
      filePath: (file: File) =>
        ask((id) => {
          files.set(id, file);
          return ['file', id];
        }) as Promise<string>,
      takeLentFile(id: number) {
        const file = lent.get(id)?.files?.[0];
        lent.delete(id);
        return file;
      },
    }),
  );
}
