// Shows colours that were not applied yet. While somebody drags a slider over a film, its moment is decoded once and graded
// from memory.
import { type Stats, statSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { Size } from '../../../config/contracts/media/image-crop.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import { colorAdjustImageGraph, withImageLook } from '../recipes/color-filters.ts';
import { validateCubeData } from '../recipes/color-lut.ts';
import { QUIET } from '../recipes/picture.ts';
import { frameExtractionArgs } from '../recipes/video-frame.ts';
import { earlierFrameTimes, ONE_JPEG, type RenderPicture, type RunDecoder } from './visual-frames.ts';

export interface FilmFacts {
  /** In seconds. The sound may go on when there is no picture any more. */
  readonly duration: number;
  readonly pictureEnd: number;
  readonly colors: readonly string[];
}

/** Of one film; it counts as long as the signature does. */
export interface PreviewSource {
  readonly signature: string;
  frame?: { atSec: number; png: Buffer } | undefined;
  film?: FilmFacts | undefined;
  /** Of a picture. */
  size?: Size | undefined;
}

export interface PreviewSources {
  /** The one of this signature, which is then the last to be forgotten. */
  use(key: string, signature: string): PreviewSource;
}

export interface ColorPreviewOptions {
  file: string;
  kind: 'image' | 'video';
  /** With the text of its table, where there is one. */
  effectiveColorSettings: JsonObject;
  previewCache: PreviewSource;
  mediaProbe: Pick<MediaProbeService, 'inspect'>;
  execute: RunDecoder;
}

/** Folders of the user alone: others may read what ffmpeg writes beside them. */
export const COLOR_PREVIEW = 'Quillion-color-preview-';
const MOST_SOURCES = 2;
const MAX_KEPT_FRAME_BYTES = 32 * 1024 ** 2;

export function createPreviewSources(): PreviewSources {
  const sources = new Map<string, PreviewSource>();
  return Object.freeze({
    use(key: string, signature: string) {
      const known = sources.get(key);
      const source = known?.signature === signature ? known : { signature };
      sources.delete(key);
      sources.set(key, source);
      if (sources.size > MOST_SOURCES) sources.delete(sources.keys().next().value!);
      return source;
    },
  });
}

/** Changes with the file, and with what the project says of it. */
export function previewSourceSignature(file: string, asset: ProjectAsset): string {
  const { dev, ino, size, mtimeMs, ctimeMs }: Stats = statSync(file);
  const { sha256, contentVersion, artifactPath } = asset;
  return JSON.stringify([dev, ino, size, mtimeMs, ctimeMs, sha256, contentVersion, artifactPath]);
}

export function renderColorPreview(options: ColorPreviewOptions): RenderPicture {
  const { file, kind, effectiveColorSettings, execute } = options;
  const settings = kind === 'image' ? withImageLook(effectiveColorSettings) : effectiveColorSettings;
  return (command, atSec, filter) =>
    inTemporaryFolder(COLOR_PREVIEW, async (folder) => {
      const [frame, cube] = [join(folder, 'frame.png'), join(folder, 'look.cube')];
      if (kind === 'video') await placeFrame(options, command, atSec, frame);
      const hasTable = settings.lutData !== undefined;
      if (hasTable) await writeFile(cube, validateCubeData(settings.lutData));
      const graph = colorAdjustImageGraph(settings, hasTable ? cube : undefined);
      const graded = `${graph};[imageout]${filter}[colorpreview]`;
      const input = ['-i', kind === 'video' ? frame : file];
      const picture = ['-filter_complex', graded, '-map', '[colorpreview]'];
      return execute(command, [...QUIET, ...input, ...picture, ...ONE_JPEG]);
    });
}

async function placeFrame(
  { file, previewCache, mediaProbe, execute }: ColorPreviewOptions,
  command: string,
  atSec: number,
  frame: string,
): Promise<void> {
  const kept = previewCache.frame;
  if (kept?.atSec === atSec) return writeFile(frame, kept.png);
  for (const time of [atSec, ...earlierFrameTimes(atSec, previewCache.film?.pictureEnd ?? 0)]) {
    await execute(command, frameExtractionArgs(time, { file, colors: previewCache.film?.colors }, frame));
    const found = await mediaProbe.inspect(frame, 'image').catch(() => undefined);
    if (found?.mimeType !== 'image/png') continue;
    const png = await readFile(frame);
    previewCache.frame = png.length <= MAX_KEPT_FRAME_BYTES ? { atSec, png } : undefined;
    return;
  }
  throw new Error('MEDIA_INSPECTION_FRAME_INVALID');
}
