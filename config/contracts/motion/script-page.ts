// The document in which motion scripts run. It holds one script of ours and reaches nothing: all that a program needs comes in with
// the request that opens it.
import type { MotionGeometry } from './render-geometry.ts';

export const MOTION_TOKEN = /^[a-f0-9-]{16,64}$/i;
/** Of the page that draws previews in a frame. The name of its file, too. */
export const MOTION_PREVIEW_PAGE = 'motion-preview.html';
/** The script of both pages, beside the page of the workspace. */
export const MOTION_PAGE_SCRIPT = 'motion-page.js';

export interface MotionAsset {
  mime: string;
  base64?: string;
  /** The place of the file among those that the host has lent to the page. */
  file?: number;
}

export interface MotionOpenPayload {
  width: number;
  height: number;
  /** A program of one file. */
  source?: string;
  entry?: string;
  modules?: Readonly<Record<string, string>>;
  assets?: Readonly<Record<string, MotionAsset>>;
  compositionRuntime?: string;
  controlValues?: readonly unknown[];
  proDocument?: unknown;
  /** Opens without drawing. */
  controlOnly?: boolean;
}

/** What the host calls in its hidden page. */
export interface MotionPageApi {
  open(payload: MotionOpenPayload): Promise<Partial<MotionGeometry> | null | undefined>;
  seek(time: number): Promise<void>;
  controls(request: unknown): Promise<unknown>;
}

export type MotionPreviewMessage =
  | ({ kind: 'open'; token: string } & MotionOpenPayload)
  | { kind: 'frame'; token: string; time: number }
  | { kind: 'ready' | 'frame' | 'error'; token: string; detail?: string };

const policyFor = (token: string): string =>
  [
    "default-src 'none'",
    `script-src 'nonce-${token}' blob:`,
    "style-src 'unsafe-inline'",
    'img-src data: blob:',
    'media-src data: blob:',
    'connect-src blob: data:',
    'font-src data: blob:',
    "form-action 'none'",
    "base-uri 'none'",
    "child-src 'none'",
  ].join('; ');

const STYLE = [
  'html, body { margin: 0; width: 100%; height: 100%; overflow: hidden; background: #111; }',
  '#stage { position: absolute; top: 0; left: 50%; overflow: hidden; transform-origin: top center; }',
  '#scene { position: relative; width: 100%; height: 100%; }',
].join('\n');

/** `desktop` makes the page that the host films; without it, it is the one that draws previews in a frame. */
export function createMotionScriptDocument(script: string, token: string, desktop = false): string {
  if (!MOTION_TOKEN.test(token)) throw new Error('MOTION_SCRIPT_CHANNEL_INVALID');
  // Neither may stand in a script element.
  const text = script.replaceAll('</script', '<\\/script').replaceAll('<!--', '<\\!--');
  return [
    '<!doctype html>',
    `<html lang="zh-CN"${desktop ? ' data-host="desktop"' : ''}>`,
    '<meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${policyFor(token)}">`,
    `<style>${STYLE}</style>`,
    '<body><div id="stage"><div id="scene"></div></div>',
    `<script nonce="${token}">${text}</script></body></html>`,
  ].join('\n');
}
