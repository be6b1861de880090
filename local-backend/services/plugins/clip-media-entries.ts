// The media of cards, as the clip editor takes them in: what each is, where it lies, how long it lasts, and the subtitles that
// belong to it.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { cardMedium, UNKNOWN_SECONDS } from '../../../config/canvas-model/kinds/card-medium.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { mediaPixelSize } from '../../../config/canvas-model/kinds/media-size.ts';
import { isSpoken } from '../../../config/canvas-model/kinds/spoken-sound.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  type PluginClipTrim,
  validPluginClipTrim,
} from '../../../config/contracts/media/plugin-clip-trim.ts';
import type { SubtitleCue } from '../../../config/contracts/media/subtitle-codec.ts';
import type { FrameSize } from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { sizeOfAsset } from '../../../config/contracts/plugins/clip-project/export-size.ts';
import { isPresentAsset, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { isOfOneMicrophone } from '../../media/inspection/one-microphone.ts';
import { linkedSubtitleAssetId, resolveSubtitleFile } from '../../media/subtitle-file.ts';
import { readStoredAsset } from '../../media/transform/transform-source.ts';

export type ClipMediaKind = 'image' | 'audio' | 'video';

/**
 * One source card, ready for the editor. `captions` and `subtitleSnapshot` come together, and only
 * for a video with linked subtitles; `isMusic` is set only on audio.
 */
export interface ClipMediaEntry {
  readonly sourceNodeId: string;
  readonly assetId: string;
  readonly kind: ClipMediaKind;
  readonly path: string;
  readonly name: string;
  /** In seconds. */
  readonly duration: number;
  readonly captions?: readonly SubtitleCue[];
  readonly subtitleSnapshot?: { readonly sourceSubtitleId: string; readonly sourceSha256: string };
  readonly trim?: PluginClipTrim;
  /** Lies under the film from its beginning. */
  readonly isMusic?: boolean;
  /** What a story writes over the shot. */
  readonly subtitle?: string;
  /** The card of the picture that a narration belongs to. */
  readonly startsWith?: string;
  readonly size?: FrameSize;
}

export interface ProjectAssets {
  getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
}

/**
 * Lower bound for a duration, so that a clip measured as 0 seconds still takes up some time.
 */
const SHORTEST_SECONDS = 0.04;
/** A shorter one is a line, or a noise. */
const LONG_SOUND_SECONDS = 30;
const KINDS = ['image', 'audio', 'video'] as const;

/** In the order of the sources. A card without a file adds none. */
export async function clipMediaEntries(
  projectId: string,
  document: CanvasDocument,
  sourceIds: readonly string[],
  repository: ProjectAssets,
  trim: unknown,
  storage: Pick<ProjectFileStorage, 'resolveAsset' | 'hashFile' | 'readText'>,
): Promise<ClipMediaEntry[]> {
  // Checked before anything is read. Whether the trim fits the length of the medium is only known
  // further down.
  if (trim !== undefined && !validPluginClipTrim(trim, sourceIds.length))
    throw new Error('plugin_trim_invalid');
  const nodes = nodesById(document);
  const entries: ClipMediaEntry[] = [];
  const isRecorded = async (assetId: string) => {
    // A file that can't be read or inspected counts as not recorded. A long sound that isn't known
    // as speech is then taken for music.
    const found = await readStoredAsset({ repository, storage }, projectId, assetId).catch(() => undefined);
    return found !== undefined && isOfOneMicrophone(found.file).catch(() => false);
  };
  for (const sourceId of sourceIds) {
    const node = nodes.get(sourceId);
    // An unknown card fails the whole call, while a known card without media is merely skipped
    // below.
    if (!node) throw new Error('plugin_source_node_not_found');
    const assetId = currentProjectMediaAssetId(node);
    if (!assetId) continue;
    const asset = await repository.getAsset(projectId, assetId);
    const entry = entryOf(node, assetId, asset);
    const isLong = entry.kind === 'audio' && entry.duration >= LONG_SOUND_SECONDS;
    // Music by name counts at any length. Otherwise a sound of 45 seconds is music unless it is
    // spoken or recorded, while one of 12 seconds isn't. The file is inspected last, only when the
    // cheaper checks leave it open.
    const isMusic = isNamedMusic(node) || (isLong && !isSpoken(node) && !(await isRecorded(assetId)));
    const linked = entry.kind === 'video' && asset ? linkedSubtitleAssetId(asset) : undefined;
    const subtitles =
      linked && (await resolveSubtitleFile({ projectId, assetId: linked, repository, storage }));
    // Checks against the measured value and not `entry.duration`, which may be a substitute for an
    // unknown length or raised to the minimum.
    if (trim !== undefined) requireWithin(trim, entry.kind, measuredDuration(node, asset));
    entries.push({
      ...entry,
      ...(entry.kind === 'audio' && { isMusic }),
      ...(trim !== undefined && { trim }),
      ...(subtitles && {
        captions: subtitles.cues,
        subtitleSnapshot: { sourceSubtitleId: subtitles.assetId, sourceSha256: subtitles.sha256 },
      }),
    });
  }
  // A trim belongs to exactly one clip. Entries are counted and not sources, because cards without
  // a file have dropped out by now.
  if (trim !== undefined && entries.length !== 1) throw new Error('plugin_trim_source_invalid');
  return entries;
}

const isNamedMusic = ({ data }: CanvasNode): boolean => data.voiceGenerationMode === 'music';

function entryOf(node: CanvasNode, assetId: string, asset: ProjectAsset | null | undefined): ClipMediaEntry {
  const { data } = node;
  const medium = cardMedium(node);
  // The kind of the asset goes first; if it is none of the three, or there is no asset, the card
  // decides.
  const kind = KINDS.find((each) => each === asset?.kind) ?? medium?.type;
  // A missing record is accepted as long as the card knows its medium. A record whose file isn't
  // present is refused.
  if (!kind || (asset && !isPresentAsset(asset))) throw new Error('plugin_source_asset_unavailable');
  const measured = measuredDuration(node, asset);
  // A measured 0 becomes 0.04, and anything that isn't a finite number becomes `UNKNOWN_SECONDS`.
  const duration = Math.max(SHORTEST_SECONDS, isFiniteNumber(measured) ? measured : UNKNOWN_SECONDS);
  // Of a photo that came in by itself only its card knows.
  const size = (asset && sizeOfAsset(asset)) ?? mediaPixelSize(node);
  // A shot is called the same everywhere, whatever its file is called.
  const names = node.type === 'clip' ? [medium?.name, asset?.label] : [asset?.label, medium?.name];
  // The path of the asset goes before that of the card and is empty if neither has one. A medium
  // without a name is called by its kind and card, such as `video-` followed by the card's id.
  return {
    sourceNodeId: node.id,
    assetId,
    kind,
    ...(isNonBlank(data.subtitle) && { subtitle: data.subtitle }),
    path: textOf(asset?.artifactPath) || (medium?.path ?? ''),
    name: names.find(isNonEmptyText) ?? `${kind}-${node.id}`,
    duration,
    ...(size && { size }),
  };
}

/**
 * Asks the asset, then its metadata, then the card. Only null and undefined pass the question on:
 * a 0 stays 0, and a value of the wrong type is left for the callers to refuse.
 */
const measuredDuration = (node: CanvasNode, asset: ProjectAsset | null | undefined): unknown =>
  asset?.duration ?? objectOf(asset?.metadata).duration ?? cardMedium(node)?.duration;

function requireWithin({ end }: PluginClipTrim, kind: ClipMediaKind, duration: unknown): void {
  // An image has no length to cut, and an unknown or zero length can't hold a trim. The end may
  // touch the duration: for 5 seconds, 5 passes and 5.01 fails.
  const isWithin = kind !== 'image' && isFiniteNumber(duration) && duration > 0 && end <= duration;
  if (!isWithin) throw new Error('plugin_trim_invalid');
}
