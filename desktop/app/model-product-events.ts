// Tells windows when the models change: their products, and which one is chosen. One connection to the server serves all.
import { WebSocket } from 'ws';
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { isObject, type JsonObject } from '../../config/contracts/json-values.ts';
import { MODEL_PRODUCT_CONFIGURATION_EVENT_ID } from '../../config/contracts/models/model-product.ts';
import type { IpcRegistry, Sender } from '../runtime/desktop-runtime.ts';
import type { AgentBridgeRequestAuthority } from './server-process/server-requests.ts';

export interface ModelProductEventsCollaborators {
  ipc: Pick<IpcRegistry, 'on'>;
  app: { on(event: 'final-quit', listener: () => void): unknown };
  requests: Pick<AgentBridgeRequestAuthority, 'getSessionToken'>;
  services: { readonly agentBridgePort: number };
  /** A server that is down comes back for other reasons than to be listened to. */
  isServerReady(): boolean;
}

interface Subscriber {
  count: number;
  forget(): void;
}

const RETRY_MS = 1000;
const CHANGED = 'model.configuration.changed';
const FIRST_NOTICE = { type: CHANGED, projectId: MODEL_PRODUCT_CONFIGURATION_EVENT_ID };

export function registerModelProductEventsIpc({
  ipc,
  app,
  requests,
  services,
  isServerReady,
}: ModelProductEventsCollaborators): { dispose(): void } {
  // One entry for each page, however often it subscribed. When the map is empty, the connection is
  // closed.
  const subscribers = new Map<Sender['page'], Subscriber>();
  let socket: WebSocket | undefined;
  let isConnecting = false;
  let isDisposed = false;
  let retry: NodeJS.Timeout | undefined;

  function subscribe({ page }: Sender): void {
    if (isDisposed || page.destroyed) return;
    const known = subscribers.get(page);
    // A page may subscribe several times and has to unsubscribe as often. The listener for its
    // leaving is added only the first time.
    if (known) known.count += 1;
    else subscribers.set(page, { count: 1, forget: page.on('left', () => remove(page)) });
    // Goes out at once, whether or not there is a connection yet.
    page.send(CHANNELS.modelProductsChanged, FIRST_NOTICE);
    void connect();
  }

  function unsubscribe({ page }: Pick<Sender, 'page'>): void {
    const known = subscribers.get(page);
    if (known && known.count > 1) known.count -= 1;
    else remove(page);
  }

  function remove(page: Sender['page']): void {
    // Forgetting takes the listener off the page. A page that isn't known passes through here
    // without effect.
    subscribers.get(page)?.forget();
    subscribers.delete(page);
    if (subscribers.size === 0) disconnect();
  }

  function disconnect(): void {
    clearTimeout(retry);
    retry = undefined;
    // The field is emptied before closing, so the close handler finds that its socket is no longer
    // the current one and plans no retry.
    const current = socket;
    socket = undefined;
    current?.close();
  }

  async function connect(): Promise<void> {
    // While the token is awaited there is no socket yet, so isConnecting is what keeps a second
    // subscriber from opening another.
    if (isDisposed || isConnecting || socket || subscribers.size === 0) return;
    if (!isServerReady()) return connectLater();
    isConnecting = true;
    try {
      const token = await requests.getSessionToken();
      // During the wait the last page may have left, or the relay may have been disposed of.
      if (!isDisposed && subscribers.size > 0) open(token);
    } catch {
      connectLater();
    } finally {
      isConnecting = false;
    }
  }

  function connectLater(): void {
    // One timer at a time. It tries again every second for as long as there are subscribers, and
    // being unref'd it doesn't keep the process alive.
    if (isDisposed || retry || subscribers.size === 0) return;
    retry = setTimeout(() => {
      retry = undefined;
      void connect();
    }, RETRY_MS).unref();
  }

  function open(token: string): void {
    const address = `ws://127.0.0.1:${services.agentBridgePort}/api/events?projectId=${MODEL_PRODUCT_CONFIGURATION_EVENT_ID}`;
    const own = new WebSocket(address, [`ql-token.${token}`]);
    socket = own;
    // Counted anew for each connection. After a greeting with 7, an event numbered 7 is dropped, 8
    // is passed on, and a second 8 is dropped.
    let sequence = 0;
    own.on('message', (data) => {
      const frame = frameOf(String(data));
      if (socket !== own || !frame) return;
      if (frame.type === 'project.hello') sequence = Number(frame.currentSequence) || 0;
      else if (frame.kind === CHANGED && Number(frame.sequence) > sequence) sequence = Number(frame.sequence);
      // What the server tells again is older than its greeting.
      else return;
      for (const page of subscribers.keys()) {
        if (!page.destroyed) page.send(CHANNELS.modelProductsChanged, frame);
      }
    });
    // An error event without a listener would be thrown. The close that follows it plans the
    // retry.
    own.on('error', () => undefined);
    own.on('close', () => {
      if (socket !== own) return;
      socket = undefined;
      connectLater();
    });
  }

  const offs = [
    ipc.on(CHANNELS.modelProductsSubscribe, subscribe),
    ipc.on(CHANNELS.modelProductsUnsubscribe, unsubscribe),
  ];
  function dispose(): void {
    // Set first, so that neither a pending token nor a late subscriber opens a connection
    // afterwards.
    isDisposed = true;
    for (const page of [...subscribers.keys()]) remove(page);
    for (const off of offs) off();
  }
  app.on('final-quit', dispose);
  return Object.freeze({ dispose });
}

/**
 * Text that isn't JSON, or that belongs to another project, gives undefined, and the message
 * handler skips it.
 */
function frameOf(text: string): JsonObject | undefined {
  try {
    const frame: unknown = JSON.parse(text);
    return isObject(frame) && frame.projectId === MODEL_PRODUCT_CONFIGURATION_EVENT_ID ? frame : undefined;
  } catch {
    return undefined;
  }
}
