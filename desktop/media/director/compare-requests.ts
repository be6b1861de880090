// The comparisons under way, each of the window that asked for it: only that window can call it off, and it ends with it.
import { isText } from '../../../config/contracts/json-values.ts';
import type { AppWindow } from '../../runtime/desktop-runtime.ts';

type Asking = Pick<AppWindow, 'on'>;

const REQUEST_ID = /^[A-Za-z0-9_-]{8,80}$/;

export function createDirectorCompareRequestRegistry() {
  const requests = new Map<string, { readonly sender: Asking; readonly controller: AbortController }>();
  const watched = new WeakSet<Asking>();

  function endAllOf(sender: Asking): void {
    for (const [id, request] of requests) {
      if (request.sender !== sender) continue;
      request.controller.abort();
      requests.delete(id);
    }
  }

  return Object.freeze({
    /** The signal that ends the request, or why there is none. */
    begin(sender: Asking, id: unknown): AbortSignal | 'INVALID_REQUEST_ID' | 'DUPLICATE_REQUEST_ID' {
      if (!isText(id) || !REQUEST_ID.test(id)) return 'INVALID_REQUEST_ID';
      if (requests.has(id)) return 'DUPLICATE_REQUEST_ID';
      if (!watched.has(sender)) sender.on('closed', () => endAllOf(sender));
      watched.add(sender);
      const controller = new AbortController();
      requests.set(id, { sender, controller });
      return controller.signal;
    },

    cancel(sender: Asking, id: unknown): { ok: true } | { ok: false; error: string } {
      const request = isText(id) ? requests.get(id) : undefined;
      if (!request) return { ok: false, error: 'REQUEST_NOT_FOUND' };
      if (request.sender !== sender) return { ok: false, error: 'REQUEST_OWNER_MISMATCH' };
      request.controller.abort();
      return { ok: true };
    },

    finish(sender: Asking, id: unknown): void {
      if (isText(id) && requests.get(id)?.sender === sender) requests.delete(id);
    },

    size: () => requests.size,
  });
}
