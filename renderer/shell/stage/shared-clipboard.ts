import type { KeptClipboard } from '../../canvas-engine/edits/canvas-clipboard.ts';

interface Message {
  /** Nothing: a window that has just opened asks for what was copied. */
  kept?: NonNullable<KeptClipboard['current']>;
  isAnswer?: boolean;
}

const CHANNEL = 'fabrio-canvas-clipboard';

/** What is copied in one window can be pasted in all, also in one that opens later. */
export function createSharedClipboard(): KeptClipboard & { close(): void } {
  const channel = new BroadcastChannel(CHANNEL);
  const tell = (message: Message) => channel.postMessage(message);
  let kept: KeptClipboard['current'] = null;
  channel.onmessage = ({ data }: MessageEvent<Message>) => {
    if (!data.kept) {
      if (kept) tell({ kept, isAnswer: true });
    } else if (!data.isAnswer || !kept) {
      kept = data.kept;
    }
  };
  tell({});
  return {
    get current() {
      return kept;
    },
    set current(next) {
      kept = next;
      if (next) tell({ kept: next });
    },
    close: () => channel.close(),
  };
}
