// The page of a window: loading, messages in both directions, and what happens to it.
import type { Protocol } from 'devtools-protocol';
import type { BrowserSession } from './browser-pipe.ts';
import { createEvents, type Events } from './events.ts';
import { ABORTED, loadErrorNumber } from './load-errors.ts';
import { type ConsoleEntry, watchConsole } from './page-console.ts';
import { createPageHeartbeat } from './page-heartbeat.ts';
import {
  createPageMessages,
  type EncodedPayload,
  encodedPayload,
  type MessagesHost,
  type Payload,
} from './page-messages.ts';

export interface Capture {
  png: Uint8Array;
  width: number;
  height: number;
}

export interface PageEvents {
  'dom-ready': undefined;
  loaded: undefined;
  'load-failed': { code: number; text: string; address: string };
  console: ConsoleEntry;
  /** The process of the page has ended; `reload` starts a new one. */
  gone: { reason: string; exitCode: number };
  /** The document is over, for another one or with its process or its window: what it holds, it can't give back. */
  left: undefined;
  /** No answer for half a minute. */
  unresponsive: undefined;
  /** A link or a window that the page wanted opened. It never is: the host decides what becomes of the address. */
  open: { address: string };
}

export interface Page extends Events<PageEvents> {
  readonly id: number;
  readonly destroyed: boolean;
  readonly crashed: boolean;
  /** The address of the last load that the host started. */
  readonly address: string;
  /** Resolves when the page has loaded. */
  load(address: string): Promise<void>;
  reload(): Promise<void>;
  /** Ends a script that has kept the page from answering for half a minute; the page itself lives on. */
  endStuckScript(): Promise<void>;
  /** To the listeners of the page's bridge; lost when it has none yet. */
  send(channel: string, payload: Payload): void;
  /**
   * Gives the page a file of this machine to read, however large, without a copy of it passing through the host. Answers the
   * id under which the bridge script takes it.
   */
  lendFile(path: string): Promise<number>;
  /** Runs an expression in the page and answers its value as JSON can hold it. */
  evaluate(expression: string): Promise<unknown>;
  /** Whether the user's own hand touched the page in the last seconds. */
  touched(): Promise<boolean>;
  capture(): Promise<Capture>;
  /** While on, the page is shaded and takes no input. */
  shade(on: boolean): Promise<void>;
  readonly backgroundThrottling: boolean;
  /** Off: a hidden page keeps its full timer and frame rates. */
  setBackgroundThrottling(on: boolean): Promise<void>;
}

/** What the window around the page hears and asks. */
export interface PageHost extends Omit<MessagesHost, 'address' | 'open' | 'blank'> {
  blankPage: string;
  /** The window shows the blank page itself, filled by the bridge script. */
  usesBlankPage: boolean;
  closeRequested(): void;
  hidden(): boolean;
}

export interface HostedPage extends Page {
  sendEncoded(channel: string, payload: EncodedPayload): void;
  /** Lets the first document run. */
  attach(): Promise<void>;
  start(): Promise<void>;
  crash(gone: PageEvents['gone']): void;
  detached(): void;
}

/** A navigation that has begun this recently explains a question to unload; otherwise the window is closing. */
const LEAVING_MS = 1000;

export function createPage(
  id: number,
  session: BrowserSession,
  frame: Protocol.Page.FrameId,
  host: PageHost,
): HostedPage {
  const events = createEvents<PageEvents>();
  const ended = createEvents<{ ended: undefined }>();
  let address = host.blankPage;
  let hostLoads = 1;
  let leavingSince = Number.NEGATIVE_INFINITY;
  let showsError = false;
  let loading = '';
  let loaded = '';
  let destroyed = false;
  let crashed = false;
  let dialogOpen = false;
  let backgroundThrottling = true;

  const messages = createPageMessages(session, frame, {
    ...host,
    blank: host.usesBlankPage ? null : host.blankPage,
    address: () => address,
    open: (wanted) => events.emit('open', { address: wanted }),
  });

  session.on('Page.frameNavigated', (event) => {
    if (event.frame.id !== frame) return;
    showsError = Boolean(event.frame.unreachableUrl);
    loading = event.frame.loaderId;
    leavingSince = Number.NEGATIVE_INFINITY;
    events.emit('left', undefined);
  });
  session.on('Page.domContentEventFired', () => {
    if (showsError) return;
    // The browser only asks before it unloads a page that somebody has used.
    session.send('Runtime.evaluate', { expression: '0', userGesture: true });
    events.emit('dom-ready', undefined);
  });
  session.on('Page.loadEventFired', () => {
    if (showsError) return;
    loaded = loading;
    events.emit('loaded', undefined);
  });

  const leaves = (event: { frameId: string }) => {
    if (event.frameId === frame) leavingSince = performance.now();
  };
  const stays = (event: { frameId: string }) => {
    if (event.frameId === frame) leavingSince = Number.NEGATIVE_INFINITY;
  };
  session.on('Page.frameStartedNavigating', leaves);
  session.on('Page.frameRequestedNavigation', leaves);
  session.on('Page.frameStoppedLoading', stays);
  session.on('Page.frameClearedScheduledNavigation', stays);
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    dialogOpen = true;
    if (type !== 'beforeunload') return;
    session.send('Page.handleJavaScriptDialog', { accept: hostLoads > 0 });
    if (hostLoads === 0 && performance.now() - leavingSince > LEAVING_MS) host.closeRequested();
  });
  session.on('Page.javascriptDialogClosed', () => {
    dialogOpen = false;
  });
  session.on('Fetch.requestPaused', ({ requestId, frameId }) => {
    if (frameId !== frame || hostLoads > 0) session.send('Fetch.continueRequest', { requestId });
    else session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  });
  session.on('Page.windowOpen', ({ url, userGesture }) => {
    if (userGesture) events.emit('open', { address: url });
  });

  watchConsole(session, (entry) => events.emit('console', entry));

  /** Resolves once the page has loaded the document that `go` asks for. */
  async function navigate(go: () => Promise<Partial<Protocol.Page.NavigateResponse>>): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    promise.catch(() => {});
    const before = loaded;
    let wanted: string | undefined;
    let asked = false;
    const check = () => {
      if (asked && (wanted ? loaded === wanted : loaded !== before)) resolve();
    };
    const offs = [
      events.on('loaded', check),
      events.on('gone', () => reject(new Error('The page is gone'))),
      ended.on('ended', () => reject(new Error('The page is gone'))),
    ];
    hostLoads++;
    try {
      // A crashed page answers nothing until it is loaded again, and then still has its script.
      if (!crashed) await messages.install();
      crashed = false;
      const answer = await go();
      if (answer?.errorText) {
        const code = loadErrorNumber(answer.errorText);
        if (code !== ABORTED) events.emit('load-failed', { code, text: answer.errorText, address });
        throw new Error(`${answer.errorText}: ${address}`);
      }
      wanted = answer?.loaderId;
      asked = true;
      check();
      await promise;
      // No way back to the blank page.
      await session.send('Page.resetNavigationHistory');
    } finally {
      hostLoads--;
      for (const off of offs) off();
    }
  }

  async function evaluate(expression: string): Promise<unknown> {
    if (crashed) throw new Error('The page is gone');
    const { result, exceptionDetails: thrown } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (thrown) throw new Error(thrown.exception?.description ?? thrown.text);
    return result.value;
  }

  const screenshot = async () => (await session.send('Page.captureScreenshot')).data;

  /** A minimised window has no surface that a screenshot could read, but its page goes on painting frames. */
  async function castFrame(): Promise<string> {
    const { promise, resolve } = Promise.withResolvers<string>();
    const off = session.on('Page.screencastFrame', (frame) => resolve(frame.data));
    const offEnd = ended.on('ended', () => resolve(''));
    await session.send('Page.startScreencast', { format: 'png' });
    const data = await promise;
    off();
    offEnd();
    await session.send('Page.stopScreencast');
    return data;
  }

  let casting: Promise<string> | undefined;
  /** There is one cast at a time: who asks meanwhile gets the same frame. */
  function nextFrame(): Promise<string> {
    casting ??= castFrame().finally(() => {
      casting = undefined;
    });
    return casting;
  }

  const heartbeat = createPageHeartbeat(session, {
    canAnswer: () => !crashed && !dialogOpen && !destroyed,
    isGone: () => destroyed,
    unresponsive: () => events.emit('unresponsive', undefined),
  });

  return {
    id,
    on: events.on,
    get destroyed() {
      return destroyed;
    },
    get crashed() {
      return crashed;
    },
    get address() {
      return address;
    },
    load: quiet(async (next: string) => {
      address = next;
      await navigate(() => session.send('Page.navigate', { url: next }));
    }),
    endStuckScript: quiet(heartbeat.endStuckScript),
    reload: quiet(async () => {
      await heartbeat.endStuckScript();
      await navigate(async () => (await session.send('Page.reload')) ?? {});
    }),
    send: (channel, payload) => messages.send(channel, encodedPayload(payload)),
    sendEncoded: messages.send,
    evaluate: quiet(evaluate),
    lendFile: quiet(messages.lendFile),
    touched: quiet(messages.touched),
    capture: quiet(async () => {
      const png = Buffer.from(host.hidden() ? await nextFrame() : await screenshot(), 'base64');
      const painted = png.length >= 24;
      return {
        png,
        width: painted ? png.readUInt32BE(16) : 0,
        height: painted ? png.readUInt32BE(20) : 0,
      };
    }),
    shade: quiet(messages.shade),
    get backgroundThrottling() {
      return backgroundThrottling;
    },
    setBackgroundThrottling: quiet(async (on: boolean) => {
      backgroundThrottling = on;
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: !on });
    }),
    async attach() {
      await Promise.all([
        session.send('Page.enable'),
        session.send('Runtime.enable'),
        session.send('Log.enable'),
        session.send('DOM.enable'),
      ]);
      await session.send('Runtime.runIfWaitingForDebugger');
    },
    async start() {
      if (host.usesBlankPage) await navigate(() => session.send('Page.navigate', { url: address }));
      await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
      hostLoads--;
      heartbeat.start();
    },
    crash(gone) {
      crashed = true;
      messages.forget();
      events.emit('gone', gone);
      events.emit('left', undefined);
    },
    detached() {
      destroyed = true;
      messages.forget();
      ended.emit('ended', undefined);
      events.emit('left', undefined);
    },
  };
}

/** A page may go at any moment: a rejection that nobody waits for is no fault of the host. */
export function quiet<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  return (...args) => {
    const running = work(...args);
    running.catch(() => {});
    return running;
  };
}
