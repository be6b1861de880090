// Reads pictures that a page shows. Many sites hand them to no script of another site: these come by way of the card.
import type { FrameContext, ReadPicture } from './frame-context.ts';

export interface PagePictures {
  read: ReadPicture;
  hear(requestId: string, dataUrl: string): void;
}

const PATIENCE_MS = 30_000;

export function createPagePictures(frame: FrameContext): PagePictures {
  const waiting = new Map<string, (dataUrl: string) => void>();

  function askCard(url: string): Promise<string> {
    return new Promise((resolve) => {
      // The count tells apart requests made within one reading of the clock.
      const requestId = `p${waiting.size}-${performance.now()}`;
      const answer = (dataUrl: string) => {
        waiting.delete(requestId);
        resolve(dataUrl);
      };
      waiting.set(requestId, answer);
      // Silence counts as an unreadable picture, so read resolves with '' and doesn't hang. The
      // timer also runs out after an answer, and then changes nothing, since a promise settles
      // once.
      setTimeout(answer, PATIENCE_MS, '');
      frame.tell({ type: 'picture-request', requestId, url });
    });
  }

  return {
    async read(address) {
      if (address === '' || address.startsWith('data:')) return address;
      const own = await fetched(address);
      // Addresses such as blob: are not passed to the card; if the page can't read them, the
      // result is ''.
      if (own || !/^https?:/i.test(address)) return own;
      return askCard(address);
    },
    // An answer that comes too late, or with an unknown id, finds no entry and is dropped.
    hear: (requestId, dataUrl) => waiting.get(requestId)?.(dataUrl),
  };
}

async function fetched(address: string): Promise<string> {
  try {
    const response = await fetch(address, { credentials: 'omit' });
    if (!response.ok) return '';
    const file = await response.blob();
    return await new Promise((resolve, reject) => {
      const reader = new FileReader();
      reader.onload = () => resolve(String(reader.result));
      reader.onerror = reject;
      reader.readAsDataURL(file);
    });
  } catch {
    return '';
  }
}
