// Phones and cameras bring files that no page can show or play. On their way into a project they become what pages can, and every road
// into a project leads through here.
import { readdirSync } from 'node:fs';
import { readFile, rename, writeFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { basename, extname, join } from 'node:path';
import { isNonEmptyText, listOf, objectOf } from '../../config/contracts/json-values.ts';
import { HEAD_BYTES, isHeicPhoto, kindMadeAnew } from '../../config/contracts/media/made-anew.ts';
import { removeAbandonedFiles, removeAbandonedFolder } from '../files/abandoned-folder.ts';
import { discardFile } from '../files/atomic-file.ts';
import { isAccessError, isDiskFull } from '../files/error-code.ts';
import { identifyMediaFile } from '../files/file-identity.ts';
import { hashInBlocks } from '../files/metered-copy.ts';
import { isFile } from '../files/path-facts.ts';
import { privateTemporaryFolder } from '../files/private-temporary-folder.ts';
import { inTemporaryFolder } from '../files/temporary-folder.ts';
import { runCaptured } from '../processes/captured-run.ts';
import { resolveMediaBinary } from '../processes/media-binaries.ts';
import { withSingleFiles } from '../processes/single-file.ts';
import { isEndlessDrawing } from './endless-drawing.ts';
import { filmColors } from './film-colors.ts';
import { H264, inFilmForm } from './h264-film.ts';
import { writeJpegOfHeic } from './heic-jpeg.ts';
import { MIME_BY_EXTENSION } from './media-types.ts';
import { hasFurtherPages, scanTurn } from './photo-turn.ts';
import { type ProbeReport, positive, readProbeReport, readStart } from './probe-report.ts';

export interface ShownMedium {
  /** There for some minutes. */
  path: string;
  /** With its dot. */
  extension: string;
  mimeType: string;
}

interface Recipe {
  extension: string;
  write(source: string, output: string, folder: string): Promise<void>;
}

const TIMEOUT_MS = 15 * 60_000;
const MAX_OUTPUT_BYTES = 1024 ** 2;
/** Nobody waits for a longer film to be written anew: it comes in as it is. */
const LONGEST_SECONDS = 10 * 60;
/** An import that somebody's edit has overtaken begins anew, with the same files. */
const KEPT_MS = 5 * 60_000;
/** Only some of them hold a sound that pages don't know. */
const OFTEN_PLAYED = /\.m4a$/i;
const TIFF = /^(?:II\*\0|MM\0\*)/;
const DRAWING = /\.svg$/i;
const CALLED_HEIC = /\.(?:hei[cf]|hif)$/i;
/** In bytes. With less, nothing was whole. */
const LEAST_ROOM = 1024 ** 2;
const FOLDER = 'fabrio-shown-media';
const KEPT = /^[0-9a-f]{64}\.\w+$/;
const WORK = 'work-';

/** Each takes several processors for a part of its time; but no photo waits for the end of a long film. */
const MOST_AT_ONCE = Math.max(2, Math.floor(availableParallelism() / 2));
const waiting: (() => void)[] = [];
let working = 0;
const kept = new Set<string>();
let removal: NodeJS.Timeout | undefined;

/** Nothing for what pages can show, or can't be made so. A photo that can't be read is refused: nobody could do anything with it. */
export async function shownMedium(source: string, name = basename(source)): Promise<ShownMedium | undefined> {
  if (DRAWING.test(name)) {
    if (isEndlessDrawing(await readFile(source, 'utf8'))) throw new Error('asset_import_drawing_endless');
    return undefined;
  }
  const isHeic = isHeicPhoto(await readStart(source, HEAD_BYTES));
  if (!isHeic && !kindMadeAnew(name) && !OFTEN_PLAYED.test(name)) return undefined;
  // Many a photo is only called so.
  const known = kindMadeAnew(name) === 'image' ? identifyMediaFile(source, 'image') : undefined;
  if (!isHeic && known?.kind === 'image') return { path: source, ...known };
  return inTurn(async () => {
    try {
      const recipe = isHeic ? HEIC : await recipeFor(source, name);
      if (!recipe) return undefined;
      const { extension } = recipe;
      return { path: await made(source, recipe), extension, mimeType: MIME_BY_EXTENSION.get(extension)! };
    } catch (cause) {
      if (!isHeic && !CALLED_HEIC.test(name) && !isDiskFull(cause)) return undefined;
      throw isAccessError(cause) ? cause : new Error('asset_import_photo_unreadable', { cause });
    }
  });
}

/** Files that come together are taken together: what was made of the first waits for the last, which may be a long film. */
async function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  clearTimeout(removal);
  if (working < MOST_AT_ONCE) working += 1;
  else await new Promise<void>((begin) => waiting.push(begin));
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else working -= 1;
    if (working === 0) removal = setTimeout(removeKept, KEPT_MS).unref();
  }
}

function removeKept(): void {
  for (const path of kept) discardFile(path);
  kept.clear();
}

/** Whoever ends the application soon after an import, or in the middle of one, leaves films and photos behind. */
export function removeAbandonedMedia(): void {
  try {
    const folder = privateTemporaryFolder(FOLDER);
    removeAbandonedFiles(folder, KEPT);
    for (const name of readdirSync(folder)) {
      if (name.startsWith(WORK)) removeAbandonedFolder(join(folder, name));
    }
  } catch {
    // Nothing can be written there: no matter of who opens a project.
  }
}

/** What somebody called the file before; with the right ending. */
export const shownName = (name: string, { extension }: ShownMedium): string =>
  kindMadeAnew(name) || OFTEN_PLAYED.test(name)
    ? name.slice(0, name.length - extname(name).length) + extension
    : name;

async function made(source: string, { extension, write }: Recipe): Promise<string> {
  const folder = privateTemporaryFolder(FOLDER);
  const { sha256 } = await hashInBlocks(source);
  const path = join(folder, `${sha256}${extension}`);
  kept.add(path);
  if (!isFile(path)) {
    await inTemporaryFolder(join(basename(folder), WORK), async (work) => {
      const output = join(work, `shown${extension}`);
      await write(source, output, work).catch(async (error) => {
        await requireRoom(work);
        throw error;
      });
      await rename(output, path);
    });
  }
  return path;
}

/** A program that has failed doesn't say so in one way: whoever writes here now is told by the system. */
const requireRoom = (folder: string): Promise<void> =>
  writeFile(join(folder, 'room'), Buffer.alloc(LEAST_ROOM));

const HEIC: Recipe = { extension: '.jpg', write: writeJpegOfHeic };

const byFfmpeg = (extension: string, ...args: string[]): Recipe => readByFfmpeg([], extension, args);

const readByFfmpeg = (reading: string[], extension: string, args: string[]): Recipe => ({
  extension,
  async write(source, output) {
    const { exit, stderr, endedBy } = await runCaptured(
      resolveMediaBinary('ffmpeg'),
      withSingleFiles(['-v', 'error', ...reading, '-i', source, ...args, output]),
      { timeout: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES },
    );
    // Of a picture that it doesn't know it writes a black one.
    const isWhole = exit.code === 0 && !endedBy && (extension !== '.png' || stderr === '');
    if (!isWhole) throw new Error('nothing whole was written', { cause: exit.error ?? stderr });
  },
});

async function recipeFor(source: string, name: string): Promise<Recipe | undefined> {
  const report = await readProbeReport(resolveMediaBinary('ffprobe'), source);
  const kind = kindMadeAnew(name);
  if (kind === 'image') return pictureRecipe(source);
  return kind === 'video' ? filmRecipe(report) : soundRecipe(report, kind === undefined);
}

async function pictureRecipe(source: string): Promise<Recipe | undefined> {
  const isScan = TIFF.test((await readStart(source, 4)).toString('latin1'));
  const scan = isScan ? await readFile(source) : undefined;
  // All but the first page would be lost.
  if (scan && hasFurtherPages(scan)) return undefined;
  const filters = [...(scan ? scanTurn(scan) : []), 'format=rgb24|rgba|gray|ya8'].join();
  const picture = ['-map', '0:v:0', '-vf', filters, '-frames:v', '1'];
  return readByFfmpeg(scan ? ['-noautorotate'] : [], '.png', picture);
}

/** Nothing is lost: what pages know stays as it is, and all else is written whole. */
function soundRecipe({ audio }: ProbeReport, isPlayedMostly: boolean): Recipe | undefined {
  const codec = audio?.codec;
  if (!isNonEmptyText(codec) || (isPlayedMostly && codec !== 'alac')) return undefined;
  const sound = ['-map', '0:a:0'];
  if (codec === 'aac') return byFfmpeg('.m4a', ...sound, '-c:a', 'copy');
  if (codec === 'opus') return byFfmpeg('.ogg', ...sound, '-c:a', 'copy');
  return byFfmpeg('.flac', ...sound, '-c:a', 'flac');
}

function filmRecipe(report: ProbeReport): Recipe | undefined {
  const { raw, video, audio, duration } = report;
  const isKnown = video?.codec === 'h264';
  if (!video || (!isKnown && !(duration <= LONGEST_SECONDS))) return undefined;
  // Many cameras record the sound all around them.
  const heard = listOf(raw.streams)
    .map(objectOf)
    .find(({ codec_type }) => codec_type === 'audio');
  const channels = Math.max(2, positive(heard?.channels) ?? 0);
  const onScreen = [...filmColors(report), inFilmForm(video)].join();
  return byFfmpeg(
    '.mp4',
    // Unless it is named, ffmpeg leaves out when the film was taken.
    ...['-map', '0:v:0', '-map', '0:a:0?', '-map_metadata', '0', '-movflags', '+faststart'],
    ...(isKnown ? ['-c:v', 'copy'] : ['-vf', onScreen, ...H264]),
    ...(audio?.codec === 'aac' ? ['-c:a', 'copy'] : ['-c:a', 'aac', '-b:a', `${96 * channels}k`]),
  );
}
