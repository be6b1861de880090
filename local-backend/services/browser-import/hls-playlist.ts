// Films and sounds that a page streams in pieces: the pieces are fetched and put together.
import { open, readFile, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { validateRemoteUrl } from '../../network/remote-url.ts';

export const MAX_MANIFEST_BYTES = 256 * 1024;
const MAX_SEGMENT_SECONDS = 3600;

export type HlsPlaylist =
  { variant: string } | { segments: { uri: string; duration: number }[]; init?: string };

export interface HlsDownload {
  finalUrl: string;
}

export interface HlsRequest {
  /** The playlist, as it was downloaded. */
  manifest: string;
  downloaded: HlsDownload;
  targetPath: string;
  kind: 'audio' | 'video';
  download(url: string, targetPath: string, maxBytes?: number): Promise<HlsDownload>;
  execute(args: readonly string[]): Promise<unknown>;
  signal: AbortSignal;
}

const REFUSED_TAG = /^#EXT-X-(?:SESSION-KEY|BYTERANGE|DISCONTINUITY|I-FRAMES-ONLY|GAP)(?::|$)/;
const KEY_TAG = '#EXT-X-KEY:';
const NO_ENCRYPTION = /^#EXT-X-KEY:METHOD=NONE(?:,|$)/;
const VARIANT_TAG = '#EXT-X-STREAM-INF:';
const SEGMENT_TAG = '#EXTINF:';
const MAP_TAG = '#EXT-X-MAP:';

const unsupported = () => failure('BROWSER_IMPORT_HLS_UNSUPPORTED');

export function isHls(address: string, mimeType = ''): boolean {
  return isPlaylistAddress(address) || /(?:x-)?mpegurl$/i.test(mimeType);
}

export const isPlaylistAddress = (address: string): boolean =>
  /\.m3u8$/i.test(URL.parse(address)?.pathname ?? '');

/** A whole recording that anybody may play, or nothing. */
export function parseHls(text: string): HlsPlaylist {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  const isRefused = (line: string) =>
    REFUSED_TAG.test(line) || (line.startsWith(KEY_TAG) && !NO_ENCRYPTION.test(line));
  if (lines[0] !== '#EXTM3U' || lines.some(isRefused)) throw unsupported();
  const uriAfter = (index: number) => {
    const next = lines[index + 1];
    return next === undefined || next.startsWith('#') ? undefined : next;
  };

  const variants = lines.flatMap((line, index) => {
    const uri = line.startsWith(VARIANT_TAG) && !/[:,]AUDIO=/.test(line) ? uriAfter(index) : undefined;
    return uri ? [{ uri, bandwidth: Number(/[:,]BANDWIDTH=(\d+)/.exec(line)?.[1] ?? 0) }] : [];
  });
  // The smallest: an import is material to work with, not an archive.
  const [variant] = variants.toSorted((one, other) => one.bandwidth - other.bandwidth);
  if (variant) return { variant: variant.uri };

  const isWhole = lines.includes('#EXT-X-ENDLIST') && !lines.some((line) => line.startsWith(VARIANT_TAG));
  const first = lines.findIndex((line) => line.startsWith(SEGMENT_TAG));
  if (!isWhole || first < 0) throw unsupported();
  const segments = lines.flatMap((line, index) => {
    if (!line.startsWith(SEGMENT_TAG)) return [];
    const duration = Number(line.slice(SEGMENT_TAG.length).split(',', 1)[0]);
    const uri = uriAfter(index);
    if (!uri || !(duration > 0 && duration <= MAX_SEGMENT_SECONDS)) throw unsupported();
    return [{ uri, duration }];
  });
  const maps = lines.filter((line) => line.startsWith(MAP_TAG));
  if (maps.length === 0) return { segments };
  const init = /[:,]URI="([^"]+)"/.exec(maps[0]!)?.[1];
  const isUsable = maps.length === 1 && !maps[0]!.includes('BYTERANGE=') && lines.indexOf(maps[0]!) < first;
  if (!init || !isUsable) throw unsupported();
  return { segments, init };
}

/** Leaves one MP4 file at the target. */
export async function materializeHls(request: HlsRequest): Promise<void> {
  const { download, signal, kind } = request;
  const folder = dirname(request.targetPath);
  const own = (name: string) => join(folder, name);
  let base = request.downloaded.finalUrl;
  const resolved = (uri: string) => validateRemoteUrl(URL.parse(uri, base)?.href ?? uri).href;

  let playlist = parseHls(await manifestText(request.manifest));
  if ('variant' in playlist) {
    const variant = own('variant.m3u8');
    base = (await download(resolved(playlist.variant), variant, MAX_MANIFEST_BYTES)).finalUrl;
    playlist = parseHls(await manifestText(variant));
    if ('variant' in playlist) throw unsupported();
  }
  const { segments, init } = playlist;
  const fetchPiece = async (uri: string, name: string) => {
    signal.throwIfAborted();
    await download(resolved(uri), own(name));
    await requireMedia(own(name));
  };
  if (init) await fetchPiece(init, 'init.mp4');
  const names: string[] = [];
  for (const [index, { uri }] of segments.entries()) {
    const isAac = /\.aac$/i.test(new URL(resolved(uri)).pathname);
    const name = `segment-${index}${init ? '.m4s' : isAac ? '.aac' : '.ts'}`;
    await fetchPiece(uri, name);
    names.push(name);
  }
  const longest = Math.ceil(Math.max(...segments.map(({ duration }) => duration)));
  const local = [
    '#EXTM3U',
    '#EXT-X-VERSION:7',
    '#EXT-X-PLAYLIST-TYPE:VOD',
    `#EXT-X-TARGETDURATION:${longest}`,
    ...(init ? ['#EXT-X-MAP:URI="init.mp4"'] : []),
    ...segments.flatMap(({ duration }, index) => [`#EXTINF:${duration},`, names[index]]),
    '#EXT-X-ENDLIST',
  ];
  await writeFile(own('local.m3u8'), `${local.join('\n')}\n`, { flag: 'wx' });
  const streams = kind === 'audio' ? ['-map', '0:a:0'] : ['-map', '0:v:0', '-map', '0:a:0?'];
  await request.execute([
    ...['-hide_banner', '-loglevel', 'error', '-xerror', '-n', '-protocol_whitelist', 'file,pipe'],
    ...['-f', 'hls', '-i', own('local.m3u8'), ...streams, '-c', 'copy', '-bsf:a', RISING_TIMES],
    ...['-movflags', '+faststart', '-f', 'mp4'],
    request.targetPath,
  ]);
}

async function manifestText(path: string): Promise<string> {
  if ((await stat(path)).size > MAX_MANIFEST_BYTES) throw unsupported();
  return readFile(path, 'utf8');
}

/**
 * Where two pieces of a sound meet, times may stand still for a moment: that would count as damage. Twelve ticks of a stream are
 * more than one sample of any sound, by which an MP4 counts.
 */
const RISING_TIMES = 'setts=dts=max(DTS\\,PREV_OUTDTS+12):pts=max(PTS\\,PREV_OUTDTS+12)';

const PIECE_STARTS = [
  /^G/, // A transport stream.
  /^....(?:ftyp|styp|sidx|moof|emsg|prft|free|mdat)/s,
  /^ID3/,
  /^\xff[\xe0-\xff]/,
];

/** Another playlist in the place of a piece would have the transcoder read any file of this machine. */
async function requireMedia(path: string): Promise<void> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(8), 0, 8, 0);
    const start = buffer.toString('latin1', 0, bytesRead);
    if (!PIECE_STARTS.some((known) => known.test(start))) throw unsupported();
  } finally {
    await file.close();
  }
}
