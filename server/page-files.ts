// The built page for a plain browser. It is public: a page has to load before it can hold a token.

import { createReadStream, realpathSync, type Stats, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, extname, join, relative, resolve, sep } from 'node:path';
import { refusal } from '../config/contracts/failure.ts';
import { MOTION_PREVIEW_HEADERS } from '../config/contracts/frame-headers.ts';
import { MOTION_PREVIEW_PAGE } from '../config/contracts/motion/script-page.ts';
import { isInside } from '../local-backend/files/contained-path.ts';
import { sendContent } from './binary-response.ts';
import { json } from './json-answer.ts';

export interface PageFile {
  path: string;
  size: number;
  mimeType: string;
  isPage: boolean;
  /** Its name holds a hash of its content. */
  isHashed: boolean;
}

export type PageLookup = PageFile | 'outside' | 'not-built';

/** The media types of what a build holds. */
export const MIME_TYPES: Readonly<Record<string, string>> = Object.freeze({
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
});

/** A browser page talks to the server that it came from, and to services on this machine. */
const LOOPBACK_HTTP = 'http://127.0.0.1:* http://localhost:*';
export const PAGE_POLICY = [
  "default-src 'self'",
  "script-src 'self'",
  `connect-src 'self' blob: https: ${LOOPBACK_HTTP} ws://127.0.0.1:* ws://localhost:*`,
  `frame-src 'self' blob: ${LOOPBACK_HTTP} http://*.localhost:*`,
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: file:",
  "worker-src 'self' blob:",
  `media-src 'self' blob: file: ${LOOPBACK_HTTP}`,
  "font-src 'self' data:",
  "object-src 'none'",
  "base-uri 'self'",
  "form-action 'none'",
  // Another page could lead its user's presses onto this one: a program of the same computer has the same site.
  "frame-ancestors 'none'",
].join('; ');

export function sendPageFile(req: IncomingMessage, res: ServerResponse, distDir: string, path: string): void {
  const found = findPageFile(distDir, path);
  if (found === 'outside') json(res, 403, refusal('page_path_outside'));
  else if (found === 'not-built') {
    json(res, 503, refusal('page_not_built'));
  } else sendFile(req, res, found);
}

/** The file under a path of the page. Any other path is one of the page's own routes, and loads it. */
export function findPageFile(distDir: string, path: string): PageLookup {
  const root = resolve(distDir);
  const page = join(root, 'index.html');
  const target = ['/', '/mobile', '/mobile/'].includes(path) ? page : join(root, decoded(path));
  if (!isInside(root, target)) return 'outside';
  return describe(root, target) ?? describe(root, page) ?? 'not-built';
}

export function sendFile(req: IncomingMessage, res: ServerResponse, file: PageFile): void {
  res.setHeader('Content-Type', file.mimeType);
  res.setHeader('Content-Length', file.size);
  res.setHeader('Cache-Control', cacheControlOf(file));
  if (file.isPage) {
    const own = isWorkspacePage(file) ? { 'Content-Security-Policy': PAGE_POLICY } : MOTION_PREVIEW_HEADERS;
    res.setHeaders(new Map(Object.entries(own)));
  }
  if (req.method === 'HEAD' || file.size === 0) res.end();
  // A build may replace the file meanwhile: no more may follow than was announced.
  else void sendContent(createReadStream(file.path, { end: file.size - 1 }), file.size, res);
}

/** The page of motion scripts brings a stricter policy, under which its own script runs. */
export const isWorkspacePage = ({ path, isPage }: PageFile): boolean =>
  isPage && basename(path) !== MOTION_PREVIEW_PAGE;

export function cacheControlOf({ isPage, isHashed }: Pick<PageFile, 'isPage' | 'isHashed'>): string {
  if (isPage) return 'no-store';
  return isHashed ? 'public, max-age=31536000, immutable' : 'no-cache';
}

function describe(root: string, path: string): PageFile | undefined {
  const found = statsOf(path);
  if (!found?.isFile() || !isInside(realpathSync(root), realpathSync(path))) return undefined;
  const extension = extname(path).toLowerCase();
  return {
    path,
    size: found.size,
    mimeType: MIME_TYPES[extension] ?? 'application/octet-stream',
    isPage: extension === '.html',
    isHashed: relative(root, path).split(sep).slice(0, -1).includes('assets'),
  };
}

/** Nothing for a path that no file can have, such as one that is too long. */
function statsOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
