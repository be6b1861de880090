// The documents in which saved pages are shown: each under a name that nobody can guess, and only for a while.
import { randomBytes } from 'node:crypto';
import { FRAME_HEADERS, stillFrameHeaders } from '../../../config/contracts/frame-headers.ts';
import type { Of } from '../../../config/contracts/schema.ts';
import {
  MAX_WEB_PAGE_FRAME_BYTES,
  type WEB_PAGE_FRAME,
  type WEB_PAGE_FRAME_RELEASE,
} from '../../../config/contracts/web-page.ts';

const FRAME_PATH = '/api/web-pages/frame/';
const MAX_FRAMES = 20;
const MAX_FRAME_QUEUE_BYTES = 32 * 1024 * 1024;
/**
 * Ten minutes, counted from the preparation. Reading a frame doesn't extend it.
 */
const FRAME_TTL = 10 * 60 * 1000;

export function createWebPageFrameService({ now = Date.now }: { now?: () => number } = {}) {
  // Held in memory under the random key, with the size in bytes kept so that the total needn't be
  // measured again.
  const frames = new Map<string, Of<typeof WEB_PAGE_FRAME> & { size: number; expiresAt: number }>();

  function dropExpired(): void {
    // There is no timer: what has expired goes at the next preparation or reading.
    for (const [key, { expiresAt }] of frames) if (expiresAt <= now()) frames.delete(key);
  }

  return Object.freeze({
    async prepareFrame({ html, nonce }: Of<typeof WEB_PAGE_FRAME>) {
      // Counted as UTF-8 bytes, which can be more than the length of the text.
      const size = Buffer.byteLength(html);
      if (size > MAX_WEB_PAGE_FRAME_BYTES) throw new Error('web_page_frame_size_invalid');
      // Must come before the counting, or expired frames would still take up places.
      dropExpired();
      // The sum starts with the new frame, so the limit holds with it included.
      const queued = [...frames.values()].reduce((sum, frame) => sum + frame.size, size);
      if (frames.size >= MAX_FRAMES || queued > MAX_FRAME_QUEUE_BYTES) {
        throw new Error('web_page_frame_queue_full');
      }
      const key = randomBytes(32).toString('hex');
      frames.set(key, { html, ...(nonce && { nonce }), size, expiresAt: now() + FRAME_TTL });
      return { ok: true as const, framePath: FRAME_PATH + key };
    },

    async readFrame(key: string) {
      dropExpired();
      // The frame stays after reading, so the same path can be loaded again until it expires or is
      // released.
      const frame = frames.get(key);
      if (!frame) return undefined;
      const { html, nonce } = frame;
      return { html, headers: nonce ? stillFrameHeaders(nonce) : FRAME_HEADERS };
    },

    async releaseFrame({ framePath }: Of<typeof WEB_PAGE_FRAME_RELEASE>) {
      // An unknown or expired key deletes nothing and is answered in the same way, so releasing
      // twice does no harm.
      frames.delete(framePath.slice(FRAME_PATH.length));
      return { ok: true as const };
    },
  });
}
