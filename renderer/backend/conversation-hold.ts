// Tells the server that this page works on a conversation. Other browsers, phones and the application know nothing of the locks
// that this one keeps.
import {
  HELD_ELSEWHERE,
  HOLD_PARAMETER,
  HOLDER_PARAMETER,
  HOLDER_WORD_MS,
} from '../../config/contracts/agents/conversation-holds.ts';
import { bridgeUrl, clearBridgeSessionToken, ensureBridgeSessionToken } from './bridge-session.ts';

type Hold = 'held' | 'elsewhere' | 'unreachable';

const AGAIN_MS = 1000;

/** Answers how to let go of it; nothing where another page has it. Without a server nobody else could work there either. */
export async function holdConversation(
  projectId: string,
  conversationId: string,
  holder: string,
): Promise<(() => void) | undefined> {
  let socket: WebSocket | undefined;
  let isOver = false;

  async function open(): Promise<Hold> {
    const token = await ensureBridgeSessionToken();
    const url = new URL(bridgeUrl('/api/events'), location.href);
    url.protocol = url.protocol.replace('http', 'ws');
    url.search = String(
      new URLSearchParams({ projectId, [HOLD_PARAMETER]: conversationId, [HOLDER_PARAMETER]: holder }),
    );
    const { promise, resolve } = Promise.withResolvers<Hold>();
    const own = new WebSocket(url, [`ql-token.${token}`]);
    let isHeld = false;
    const words = setInterval(() => own.readyState === own.OPEN && own.send(''), HOLDER_WORD_MS);
    own.onmessage = () => {
      isHeld = true;
      resolve('held');
    };
    own.onclose = ({ code }) => {
      clearInterval(words);
      resolve(code === HELD_ELSEWHERE ? 'elsewhere' : 'unreachable');
      // The server was started anew.
      if (isHeld && !isOver) void keep();
    };
    socket = own;
    if (isOver) own.close();
    return promise;
  }

  async function keep(): Promise<void> {
    do await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
    while (!isOver && (await tried()) === 'unreachable');
  }

  async function tried(): Promise<Hold> {
    const first = await open().catch(() => 'unreachable' as const);
    if (first !== 'unreachable' || isOver) return first;
    // It may know another token by now.
    clearBridgeSessionToken();
    return open().catch(() => 'unreachable' as const);
  }

  if ((await tried()) === 'elsewhere') return undefined;
  return () => {
    isOver = true;
    socket?.close();
  };
}
