// Takes a film out of the program, with its subtitles in the picture.

import { shownNodeTitle } from '../../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import type { MediaTransformResult } from '../../../../config/contracts/media/media-transform.ts';
import { dataOf, type NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import { mimeEssence } from '../../../../config/contracts/values/mime-essence.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { saveFile } from '../../../media/save-file.ts';
import { textFileResource } from '../../../media/text-files/text-file.ts';
import { readProjectMedia } from '../../../media/use-project-media-stream.ts';
import { flushPersistenceScope, withExitGuard } from '../../../persistence/persistence-registry.ts';
import { type SubtitleLink, subtitleLinkOf } from '../linked-subtitles.ts';

export interface VideoDownload {
  projectId: string;
  canvasId: string;
  node: Pick<CanvasNode, 'id' | 'data'>;
  assetId: string;
  /** Of the result, where the node has several. */
  round?: number;
}

/**
 * Types that are not listed, an empty one among them, get `.mp4` in `videoFileName`.
 */
const EXTENSIONS: Readonly<Record<string, string | undefined>> = {
  'video/webm': '.webm',
  'video/quicktime': '.mov',
  'video/x-matroska': '.mkv',
};

/**
 * Subtitles are burnt in only if they belong to this very asset. A node with several results may
 * link subtitles to one of them; the others are read and saved as they are.
 */
export async function downloadVideoSlot(download: VideoDownload): Promise<void> {
  const { projectId, assetId, node, round } = download;
  const link = subtitleLinkOf(dataOf(node));
  const film =
    link?.ownerVideoId === assetId
      ? await exportVideoWithSubtitles(download, link)
      : await readProjectMedia(projectId, assetId);
  const { clipTitle, title } = dataOf(node);
  // As its card is called on the screen.
  const shown = (given = '') => given && shownNodeTitle(given, 'video', translateHere);
  // `shown` leaves an empty title empty, so that `videoFileName` can still fall back from the clip
  // title to the title and then to `video`.
  const name = videoFileName({ clipTitle: shown(clipTitle), title: shown(title) }, film.type, round);
  saveFile(film, name);
}

/** The title may hold what no system allows in a name, and an ending that is not the film's. */
export function videoFileName({ clipTitle, title }: NodeData, mimeType: string, round?: number): string {
  // A run of forbidden characters becomes one underscore: `a<>b.mp4` gives `a_b`. The old ending
  // goes because the real type decides the new one.
  const stem = (clipTitle || title || 'video')
    .replaceAll(/[\\/:*?"<>|]+/g, '_')
    .replace(/\.(?:mp4|webm|mov)$/i, '');
  const extension = EXTENSIONS[mimeEssence(mimeType)] ?? '.mp4';
  // Compared with undefined, so a round of 0 would still be written, as `-R0`.
  return `${stem}${round === undefined ? '' : `-R${round}`}${extension}`;
}

/** Never answers the film without them. */
export async function exportVideoWithSubtitles(
  { projectId, canvasId, node, assetId }: VideoDownload,
  link: SubtitleLink,
): Promise<Blob> {
  // What is being written in the subtitle editor belongs to them.
  await flushPersistenceScope({ projectId, resource: textFileResource(link.assetId) });
  const backend = getLocalBackend({ projectId, canvasId });
  // Fails before any rendering is asked for, instead of falling back to the plain film.
  if (!backend.offers('mediaTransform')) throw failure('subtitle_film_export_unavailable');
  // `burn` draws the words into the picture, and `attachment` matches what `attachedFilm` later
  // looks for among the outputs.
  const request = {
    projectId,
    sourceNodeId: node.id,
    assetId,
    actionId: 'video.subtitle-generate',
    settings: { subtitleAssetId: link.assetId, subtitleRenderMode: 'burn', subtitleOutput: 'attachment' },
  };
  // The guard wraps the function, which is then called at once. A rejected call is turned into an
  // `ok: false` result here, so that both kinds of failure end in the same throw below.
  const burnt = await withExitGuard(
    () =>
      backend.mediaTransform(request).catch((error) => ({ ok: false as const, failure: failureOf(error) })),
    '字幕视频正在导出，请完成后再退出。',
  )();
  // Success alone is not enough: a result without an attached video leaves this undefined and ends
  // in the failure, with an empty reason.
  const film = burnt.ok ? attachedFilm(burnt) : undefined;
  if (film) return readProjectMedia(projectId, film.assetId);
  throw failure('subtitled_video_not_exported', { reason: burnt.ok ? '' : burnt.failure });
}

/**
 * Both conditions count, so an attached file of another kind or a video that isn't an attachment
 * is passed over.
 */
const attachedFilm = ({ outputs }: MediaTransformResult) =>
  outputs.find(({ attachment, kind }) => attachment && kind === 'video');
