// Keeps a film or a sound that the page rendered itself. However often one request arrives, its file is stored once.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { removeAbandonedFiles } from '../../files/abandoned-folder.ts';
import { discardFile, renameSyncWithSharingRetry } from '../../files/atomic-file.ts';
import { type ByteSource, copyMetered } from '../../files/metered-copy.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';

export type RenderedKind = 'clip' | 'director';

export interface RenderedStream {
  readonly kind: RenderedKind;
  readonly requestId: string;
  readonly format: 'mp4' | 'wav';
  /** Of a film of the 3D stage: what lies beyond is cut, and what a slow machine didn't record shows the last picture. */
  readonly lengthMs?: number | undefined;
  readonly body: ByteSource;
  readonly signal: AbortSignal;
}

/** Runs ffmpeg, and fails unless it has left a file at the path. */
export type Convert = (args: readonly string[], output: string, signal: AbortSignal) => Promise<void>;

const MAX_BYTES = 20 * 1024 ** 3;
const PLUGINS = { clip: 'clip-studio', director: '3d-director-stage' };
/** Of exports that are under way, in whichever of their forms. */
const WORKING = /^\.[0-9a-f-]{36}\.(?:(?:\d+\.)?tmp\.\w+|ass|graph|[0-9a-f-]{36}\.(?:browser|final)\.\w+)$/;
const FAST_START = ['-movflags', '+faststart'];
/** What comes from a browser's canvas may have an odd side, which this form of H.264 refuses. */
const EVEN_SIDES = 'pad=ceil(iw/2)*2:ceil(ih/2)*2';
const H264 = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p'];

function cameraFilm(lengthMs: number | undefined): string[] {
  const filter = lengthMs ? `${EVEN_SIDES},fps=25,tpad=stop=-1:stop_mode=clone` : EVEN_SIDES;
  const length = lengthMs ? ['-t', String(lengthMs / 1000)] : [];
  return ['-map', '0:v:0', '-an', '-vf', filter, ...H264, ...length];
}

export function requireRenderingNode({ nodes }: CanvasDocument, nodeId: string, kind: RenderedKind): void {
  const node = nodes.find(({ id }) => id === nodeId);
  if (node?.type !== 'file' || node.data?.pluginId !== PLUGINS[kind]) throw new Error(`${kind}_node_invalid`);
}

/** What a killed program has left of its exports: whole films that nobody would find. */
export const removeLostExports = (exportRoot: string): void => removeAbandonedFiles(exportRoot, WORKING);

export async function storeRenderedStream(
  { kind, requestId, format, lengthMs, body, signal }: RenderedStream,
  exportRoot: string,
  convert: Convert,
): Promise<{ outputPath: string; idempotent: boolean }> {
  await mkdir(exportRoot, { recursive: true });
  removeLostExports(exportRoot);
  const outputPath = join(exportRoot, `${kind}-${requestId}.${format}`);
  if (existsSync(outputPath)) return { outputPath, idempotent: true };
  const attempt = join(exportRoot, `.${requestId}.${randomUUID()}`);
  const [copy, final] = [`${attempt}.browser.${format}`, `${attempt}.final.${format}`];
  try {
    const limit = { maxBytes: MAX_BYTES, tooLarge: 'clip_rendered_stream_too_large', signal };
    const { size } = await copyMetered(body, copy, limit);
    if (size === 0) throw new Error('clip_rendered_stream_empty');
    const form =
      format === 'wav'
        ? ['-map', '0:a:0', '-c:a', 'pcm_s24le']
        : kind === 'director'
          ? [...cameraFilm(lengthMs), ...FAST_START]
          : ['-map', '0', '-c', 'copy', ...FAST_START];
    await convert(['-hide_banner', '-y', '-i', copy, ...form, final], final, signal);
    const release = await createProjectFileLock(exportRoot).acquire([basename(outputPath)]);
    try {
      signal.throwIfAborted();
      const idempotent = existsSync(outputPath);
      if (!idempotent) renameSyncWithSharingRetry(final, outputPath);
      return { outputPath, idempotent };
    } finally {
      release();
    }
  } finally {
    discardFile(copy);
    discardFile(final);
  }
}
