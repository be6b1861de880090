// The documents in which saved pages are shown: each under a name that nobody can guess, and only for a while.
import { randomBytes } from 'node:crypto';
import {
  FRAME_HEADERS,
  MAX_WEB_PAGE_BYTES,
  WEB_PAGE_FRAME_PATH,
} from '../../../config/contracts/web-page.ts';
import { fields } from './web-page-checks.ts';

const FRAME_PATH = '/api/web-pages/frame/';
const MAX_FRAME_BYTES = MAX_WEB_PAGE_BYTES + 128 * 1024;
const MAX_FRAMES = 20;
const MAX_FRAME_QUEUE_BYTES = 32 * 1024 * 1024;
const FRAME_TTL = 10 * 60 * 1000;

export function createWebPageFrameService({ now = Date.now }: { now?: () => number } = {}) {
  const frames = new Map<string, { html: string; size: number; expiresAt: number }>();

  function dropExpired(): void {
    for (const [key, { expiresAt }] of frames) if (expiresAt <= now()) frames.delete(key);
  }

  return Object.freeze({
    async prepareFrame(payload: unknown) {
      const { html } = fields(payload, ['html']);
      if (typeof html !== 'string' || html.trim() === '' || html.includes('\0')) {
        throw new Error('web_page_frame_html_invalid');
      }
      const size = Buffer.byteLength(html);
      if (size > MAX_FRAME_BYTES) throw new Error('web_page_frame_size_invalid');
      dropExpired();
      const queued = [...frames.values()].reduce((sum, frame) => sum + frame.size, size);
      if (frames.size >= MAX_FRAMES || queued > MAX_FRAME_QUEUE_BYTES) {
        throw new Error('web_page_frame_queue_full');
      }
      const key = randomBytes(32).toString('hex');
      frames.set(key, { html, size, expiresAt: now() + FRAME_TTL });
      return { ok: true as const, framePath: FRAME_PATH + key };
    },

    async readFrame(key: string) {
      dropExpired();
      const frame = frames.get(key);
      return frame && { html: frame.html, headers: FRAME_HEADERS };
    },

    async releaseFrame(payload: unknown) {
      const { framePath } = fields(payload, ['framePath']);
      if (typeof framePath !== 'string' || !WEB_PAGE_FRAME_PATH.test(framePath)) {
        throw new Error('web_page_frame_path_invalid');
      }
      frames.delete(framePath.slice(FRAME_PATH.length));
      return { ok: true as const };
    },
  });
}
