// Players read media here under a handle, range by range. Who gets a handle has the session token; who reads needs none.

import { open } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { failureOf, refusal } from '../../config/contracts/failure.ts';
import { MEDIA_STREAM_HANDLES, mediaStreamIdOf } from '../../config/contracts/media/media-streams.ts';
import { mimeEssence } from '../../config/contracts/values/mime-essence.ts';
import { mediaFileVersion } from '../../local-backend/media/delivery/media-identity.ts';
import type { ProjectMediaStreamAuthority } from '../../local-backend/media/delivery/project-media-streams.ts';
import { byteRange, FOREIGN, sendContent } from '../binary-response.ts';
import { json } from '../json-answer.ts';
import { readBody } from '../read-body.ts';
import { phoneOf } from '../remote-mobile/phone-mark.ts';
import type { BridgeRequest } from '../request-target.ts';

/**
 * Gives out and takes back media handles by POST and DELETE on one path, and streams the file
 * behind a handle by GET or HEAD on another. The caller asks claims first and then answer, which
 * writes the response itself instead of returning a result. Both kinds of request run under one
 * catch: it sends a JSON refusal while the headers are unsent, and cuts the connection afterwards.
 */
export interface MediaStreamController {
  claims(path: string): boolean;
  answer(request: BridgeRequest): Promise<void>;
}

const MAX_BODY_BYTES = 8192;
const PRIVATE_HEADERS = new Map([
  ['Cache-Control', 'private, no-store'],
  ['Referrer-Policy', 'no-referrer'],
  // A record may call a page "video/mp4, text/html": browsers go by the last of them.
  ...Object.entries(FOREIGN),
]);
/** Other codes, and texts of the system, might show a path of this machine. */
const TOLD =
  /^(?:project_media_[a-z_]+|asset_not_found|asset_file_unavailable|file_(?:path_outside_project|reparse_point_denied|relative_path_invalid)|(?:project|asset)_id_invalid)$/;

export function createMediaStreamController(
  streams: ProjectMediaStreamAuthority,
  hasToken: (req: IncomingMessage) => boolean,
): MediaStreamController {
  async function answerHandle({ req, res, method }: BridgeRequest): Promise<void> {
    if (!hasToken(req)) return json(res, 401, refusal('project_media_unauthorized'));
    if (method !== 'POST' && method !== 'DELETE') return json(res, 405, refusal('method_not_allowed'));
    const mediaType = mimeEssence(req.headers['content-type']);
    if (mediaType !== 'application/json') return json(res, 415, refusal('project_media_json_required'));
    // Text that isn't JSON throws here and is left to the catch in answer.
    const payload = JSON.parse(await readBody(req, MAX_BODY_BYTES));
    json(
      res,
      200,
      method === 'POST' ? await streams.acquire(payload, phoneOf(req)) : streams.release(payload),
    );
  }

  async function answerRead({ req, res, method, path, isExact }: BridgeRequest): Promise<void> {
    if (!isExact) throw new Error('project_media_stream_unavailable');
    if (method !== 'GET' && method !== 'HEAD') return json(res, 405, refusal('method_not_allowed'));
    // The assertion holds only because answer comes here with paths that claims accepted and that
    // aren't the handle path.
    const streamId = mediaStreamIdOf(path)!;
    const { filePath, version, mimeType } = await streams.resolve(streamId, phoneOf(req));
    const file = await open(filePath);
    try {
      // It may have been replaced since it was looked at: what is sent is the open file.
      const status = await file.stat();
      // Ends as a 409 in answer, so a client can tell a changed file from an unavailable one,
      // which is a 404.
      if (mediaFileVersion(status) !== version) throw new Error('project_media_changed');
      const { size } = status;
      const asked = req.headers.range;
      const range = asked === undefined ? { start: 0, end: size - 1 } : askedRange(asked, size);
      res.setHeader('Accept-Ranges', 'bytes');
      res.setHeader('Content-Type', mimeType);
      // Returning from inside the try still closes the file in finally.
      if (!range) return void res.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
      // Gives the authority a callback that destroys the response, so that it can cut a read
      // already under way.
      const forget = streams.track(streamId, () => res.destroy());
      // Both ends are inclusive: start 0 and end 99 of a 1000-byte file make 100 bytes and the
      // header "bytes 0-99/1000".
      const length = range.end - range.start + 1;
      res.setHeader('Content-Length', length);
      if (asked) res.setHeader('Content-Range', `bytes ${range.start}-${range.end}/${size}`);
      res.writeHead(asked === undefined ? 200 : 206);
      if (method === 'GET') {
        // With autoClose off the stream leaves the file open, and the finally below is the one
        // place that closes it, for HEAD and failures too.
        await sendContent(file.createReadStream({ ...range, autoClose: false }), length, res);
      } else res.end();
      forget();
    } finally {
      await file.close();
    }
  }

  return Object.freeze({
    claims: (path) => path === MEDIA_STREAM_HANDLES || mediaStreamIdOf(path) !== undefined,
    async answer(request) {
      const { res, path } = request;
      // Set before any work, so refusals and the 416 carry these headers as well.
      res.setHeaders(PRIVATE_HEADERS);
      try {
        // The await matters: without it a rejection would slip past this catch.
        await (path === MEDIA_STREAM_HANDLES ? answerHandle(request) : answerRead(request));
      } catch (error) {
        // Once the status is out it can't be replaced by a refusal. Destroying the response shows
        // the client a broken transfer.
        if (res.headersSent) return void res.destroy();
        const { code } = failureOf(error);
        const told = TOLD.test(code) ? code : 'project_media_unavailable';
        json(res, told === 'project_media_changed' ? 409 : 404, refusal(told));
      }
    },
  } satisfies MediaStreamController);
}

/**
 * "bytes=-" names neither a start nor a length; undefined makes answerRead send 416.
 */
const askedRange = (header: string, size: number) =>
  header === 'bytes=-' ? undefined : byteRange(header, size);
