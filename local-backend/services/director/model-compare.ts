// Compares a picture of the stage with a reference of the project. Both are files of the project, reached through no link.
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { requireProjectId } from '../../../config/contracts/identifiers.ts';
import { isTextUpTo, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { DirectorComparisonMetrics } from '../../../config/contracts/media/director-snapshots.ts';
import {
  COMPARED_BYTES,
  COMPARED_SIDE,
  comparePixels,
} from '../../../config/contracts/plugins/director/picture-comparison.ts';
import { isPlaylistFile } from '../../assets/probe-report.ts';
import { isInside } from '../../files/contained-path.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { resolveMediaBinaryCandidates } from '../../processes/media-binaries.ts';

/**
 * Only what the staging service could have put there, with either kind of slash:
 * `.vesk/.tmp/uploads/capture-a-f0.jpg` passes, `tall.jpg` doesn't.
 */
const RENDER = /^\.vesk[\\/]\.tmp[\\/]uploads[\\/]capture-[A-Za-z0-9_-]+-f\d+\.jpg$/;
/**
 * A drive letter or a leading slash: paths that don't start at the project.
 */
const ELSEWHERE = /^(?:[a-z]:|[\\/])/i;
const LONGEST_PATH = 320;
const BYTES = { least: 4, most: 32 * 1024 ** 2 };
const TIMEOUT_MS = 30_000;
const SHOWN_ERROR = 500;
/**
 * Fits the whole picture into the square without stretching it and fills the rest with white: one
 * of 200 by 100 takes the full width and half the height. Both pictures thus have the same number
 * of pixels.
 */
const SCALED = `scale=${COMPARED_SIDE}:${COMPARED_SIDE}:force_original_aspect_ratio=decrease,pad=${COMPARED_SIDE}:${COMPARED_SIDE}:(ow-iw)/2:(oh-ih)/2:white`;

export function createDirectorModelCompareService({
  projectsRoot,
  ffmpegCandidates = resolveMediaBinaryCandidates('ffmpeg'),
}: {
  projectsRoot: string;
  ffmpegCandidates?: readonly string[];
}) {
  return Object.freeze({
    async compare({ projectId, renderPath, referencePath }: JsonObject): Promise<DirectorComparisonMetrics> {
      const project = join(projectsRoot, requireProjectId(projectId));
      if (typeof renderPath !== 'string' || !RENDER.test(renderPath)) {
        throw failure('INVALID_RENDER_ARTIFACT');
      }
      // One after the other, so a bad render is told before a bad reference.
      const [render, reference] = [
        await pictureIn(project, renderPath),
        await pictureIn(project, referencePath),
      ];
      // Stands only if there is no candidate at all; otherwise the error of the last one is
      // thrown.
      let last: unknown = failure('COMPARE_AUTHORITY_NOT_READY');
      for (const ffmpeg of ffmpegCandidates) {
        try {
          // A failure of the comparison itself also moves on to the next candidate.
          return comparePixels(...(await Promise.all([decode(ffmpeg, render), decode(ffmpeg, reference)])));
        } catch (error) {
          last = error;
        }
      }
      throw last;
    },
  });
}

async function pictureIn(project: string, given: unknown): Promise<string> {
  const invalid = () => failure('INVALID_PATH');
  if (!isTextUpTo(given, LONGEST_PATH) || ELSEWHERE.test(given) || !/\.jpe?g$/i.test(given)) throw invalid();
  const segments = given.split(/[\\/]+/);
  if (segments.includes('..')) throw invalid();
  let path = project;
  // Every step of the way is looked at, not only the file: a linked folder would lead out of the
  // project just as well. A missing part throws the file system's own error.
  for (const segment of segments) {
    path = join(path, segment);
    if ((await lstat(path)).isSymbolicLink()) throw invalid();
  }
  const file = await lstat(path);
  const isSound =
    isInside(project, path) && file.isFile() && file.size >= BYTES.least && file.size <= BYTES.most;
  // ffmpeg goes by content, not by the ending, and would open the files that a playlist names.
  if (!isSound || (await isPlaylistFile(path))) throw invalid();
  return path;
}

async function decode(ffmpeg: string, path: string): Promise<Uint8Array> {
  const picture = ['-v', 'error', '-i', path, '-vf', SCALED, '-frames:v', '1'];
  // One raw picture is expected, three bytes to a pixel, with a little room above it.
  const { stdout, stderr, exit, endedBy } = await runCaptured(
    ffmpeg,
    [...picture, '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'],
    { timeout: TIMEOUT_MS, maxBytes: COMPARED_BYTES + 4096 },
  );
  if (exit.code === 0 && !endedBy) return stdout;
  // The end of a long message is kept, where ffmpeg usually says what stopped it.
  const reason = stderr.trim() || endedBy || (exit.error ? failureOf(exit.error).code : '');
  throw new Error(`COMPARE_DECODE_FAILED:${reason.slice(-SHOWN_ERROR)}`);
}
