// Messages between the host and the top frame of a page: the way in for every call, and the check of who calls.
import type { Protocol } from 'devtools-protocol';
import type { BrowserSession } from './browser-pipe.ts';
import { createLentBytes } from './lent-bytes.ts';
import {
  type PageMessage,
  type PageReceiver,
  type PageState,
  pageScript,
  type ToldError,
} from './page-script.ts';
import { wireFormat } from './wire-format.ts';

export interface MessagesHost {
  bridgeScript: string;
  /** A document that gets no bridge. */
  blank: string | null;
  values(): unknown;
  /** Where files may lie that pages are lent. */
  lendingFolder: string;
  /** Where the page was sent by the host; nothing else is heard. */
  address(): string;
  invoke(channel: string, args: unknown[]): Promise<unknown>;
  send(channel: string, args: unknown[]): void;
  open(address: string): void;
  stateChanged(state: PageState): void;
}

/**
 * What the pages get. A function is not sent but called at the very moment when its payload leaves, with an object that
 * stands for the page's document: so a payload can build on what that document was sent before.
 */
export type Payload = unknown | ((document: object) => unknown);

/** What the page gets that shows this document: a text, and the long bytes in it. */
export type EncodedPayload = (document: object) => EncodedText;

interface EncodedText {
  text: string;
  long: readonly Uint8Array[];
}

export interface PageMessages {
  /** Puts the script with the present values in place for the next document. */
  install(): Promise<void>;
  /** To the listeners of a channel. Lost without a page that the host loaded. */
  send(channel: string, payload: EncodedPayload): void;
  /** Answers the id under which the page takes the file. */
  lendFile(path: string): Promise<number>;
  touched(): Promise<boolean>;
  shade(on: boolean): Promise<void>;
  /** The document is gone with its process. */
  forget(): void;
}

/** From here on a text is lent as a file, too. */
const LONG_TEXT = 1 << 20;

interface TopDocument {
  context: number;
  origin: string;
  /** What has arrived of a message in pieces. */
  parts: string[];
}

/** What is the same for all pages is turned into text once. */
export function encodedPayload(payload: Payload): EncodedPayload {
  const encode = (value: unknown): EncodedText => {
    const long: Uint8Array[] = [];
    return { text: wireFormat().encode(value, long), long };
  };
  if (typeof payload === 'function') return (document) => encode(payload(document));
  const encoded = encode(payload);
  return () => encoded;
}

export function createPageMessages(
  session: BrowserSession,
  frame: Protocol.Page.FrameId,
  host: MessagesHost,
): PageMessages {
  const wire = wireFormat();
  const binding = `host_${crypto.randomUUID().replaceAll('-', '')}`;
  const receiver = `page_${crypto.randomUUID().replaceAll('-', '')}`;
  let top: TopDocument | null = null;
  let script: string | undefined;
  const lentBytes = createLentBytes(host.lendingFolder);
  let lastLent = 0;

  /** The top frame, while it shows what the host loaded. */
  const trusted = () => (top && top.origin === originOf(host.address()) ? top.context : null);

  function call(context: number, method: keyof PageReceiver, ...args: unknown[]) {
    return session.send('Runtime.callFunctionOn', {
      functionDeclaration: `function (...args) { return globalThis.${receiver}.${method}(...args); }`,
      arguments: args.map((value) => ({ value })),
      executionContextId: context,
      silent: true,
    });
  }

  /** As a script: a page reads a long text in half the time that it needs for an argument. */
  function tell(context: number, method: 'part' | 'deliver' | 'give', ...args: unknown[]) {
    const given = args.map((value) => JSON.stringify(value)).join();
    const expression = `globalThis.${receiver}.${method}(${given})`;
    return session.send('Runtime.evaluate', { expression, contextId: context, silent: true });
  }

  /** Answers the last piece, which goes with what the text is for. */
  function tellParts(context: number, text: string): string {
    const pieces = wire.pieces(text);
    const last = pieces.pop() ?? '';
    for (const piece of pieces) tell(context, 'part', piece);
    return last;
  }

  function deliver(
    context: number,
    kind: 'answer' | 'error' | 'event',
    key: number | string,
    { text, long }: EncodedText,
  ) {
    const isLong = text.length > LONG_TEXT;
    const ids = [...long, ...(isLong ? [Buffer.from(text)] : [])].map((bytes) => lendBytes(context, bytes));
    tell(context, 'deliver', kind, key, isLong ? '' : tellParts(context, text), ids);
  }

  /** The page is told of them at once, and has them soon after. */
  function lendBytes(context: number, bytes: Uint8Array): number {
    const id = ++lastLent;
    const path = lentBytes.lend(id, bytes);
    const lent = path === undefined ? Promise.reject(new Error('No file')) : putOnShelf(context, id, path);
    lent.catch(() => takeBackBytes(context, id, false));
    return id;
  }

  function takeBackBytes(context: number, id: number, isRead: boolean): void {
    const bytes = lentBytes.takeBack(id, isRead);
    if (bytes) tell(context, 'give', id, tellParts(context, bytes.toBase64()));
  }

  async function putOnShelf(context: number, id: number, path: string): Promise<void> {
    const { result } = await call(context, 'shelf', id);
    await session.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId });
  }

  async function answer(context: number, id: number, work: Promise<unknown>): Promise<void> {
    const document = top;
    try {
      const payload = await work;
      if (document) deliver(context, 'answer', id, encodedPayload(payload)(document));
    } catch (error) {
      deliver(context, 'error', id, { text: wire.encode(toldOf(error)), long: [] });
    }
  }

  async function filePath(context: number, id: number): Promise<string> {
    const { result } = await call(context, 'file', id);
    if (!result.objectId) return '';
    return (await session.send('DOM.getFileInfo', { objectId: result.objectId })).path;
  }

  function receive(context: number, [kind, id, channel]: PageMessage, payload: unknown): void {
    if (kind === 'state') host.stateChanged(payload as PageState);
    else if (context !== trusted()) return;
    else if (kind === 'invoke') answer(context, id, host.invoke(String(channel), payload as unknown[]));
    else if (kind === 'send') host.send(String(channel), payload as unknown[]);
    else if (kind === 'taken') takeBackBytes(context, id, payload === true);
    else if (kind === 'file') answer(context, id, filePath(context, id));
    else host.open(String(payload));
  }

  // Any frame may find the binding; only the top frame is heard.
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== binding || executionContextId !== top?.context) return;
    top.parts.push(payload.slice(1));
    if (payload.startsWith('+')) return;
    const text = top.parts.join('');
    top.parts = [];
    const message = read(text);
    if (message) receive(executionContextId, ...message);
  });

  /** A page that has broken its own language sends nonsense, which must not end the host. */
  function read(text: string): [PageMessage, unknown] | null {
    const line = text.indexOf('\n');
    try {
      return [JSON.parse(text.slice(0, line)) as PageMessage, wire.decode(text.slice(line + 1))];
    } catch {
      return null;
    }
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    const about = context.auxData as { isDefault?: boolean; frameId?: string } | undefined;
    if (!about?.isDefault || about.frameId !== frame) return;
    top = { context: context.id, origin: context.origin, parts: [] };
  });
  const forget = () => {
    top = null;
    lentBytes.clear();
  };
  session.on('Runtime.executionContextsCleared', forget);

  return {
    async install() {
      const old = script;
      const options = { binding, receiver, blank: host.blank, values: host.values() };
      if (!old) await session.send('Runtime.addBinding', { name: binding });
      const source = pageScript(options, host.bridgeScript);
      script = (await session.send('Page.addScriptToEvaluateOnNewDocument', { source })).identifier;
      if (old) await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: old });
    },
    send(channel, payload) {
      const context = trusted();
      if (top && context !== null) deliver(context, 'event', channel, payload(top));
    },
    async lendFile(path) {
      const context = trusted();
      if (context === null) throw new Error('The page is gone');
      const id = ++lastLent;
      await putOnShelf(context, id, path);
      return id;
    },
    async touched() {
      const context = trusted();
      if (context === null) return false;
      return (await call(context, 'touched')).result.value === true;
    },
    async shade(on) {
      if (top) await call(top.context, 'shade', on);
    },
    forget,
  };
}

/** The message of an error, and what a handler may have added for the page: a code, and values that go with it. */
function toldOf(error: unknown): ToldError {
  if (!(error instanceof Error)) return { message: String(error) };
  const { message, code, values } = error as Error & ToldError;
  return { message, ...(typeof code === 'string' && { code }), ...(values && { values }) };
}

function originOf(address: string): string {
  const { protocol, origin } = new URL(address);
  return protocol === 'file:' ? 'file://' : protocol.startsWith('http') ? origin : 'no bridge';
}
