// The media files of a timeline, each proven to be the one that the project has on record, and the captions that come with
// its videos.
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { projectClipSubtitleCues } from '../../../config/contracts/media/clip-subtitle-cues.ts';
import type { SubtitleCue } from '../../../config/contracts/media/subtitle-codec.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { shownColors } from '../../assets/film-colors.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import type { FileDigests } from '../../files/file-digests.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { linkedSubtitleAssetId, resolveSubtitleFile } from '../subtitle-file.ts';
import { readStoredAsset } from '../transform/transform-source.ts';
import type { FilmColors } from './clip-picture.ts';
import { type AudioStreams, mayHaveSound } from './clip-sound.ts';
import {
  assetIdOf,
  type ClipTimelineItem,
  createExportTrackPolicy,
  mediaItemsOf,
  type NormalizedClipTimeline,
  VIDEO_TRACK,
} from './export-timeline.ts';

export interface SourceFiles {
  readonly repository: {
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  };
  readonly storage: Pick<ProjectFileStorage, 'resolveAsset' | 'hashFile' | 'readText'>;
  readonly digests: FileDigests;
  readonly mediaProbe: Pick<MediaProbeService, 'probe'>;
}

export interface ExportSources {
  /** With the captions of linked subtitle files. */
  readonly timeline: NormalizedClipTimeline;
  /**
   * Keyed by asset id, with just the assets whose clips count for the export. pathOfAsset throws
   * clip_asset_missing for an id that is not in here.
   */
  readonly assetPaths: ReadonlyMap<string, string>;
  /**
   * The number of channels in the first audio stream, by asset id. An asset has no entry when it
   * was not probed, when its probe failed without ending the export, or when the report lists no
   * audio stream.
   */
  readonly audioStreams: AudioStreams;
  /** The filters with which the colours of a film are those that people see, by asset. */
  readonly colors: FilmColors;
}

export type RenderedFormat = 'mp4' | 'wav';

/** A document lists all media; of a film or a sound only those count that are seen or heard. */
export async function sourcesOf(
  files: SourceFiles,
  projectId: string,
  timeline: NormalizedClipTimeline,
  rendered?: RenderedFormat,
): Promise<ExportSources> {
  const { visible, audible } = createExportTrackPolicy(timeline.state);
  const isSeen = ({ track }: ClipTimelineItem) => VIDEO_TRACK.test(track) && visible(track);
  const mayBeHeard = (item: ClipTimelineItem) => audible(item.track) && mayHaveSound(item);
  // With no rendered format all clips pass. For an mp4, a clip on a hidden video track still
  // passes if it may be heard; for a wav, being seen counts for nothing, so a clip on a muted
  // track drops out.
  const isNeeded = (item: ClipTimelineItem) =>
    !rendered || (rendered === 'mp4' && isSeen(item)) || mayBeHeard(item);

  const assets = new Map<string, ProjectAsset>();
  const assetPaths = new Map<string, string>();
  const probed = new Set<string>();
  const audioStreams = new Map<string, number>();
  const colors = new Map<string, readonly string[]>();
  for (const item of mediaItemsOf(timeline.items).filter(isNeeded)) {
    const assetId = assetIdOf(item);
    // Several clips can be cut from one asset. The first one pays for the lookup and the digest,
    // and the later ones find its record and path here.
    if (!assets.has(assetId)) {
      const { asset, path } = await provenFile(files, projectId, assetId);
      assets.set(assetId, asset);
      assetPaths.set(assetId, path);
    }
    // Decided per clip and not per asset, which is why probed is a set apart from assets: an asset
    // can be on record already while no clip so far has needed its streams.
    const isShownFilm = rendered === 'mp4' && isSeen(item) && item.media?.type === 'video';
    if (!rendered || !(isShownFilm || mayBeHeard(item)) || probed.has(assetId)) continue;
    probed.add(assetId);
    // A video that can't be probed ends the export. For other media the catch yields undefined, so
    // the export goes on without an entry for sound or colours.
    const report = await files.mediaProbe.probe(assetPaths.get(assetId)!).catch((error) => {
      if (item.media?.type === 'video') throw error;
    });
    const sound = listOf(report?.raw.streams)
      .map(objectOf)
      .find(({ codec_type }) => codec_type === 'audio');
    // Later audio streams of the same file are not looked at: a file with a stereo stream followed
    // by a mono one is entered as 2.
    if (sound) audioStreams.set(assetId, Number(sound.channels));
    if (report && item.media?.type === 'video') colors.set(assetId, shownColors(report));
  }

  // A document takes clips on hidden video tracks too, while a render takes only those that are
  // seen. Clips whose media has subtitleImport set bring no linked captions.
  const subtitled = timeline.items.filter(
    (item) => (rendered ? isSeen(item) : VIDEO_TRACK.test(item.track)) && !item.media?.subtitleImport,
  );
  // A wav has no picture to show captions in. The loop above has to be over by now, because
  // linkedCaptions finds the linked file through the asset records that it gathered.
  const captions = rendered === 'wav' ? [] : await linkedCaptions({ ...files, projectId }, subtitled, assets);
  // The captions come after the stored clips in a new list, so the caller's timeline stays as it
  // was. State and duration are carried over without being measured again.
  return {
    timeline: { ...timeline, items: [...timeline.items, ...captions] },
    assetPaths,
    audioStreams,
    colors,
  };
}

async function provenFile(
  { repository, storage, digests }: SourceFiles,
  projectId: string,
  assetId: string,
): Promise<{ asset: ProjectAsset; path: string }> {
  const stored = await readStoredAsset({ repository, storage }, projectId, assetId);
  if (!stored) throw new Error(`clip_asset_unavailable:${assetId}`);
  const { asset, file: path } = stored;
  // Reading the digest costs time for large files, so it is asked for only when the record has one
  // to compare with. A differing file stops the export before its path reaches any plan.
  if (asset.sha256 && (await digests.digestOf(path)).sha256 !== asset.sha256) {
    throw new Error(`clip_asset_integrity_mismatch:${assetId}`);
  }
  return { asset, path };
}

async function linkedCaptions(
  files: Pick<SourceFiles, 'repository' | 'storage'> & { projectId: string },
  items: readonly ClipTimelineItem[],
  assets: ReadonlyMap<string, ProjectAsset>,
): Promise<ClipTimelineItem[]> {
  // Keyed by the id of the subtitle asset, not of the video: two clips of one film read the file
  // once, and so do two films that link to the same file.
  const read = new Map<string, readonly SubtitleCue[]>();
  const captions: ClipTimelineItem[] = [];
  for (const item of items) {
    // A clip without media of the project has no record in the map and is passed over, as is one
    // whose asset links to no subtitles.
    const asset = assets.get(assetIdOf(item));
    const assetId = asset && linkedSubtitleAssetId(asset);
    if (assetId === undefined) continue;
    const cues = read.get(assetId) ?? (await resolveSubtitleFile({ ...files, assetId })).cues;
    read.set(assetId, cues);
    // The cues are shared between clips, but the projection is made anew for each clip, since each
    // has its own place and cut.
    captions.push(...projectClipSubtitleCues(cues, item).map((caption) => ({ ...caption })));
  }
  return captions;
}
