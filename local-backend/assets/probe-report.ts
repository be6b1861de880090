// What ffprobe tells of a file: its container, its streams, and how the picture is turned when it is shown.
import { open } from 'node:fs/promises';
import { isObject, type JsonObject, listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { runCaptured } from '../processes/captured-run.ts';
import { ONLY_MEDIA, singleFile } from '../processes/single-file.ts';
import { liesOnItsSide, photoTurn } from './photo-turn.ts';

export interface ProbeReport {
  /** As it was printed, except for a duration that had to be measured. */
  raw: JsonObject;
  container: string;
  /** In seconds; not a number when the file does not tell. */
  duration: number;
  video?: ProbedStream;
  audio?: ProbedStream;
  /** Whether it is a song, and all that there is to see its cover. */
  showsOnlyCover: boolean;
}

export interface ProbedStream {
  codec?: string;
  /** As people see it: a quarter turn is counted in. */
  width?: number;
  height?: number;
}

const TIMEOUT_MS = 30_000;
const MAX_OUTPUT_BYTES = 4 * 1024 ** 2;
/** What tells how a photo is turned stands there. */
export const HEADER_BYTES = 64 * 1024;
const PROBED_BYTES = 1024 ** 2;
const TAG_HEADER_BYTES = 10;
const PLAYLIST = /^(?:\xef\xbb\xbf)?\s*(?:#EXTM3U|ffconcat)|^[^\0]*<(?:MPD|CompositionPlaylist)/i;
/** Names of tones, and when they are heard: ffmpeg plays that, without an end if it has none, until the disk is full. */
const SCORE =
  /^(?=(?:\s|[#-][^\n]*\n)*(?:[\w-]+:\s|NOW|\+?\d\d?:\d\d))(?=(?:.*\n)?[ \t]*[\w-]+:\s)(?:.*\n)?[ \t]*(?:NOW|\+?\d\d?:\d\d)/s;
/** So it does with programs for the sound chips of old consoles. */
const CHIP_PROGRAM = /^(?:ZXAY|GBS.|GYMX|HESM|KSCC|KSSX|NESM|NSFE|SAP\r|SNES|Vgm )/;
const MARKS = [PLAYLIST, SCORE, CHIP_PROGRAM];
const LONGEST_MARK = '<CompositionPlaylist'.length;
/** ffmpeg knows it by its name alone and runs what stands in it. */
const SCRIPT = /\.avs$/i;
const ENTRIES =
  'format=duration,format_name:stream=codec_type,codec_name,width,height,color_range,color_space,color_transfer,channels,duration:stream_disposition=attached_pic:stream_side_data=rotation:stream_tags=DURATION';

export async function readProbeReport(command: string, file: string): Promise<ProbeReport> {
  if (await isPlaylistFile(file)) throw new Error('media_probe_stream_invalid');
  // Only a decoded frame tells how a camera held a photo. Other files are spared the decoding.
  const header = await readStart(file, HEADER_BYTES);
  const frame = mayBeTurnedPhoto(header) ? ['-read_intervals', '%+#1'] : [];
  const entries = frame.length > 0 ? `${ENTRIES}:frame_side_data=rotation` : ENTRIES;
  const { stdout, stderr, exit, endedBy } = await runCaptured(
    command,
    ['-v', 'error', ...frame, '-show_entries', entries, '-of', 'json', ...ONLY_MEDIA, singleFile(file)],
    { timeout: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES },
  );
  if (exit.code !== 0 || endedBy) {
    const reason = exit.error?.message ?? `${command} ended: ${endedBy ?? exit.signal ?? exit.code}`;
    throw new Error(`ffprobe_failed:${stderr.trim() || reason}`);
  }
  const raw = objectOf(JSON.parse(stdout.toString('utf8')));
  const format = objectOf(raw.format);
  const container = String(format.format_name ?? '');
  if (/matroska|webm/.test(container) && (format.duration ?? 'N/A') === 'N/A') {
    // What a browser records has no duration.
    format.duration = await packetTimeline(command, file);
  }
  const streams = listOf(raw.streams).filter(isObject);
  const turned = isTurned(listOf(raw.frames)[0]) || liesOnItsSide(photoTurn(header));
  const first = (type: string) => {
    const stream = streams.find(({ codec_type }) => codec_type === type);
    return stream && probedStream(stream, turned);
  };
  const [video, audio] = [first('video'), first('audio')];
  const isMoving = ({ codec_type, disposition }: JsonObject) =>
    codec_type === 'video' && objectOf(disposition).attached_pic !== 1;
  return {
    raw,
    container,
    duration: Number(format.duration),
    ...(video && { video }),
    ...(audio && { audio }),
    showsOnlyCover: audio !== undefined && video !== undefined && !streams.some(isMoving),
  };
}

function probedStream(stream: JsonObject, isFrameTurned: boolean): ProbedStream {
  const sides = [positive(stream.width), positive(stream.height)];
  const [width, height] = isFrameTurned || isTurned(stream) ? sides.reverse() : sides;
  return {
    ...(typeof stream.codec_name === 'string' && { codec: stream.codec_name }),
    ...(width && { width }),
    ...(height && { height }),
  };
}

/** Whether it lies on its side in the file. */
export function isTurned(holder: unknown): boolean {
  return listOf(objectOf(holder).side_data_list).some(
    (data) => Math.abs(Number(objectOf(data).rotation)) % 180 === 90,
  );
}

/** From the first packet to the end of the last one. Reads the whole file. */
async function packetTimeline(command: string, file: string): Promise<number> {
  const { stdout, exit, endedBy } = await runCaptured(
    command,
    [
      '-v',
      'error',
      '-show_entries',
      'packet=pts_time,duration_time',
      '-of',
      'csv=p=0',
      ...ONLY_MEDIA,
      singleFile(file),
    ],
    { timeout: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES },
  );
  if (exit.code !== 0 || endedBy) throw new Error('media_probe_packet_scan_failed');
  let [start, end] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const line of stdout.toString('utf8').split(/\r?\n/)) {
    const [stamp = '', length] = line.split(',');
    const time = stamp.trim() === '' ? Number.NaN : Number(stamp);
    if (!(time >= 0)) continue;
    start = Math.min(start, time);
    end = Math.max(end, time + (positive(length) ?? 0));
  }
  if (!(end - start > 0)) throw new Error('media_probe_stream_invalid');
  return end - start;
}

function mayBeTurnedPhoto(bytes: Buffer): boolean {
  const header = bytes.toString('latin1');
  const isPicture = /^(?:\xff\xd8\xff|\x89PNG|RIFF....WEBP)/s.test(header);
  return isPicture && (/exif/i.test(header) || header.startsWith('RIFF'));
}

/**
 * Whether a file holds no picture or sound, but says what to play, whatever it is called: ffmpeg would follow it to any file of this
 * machine, or make tones without an end. So no such file may reach it.
 */
export async function isPlaylistFile(file: string): Promise<boolean> {
  if (SCRIPT.test(file)) return true;
  const header = await readStart(file, HEADER_BYTES);
  // ffmpeg looks that far into a text, and past the tags of a song: a playlist could hide in both places.
  const mayHide = header.length === HEADER_BYTES && (hasTags(header) || !header.includes(0));
  const start = mayHide ? await readStart(file, PROBED_BYTES) : header;
  const places = [0, ...endsOfTags(start)];
  // Each up to the next: a file may be made of nothing but tags.
  const textAt = (at: number, index: number) =>
    start.toString('latin1', at, (places[index + 1] ?? start.length) + LONGEST_MARK);
  return places.some((at, index) => MARKS.some((mark) => mark.test(textAt(at, index))));
}

const hasTags = (bytes: Buffer, at = 0): boolean => bytes.toString('latin1', at, at + 3) === 'ID3';

/** Each of them: of tags that are too long, or follow others, ffmpeg takes the words for those of the file. */
function endsOfTags(bytes: Buffer): number[] {
  const ends: number[] = [];
  let end = 0;
  while (hasTags(bytes, end) && end + TAG_HEADER_BYTES <= bytes.length) {
    const hasFooter = (bytes[end + 5]! & 0x10) !== 0;
    const size = bytes.subarray(end + 6, end + 10).reduce((sum, byte) => sum * 128 + (byte & 127), 0);
    end += TAG_HEADER_BYTES + size + (hasFooter ? TAG_HEADER_BYTES : 0);
    ends.push(end);
  }
  return ends;
}

/** The first bytes of a file; fewer when it ends before. */
export async function readStart(path: string, length: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

export function positive(value: unknown): number | undefined {
  const number = Number(value);
  return Number.isFinite(number) && number > 0 ? number : undefined;
}

const CLOCK = /^(\d+):(\d\d):(\d\d(?:\.\d+)?)$/;

/** In seconds. The sound of a film may go on; not every file tells. */
export function pictureEndOf({ raw, duration }: Pick<ProbeReport, 'raw' | 'duration'>): number {
  const picture = listOf(raw.streams)
    .map(objectOf)
    .find(({ codec_type }) => codec_type === 'video');
  // Matroska and WebM tell it as a time of day.
  const [, hours, minutes, seconds] = CLOCK.exec(textOf(objectOf(picture?.tags).DURATION)) ?? [];
  const tagged = Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);
  return positive(picture?.duration) ?? positive(tagged) ?? duration;
}

/** "video", "audio", "subtitle" and the like, in their order. */
export const streamKinds = ({ raw }: Pick<ProbeReport, 'raw'>): string[] =>
  listOf(raw.streams).map((stream) => textOf(objectOf(stream).codec_type));
