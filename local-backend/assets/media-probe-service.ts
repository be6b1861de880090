// Tells what a media file is, and how long and how large.
import { stat } from 'node:fs/promises';
import { hasAvifBrand } from '../../config/contracts/media/made-anew.ts';
import type { MediaKind } from '../files/file-identity.ts';
import { type MediaToolOptions, resolveMediaBinaryCandidates } from '../processes/media-binaries.ts';
import { type ProbeReport, positive, readProbeReport, readStart } from './probe-report.ts';

/** What the bytes of a file justify. */
export interface MediaProbeInfo {
  extension: string;
  mimeType: string;
  mediaType: MediaKind;
  codec?: string;
  /** In seconds, of video and audio. */
  duration?: number;
  width?: number;
  height?: number;
}

export interface MediaProbeResult {
  duration: number;
  width?: number;
  height?: number;
  codec?: string;
  /** A song with a cover picture counts as video. */
  mediaType: 'video' | 'audio';
  /** The sound of a song whose only picture is its cover. */
  song?: { codec?: string };
  raw: Record<string, unknown>;
}

export interface MediaProbeOptions extends Omit<MediaToolOptions, 'configured'> {
  /** The programs to try; found anew at every call without it. */
  candidates?: readonly string[];
  /** A configured path. */
  ffprobe?: string;
}

export type MediaProbeService = ReturnType<typeof createMediaProbeService>;

type Format = readonly [extension: string, mimeType: string];

const KINDS: readonly MediaKind[] = ['image', 'video', 'audio'];
/**
 * One read of this size serves the PNG shortcut as well as the AVIF, QuickTime and WebM checks.
 */
const HEADER_BYTES = 4096;
/**
 * Signature, chunk length 13 and chunk name take 8 + 4 + 4 = 16 bytes, so the width starts at byte
 * 16 and the height at byte 20.
 */
const PNG_START = '\x89PNG\r\n\x1a\n\0\0\0\rIHDR';
const AVIF: Format = ['.avif', 'image/avif'];
/**
 * The keys are ffprobe's codec names, which is why a JPEG is found under mjpeg. Undefined is
 * allowed as a key so that a report without a picture can be looked up and finds nothing.
 */
const STILL_IMAGES: ReadonlyMap<string | undefined, Format> = new Map([
  ['png', ['.png', 'image/png']],
  ['mjpeg', ['.jpg', 'image/jpeg']],
  ['webp', ['.webp', 'image/webp']],
  ['gif', ['.gif', 'image/gif']],
  ['bmp', ['.bmp', 'image/bmp']],
]);

export function createMediaProbeService(given: MediaProbeOptions | string = {}) {
  // A bare string is the configured ffprobe path; what is left in tools goes on to the search for
  // programs.
  const { candidates, ffprobe, ...tools } = typeof given === 'string' ? { ffprobe: given } : given;

  /** The answer of the first program that has one; otherwise the last failure. */
  async function probed<Answer>(
    file: string,
    answer: (report: ProbeReport) => Answer | Promise<Answer>,
  ): Promise<Answer> {
    if (!(await stat(file)).isFile()) throw new Error('media_probe_file_invalid');
    const commands = candidates ?? resolveMediaBinaryCandidates('ffprobe', { ...tools, configured: ffprobe });
    // Thrown as it stands when the list of commands is empty.
    let failure: unknown = new Error('ffprobe_unavailable');
    for (const command of commands) {
      try {
        // The await has to stay inside the try: without it, a rejected answer would leave the loop
        // instead of leading to the next program.
        return await answer(await readProbeReport(command, file));
      } catch (error) {
        failure = error;
      }
    }
    throw failure;
  }

  return Object.freeze({
    async inspect(file: string, kind?: MediaKind): Promise<MediaProbeInfo> {
      if (kind !== undefined && !KINDS.includes(kind)) throw new Error('generated_media_kind_unsupported');
      // A file that can't be read gives an empty header here, which is no PNG, so the error comes
      // from probed instead.
      const header = await readStart(file, HEADER_BYTES).catch(() => Buffer.alloc(0));
      const picture = kind === undefined || kind === 'image' ? pngInfo(header) : undefined;
      // The report is handed through unjudged, so a mismatch thrown by inspected ends the call at
      // once. In probe, measured runs within the loop, and its refusal lets the next program try.
      return picture ?? inspected(await probed(file, (found) => found), header, kind);
    },
    probe: (file: string): Promise<MediaProbeResult> => probed(file, measured),
  });
}

/**
 * A PNG, which every picture tool makes, has its size in its first bytes; ffprobe would decode it all. One with a camera's
 * notes may be turned, so it goes the long way.
 */
function pngInfo(header: Buffer): MediaProbeInfo | undefined {
  // A full header with neither IDAT nor eXIf leaves open what follows, so only a shorter one may
  // lack IDAT.
  const isPlain =
    header.toString('latin1', 0, 16) === PNG_START &&
    !header.includes('eXIf') &&
    (header.includes('IDAT') || header.length < HEADER_BYTES);
  const [width, height] =
    isPlain && header.length > 24 ? [header.readUInt32BE(16), header.readUInt32BE(20)] : [];
  // Stops a file that isn't plain, whose sizes are undefined, and also a PNG that states a size of
  // 0.
  if (!width || !height) return undefined;
  return { extension: '.png', mimeType: 'image/png', mediaType: 'image', codec: 'png', width, height };
}

function measured({ raw, duration, video, audio, showsOnlyCover }: ProbeReport): MediaProbeResult {
  // Either stream will do, but without a positive duration there is no result, so the assertion on
  // the next line holds.
  if (!(video || audio) || positive(duration) === undefined) throw new Error('media_probe_stream_invalid');
  const { codec, width, height } = (video ?? audio)!;
  return {
    duration,
    ...(width && { width }),
    ...(height && { height }),
    ...(codec && { codec }),
    mediaType: video ? 'video' : 'audio',
    ...(showsOnlyCover && { song: { codec: audio?.codec } }),
    raw,
  };
}

function inspected(report: ProbeReport, header: Buffer, asked?: MediaKind): MediaProbeInfo {
  const { audio, duration } = report;
  // A song that shows its cover is no film.
  const video = report.showsOnlyCover ? undefined : report.video;
  const still = stillFormat(report, header);
  // Without a kind asked for, no picture means audio, a known still format means image, and all
  // else is video.
  const mediaType = asked ?? (!video ? 'audio' : still ? 'image' : 'video');
  const { width, height } = video ?? {};
  // Audio must come without a moving picture; an image or video needs both sides to be known and
  // not 0.
  const fits = mediaType === 'audio' ? audio && !video : width && height;
  if (!fits) throw new Error('generated_media_kind_mismatch');
  if (mediaType !== 'image' && positive(duration) === undefined)
    throw new Error('media_probe_stream_invalid');
  const format = mediaType === 'image' ? still : containerFormat(report.container, mediaType, header);
  if (!format) throw new Error('generated_media_format_unsupported');
  const [extension, mimeType] = format;
  // The container can contradict the kind: sound alone in a QuickTime file gets video/quicktime,
  // which doesn't start with audio/ and is refused.
  if (!mimeType.startsWith(`${mediaType}/`)) throw new Error('generated_media_kind_mismatch');
  const codec = (video ?? audio)?.codec;
  return {
    extension,
    mimeType,
    mediaType,
    ...(codec && { codec }),
    ...(mediaType !== 'image' && { duration }),
    ...(video && { width, height }),
  };
}

function stillFormat({ container, video }: ProbeReport, header: Buffer): Format | undefined {
  // AV1 is the codec of AVIF pictures and of films alike, so the brand in the header decides.
  if (video?.codec === 'av1') return hasAvifBrand(header) ? AVIF : undefined;
  // The codec alone isn't enough: a film can be mjpeg too, and its container keeps it from being
  // taken for a JPEG.
  return /pipe|image2|gif/.test(container) ? STILL_IMAGES.get(video?.codec) : undefined;
}

function containerFormat(name: string, kind: 'video' | 'audio', header: Buffer): Format | undefined {
  const isAudio = kind === 'audio';
  if (name === 'wav') return ['.wav', 'audio/wav'];
  if (name === 'mp3') return ['.mp3', 'audio/mpeg'];
  if (name === 'ogg') return ['.ogg', `${kind}/ogg`];
  if (name === 'flac') return ['.flac', 'audio/flac'];
  if (/mov|mp4/.test(name)) {
    // Bytes 4 to 11 hold the box name ftyp and the main brand; QuickTime's brand is padded with
    // two spaces.
    if (header.toString('latin1', 4, 12) === 'ftypqt  ') return ['.mov', 'video/quicktime'];
    return isAudio ? ['.m4a', 'audio/mp4'] : ['.mp4', 'video/mp4'];
  }
  if (!name.includes('matroska')) return undefined;
  // ffprobe has one name for Matroska and WebM, so the document type written in the header tells
  // them apart.
  return header.includes('webm') ? ['.webm', `${kind}/webm`] : ['.mkv', `${kind}/x-matroska`];
}
