// Fetches the medium of a request into a folder of its own, and makes one whole file of it.
import { join } from 'node:path';
import type {
  BrowserImportProgress,
  BrowserImportRequest,
} from '../../../config/contracts/browser-import.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { identifyVexloVideoLink } from '../../../config/contracts/media/vexlo-video-input.ts';
import type { MediaProbeInfo, MediaProbeService } from '../../assets/media-probe-service.ts';
import { renameWithSharingRetry } from '../../files/atomic-file.ts';
import { type MediaKind, validateDownloadedMedia } from '../../files/file-identity.ts';
import { resolvePublicVideoRuntime } from '../../media/public-video/public-video-runtime.ts';
import type { ResolvePublicVideoSource } from '../../media/public-video/public-video-source.ts';
import { executeMediaTransform } from '../../media/tools/transcoder.ts';
import type { downloadRemoteMedia, RemoteMedia } from '../../network/remote-media-download.ts';
import { isHls, isPlaylistAddress, MAX_MANIFEST_BYTES, materializeHls } from './hls-playlist.ts';
import { platformAccess } from './platform-access.ts';

export interface ImportMediaTools {
  download: typeof downloadRemoteMedia;
  mediaProbe: Pick<MediaProbeService, 'inspect'>;
  resolveVideo: ResolvePublicVideoSource;
  resourceRoot: string;
  /** Holds what was fetched for the user. */
  toolRoot: string;
}

export interface ImportRun {
  folder: string;
  signal: AbortSignal;
  report(progress: BrowserImportProgress): void;
}

export interface ImportedMedia {
  path: string;
  info: MediaProbeInfo;
  /** The address that the content came from. */
  finalUrl: string;
}

/** A player may say that a film is a little shorter than it is. */
const CLIP_TOLERANCE_SECONDS = 0.25;

export async function fetchImportMedia(
  request: BrowserImportRequest,
  { folder, signal, report }: ImportRun,
  { download, mediaProbe, resolveVideo, resourceRoot, toolRoot }: ImportMediaTools,
): Promise<ImportedMedia> {
  const kind = request.kind as MediaKind;
  const mediaUrl = request.mediaUrl!;
  const isStreamable = kind !== 'image';
  const working = join(folder, 'download.part');
  let receivedBytes = 0;
  report({ stage: 'preparing', receivedBytes });

  const link = mediaUrl === request.sourceUrl ? identifyVexloVideoLink(mediaUrl) : undefined;
  const isPage = kind === 'video' && link?.kind === 'platform' && link.platform === 'youtube';
  // Where picture and sound come apart, the sound has an address of its own.
  const [firstUrl = mediaUrl, audioUrl] = isPage
    ? await resolveVideo(link, resolvePublicVideoRuntime(resourceRoot, undefined, { toolRoot }), {
        cwd: folder,
        signal,
        complete: true,
      })
    : [];
  const isPlaylist = isStreamable && isPlaylistAddress(firstUrl);
  let isMultiPart = audioUrl !== undefined || isPlaylist;

  const fetchPart = async (url: string, targetPath: string, maxBytes?: number): Promise<RemoteMedia> => {
    report({ stage: 'downloading', receivedBytes });
    let most = 0;
    const fetched = await download({
      url,
      targetPath,
      maxBytes: maxBytes ?? Number.POSITIVE_INFINITY,
      signal,
      inactivityOnly: true,
      ...platformAccess(request.sourceUrl, url),
      onProgress(progress) {
        most = Math.max(most, progress.receivedBytes);
        if (isStreamable && isHls(url, progress.mimeType)) isMultiPart = true;
        const { totalBytes } = progress;
        report({
          stage: 'downloading',
          receivedBytes: receivedBytes + most,
          ...(totalBytes && !isMultiPart && { totalBytes }),
        });
      },
    });
    receivedBytes += fetched.size;
    return fetched;
  };
  const execute = (args: readonly string[]) => {
    report({ stage: 'processing', receivedBytes });
    return executeMediaTransform(args, { resourcesRoot: resourceRoot, signal });
  };

  const first = await fetchPart(firstUrl, working, isPlaylist ? MAX_MANIFEST_BYTES : undefined);
  if (audioUrl !== undefined) {
    validateDownloadedMedia(working, 'video');
    const [picture, sound] = [join(folder, 'video.mp4'), join(folder, 'audio.m4a')];
    await renameWithSharingRetry(working, picture);
    await fetchPart(audioUrl, sound);
    validateDownloadedMedia(sound, 'audio');
    await execute([
      ...['-v', 'error', '-i', picture, '-i', sound, '-map', '0:v:0', '-map', '1:a:0', '-c', 'copy'],
      ...['-movflags', '+faststart', '-f', 'mp4', working],
    ]);
  } else if (kind !== 'image' && (isPlaylist || isHls(first.finalUrl, first.mimeType))) {
    const manifest = join(folder, 'manifest.m3u8');
    await renameWithSharingRetry(working, manifest);
    await materializeHls({
      manifest,
      downloaded: first,
      targetPath: working,
      kind,
      download: fetchPart,
      execute,
      signal,
    });
  } else if (!mimeMatchesKind(first.mimeType, kind)) {
    throw failure('BROWSER_IMPORT_MEDIA_TYPE_MISMATCH');
  }

  report({ stage: 'processing', receivedBytes });
  signal.throwIfAborted();
  const inspect = async () => {
    validateDownloadedMedia(working, kind);
    return mediaProbe.inspect(working, kind).catch(() => {
      throw failure('BROWSER_IMPORT_MEDIA_BYTES_INVALID');
    });
  };
  let info = await inspect();
  const { clip } = request;
  if (clip) {
    const { duration = Number.NaN, extension } = info;
    const isWithin = clip.start < duration && clip.end <= duration + CLIP_TOLERANCE_SECONDS;
    if (!isWithin) throw failure('BROWSER_IMPORT_PREVIEW_RANGE_INVALID');
    const uncut = join(folder, `original${extension}`);
    await renameWithSharingRetry(working, uncut);
    const length = Math.min(clip.end, duration) - clip.start;
    await execute([
      ...['-v', 'error', '-i', uncut, '-ss', String(clip.start), '-t', String(length)],
      ...['-map', '0:v:0', '-map', '0:a:0?', '-c:v', 'libx264', '-c:a', 'aac'],
      ...['-movflags', '+faststart', '-f', 'mp4', working],
    ]);
    info = await inspect();
  }
  return { path: working, info, finalUrl: isPage ? mediaUrl : first.finalUrl || mediaUrl };
}

/** Many servers call everything a stream of bytes; the content itself is checked afterwards. */
const mimeMatchesKind = (mimeType: string, kind: MediaKind): boolean =>
  ['', 'application/octet-stream'].includes(mimeType) || mimeType.startsWith(`${kind}/`);
