// Players read media here under a handle, range by range. Who gets a handle has the session token; who reads needs none.
import { open } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { failureOf, refusal } from '../../config/contracts/failure.ts';
import { mediaFileVersion } from '../../local-backend/media/delivery/media-identity.ts';
import {
  type ProjectMediaStreamAuthority,
  STREAM_PATH,
} from '../../local-backend/media/delivery/project-media-streams.ts';
import { byteRange } from '../binary-response.ts';
import { json } from '../json-answer.ts';
import { readBody } from '../read-body.ts';

export interface MediaStreamController {
  claims(path: string): boolean;
  answer(req: IncomingMessage, res: ServerResponse, path: string): Promise<void>;
}

const HANDLES_PATH = '/api/media/project-streams';
const HANDLE_BYTES = 64 * 1024;
/** Codes that callers are told; others might show a path of this machine. */
const TOLD =
  /^(?:project_media_\w+|asset_not_found|asset_file_unavailable|file_(?:path_outside_project|reparse_point_denied|relative_path_invalid)|(?:project|asset)_id_invalid)$/;

export function createMediaStreamController(
  streams: ProjectMediaStreamAuthority,
  hasToken: (req: IncomingMessage) => boolean,
): MediaStreamController {
  async function answerHandle(req: IncomingMessage, res: ServerResponse): Promise<void> {
    if (!hasToken(req)) return json(res, 401, refusal('bridge_token_invalid'));
    if (req.method !== 'POST' && req.method !== 'DELETE')
      return json(res, 405, refusal('method_not_allowed'));
    const payload = JSON.parse((await readBody(req, HANDLE_BYTES)) || '{}');
    json(res, 200, req.method === 'POST' ? await streams.acquire(payload) : streams.release(payload));
  }

  async function answerRead(req: IncomingMessage, res: ServerResponse, streamId: string): Promise<void> {
    if (req.method !== 'GET' && req.method !== 'HEAD') return json(res, 405, refusal('method_not_allowed'));
    const { filePath, version, size, mimeType } = await streams.resolve(streamId);
    const file = await open(filePath);
    try {
      // It may have been replaced since it was looked at.
      if (mediaFileVersion(await file.stat()) !== version) throw new Error('project_media_changed');
      const asked = req.headers.range;
      const range = asked ? byteRange(asked, size) : { start: 0, end: size - 1 };
      res.setHeader('Accept-Ranges', 'bytes');
      res.setHeader('Cache-Control', 'private, no-store');
      res.setHeader('X-Content-Type-Options', 'nosniff');
      if (!range) return void res.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
      res.setHeader('Content-Type', mimeType);
      res.setHeader('Content-Length', range.end - range.start + 1);
      if (asked) res.setHeader('Content-Range', `bytes ${range.start}-${range.end}/${size}`);
      res.writeHead(asked ? 206 : 200);
      if (req.method === 'HEAD') return void res.end();
      const forget = streams.track(streamId, () => res.destroy());
      // A player that seeks leaves in the middle of an answer.
      await pipeline(file.createReadStream({ ...range, autoClose: false }), res).catch(() => {});
      forget();
    } finally {
      await file.close();
    }
  }

  return Object.freeze({
    claims: (path) => path === HANDLES_PATH || path.startsWith(STREAM_PATH),
    async answer(req, res, path) {
      try {
        await (path === HANDLES_PATH
          ? answerHandle(req, res)
          : answerRead(req, res, path.slice(STREAM_PATH.length)));
      } catch (error) {
        if (res.headersSent) return void res.destroy();
        const { code } = failureOf(error);
        const told = TOLD.test(code) ? code : 'project_media_unavailable';
        json(res, told === 'project_media_changed' ? 409 : 404, refusal(told));
      }
    },
  } satisfies MediaStreamController);
}
