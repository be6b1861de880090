// Lets agents and panels look at the media of a project: as small pictures that are bound to exactly the bytes that they
// were taken from. Looking writes nothing into the project.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { projectIdFrom, requirePayload } from '../../../config/contracts/identifiers.ts';
import {
  isFiniteNumber,
  isPositiveWhole,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { normalizeNativeImageActionSettings } from '../../../config/contracts/media/image-action-settings.ts';
import type { Size } from '../../../config/contracts/media/image-crop.ts';
import { isImportedMedia } from '../../../config/contracts/media/imported-media.ts';
import {
  type DerivedLastFrameResult,
  type ForegroundReferenceReport,
  type ForegroundState,
  type InspectedAsset,
  MEDIA_INSPECTION,
  type MediaInspectionAnswer,
  type MediaInspectionFrame,
  type MediaInspectionReport,
} from '../../../config/contracts/media/media-inspection.ts';
import { normalizeNativeVideoActionSettings } from '../../../config/contracts/media/video-action-settings.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { mediaAspectRatio } from '../../../config/contracts/values/aspect-ratio.ts';
import { shownColors } from '../../assets/film-colors.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { pictureEndOf } from '../../assets/probe-report.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { createFileDigests, type FileDigests } from '../../files/file-digests.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import { resolveMediaBinaryCandidates } from '../../processes/media-binaries.ts';
import { readColorAnalysisFrame, resolveMediaColorLut } from '../recipes/color-lut.ts';
import { runWithCandidates } from '../tools/transcoder.ts';
import { type AssetFiles, readStoredAsset } from '../transform/transform-source.ts';
import { withoutPaths } from '../transform/without-paths.ts';
import {
  COLOR_PREVIEW,
  createPreviewSources,
  type FilmFacts,
  type PreviewSource,
  previewSourceSignature,
  renderColorPreview,
} from './color-preview.ts';
import { type CheckedInspection, checkInspection, requireCardInspection } from './inspection-request.ts';
import { createLastFrames, type FrameRepository } from './last-frame.ts';
import { AUDIO_STATEMENT, pictureInstruction, TRANSFORM_SCOPE } from './reader-texts.ts';
import { regionView } from './region-view.ts';
import {
  handOverMask,
  type ImageProcessor,
  inspectAnnotationSelection,
  type MaskConsumer,
} from './selection-preview.ts';
import {
  inspectVisualFrames,
  type RunDecoder,
  runDecoder,
  type VisualFramesOptions,
} from './visual-frames.ts';

/**
 * Repository, storage and probe must be given. Candidates, decoder and digests have defaults, and
 * the two parts that draw masks or find references may be left out at the price of those answers.
 */
export interface MediaInspectionOptions {
  repository: FrameRepository;
  storage: Pick<ProjectFileStorage, 'resolveAsset' | 'roots'>;
  mediaProbe: MediaProbeService;
  /** Draws the masks of selections; without it none can be shown. */
  imageProcessor?: ImageProcessor;
  /** Finds the picture that a saved selection of a subject was made on. */
  resolveForegroundReference?: ResolveForegroundReference;
  /**
   * Names or paths of ffmpeg, handed to the decoding steps as alternatives.
   */
  ffmpegCandidates?: readonly string[];
  execute?: RunDecoder;
  digests?: FileDigests;
}

/**
 * Receives access to the project's assets along with the measured size of the picture, so that it
 * need not measure again. What it returns goes into the report as `reference`.
 */
export type ResolveForegroundReference = (
  request: AssetFiles & {
    projectId: string;
    asset: ProjectAsset;
    state: ForegroundState;
    dimensions: Size;
  },
) => Promise<ForegroundReferenceReport['reference']>;

export type MediaInspectionService = ReturnType<typeof createMediaInspectionService>;

/**
 * An asset together with the hash that its file had when it was opened.
 */
interface OpenMedia {
  asset: ProjectAsset;
  file: string;
  /**
   * This very object becomes `asset` in the report. `measured` adds the size to it and `pictures`
   * the transform, so a copy made too early would lack them.
   */
  source: InspectedAsset;
  /** Throws when the file is another one by now. */
  requireUnchanged(): Promise<void>;
}

const TRANSFORM_SCHEMA = 'fabrio.native-image-transform.v1';
/**
 * With this `view`, `inspect` answers with the content items alone.
 */
const CARD_VIEW = 'node-preview';
/**
 * Seconds. A moment at the duration itself is refused, so the last default moment keeps this
 * distance from it.
 */
const BEFORE_THE_END = 0.05;
const SOURCE_CHANGED = 'MEDIA_INSPECTION_SOURCE_CHANGED';

/**
 * A request is checked first, then its asset is opened and hashed, and then it goes one of four
 * ways: foreground report, selection mask, sound or pictures. What the closures share is the
 * decoding tools, the digests and the preview cache, which live as long as the service does.
 */
export function createMediaInspectionService({
  repository,
  storage,
  mediaProbe,
  imageProcessor,
  resolveForegroundReference,
  ffmpegCandidates = resolveMediaBinaryCandidates('ffmpeg'),
  execute = runDecoder,
  digests = createFileDigests(),
}: MediaInspectionOptions) {
  // Must outlive the single request: while a slider moves, each look is a new request for the same
  // moment, and only the grade differs.
  const previewSources = createPreviewSources();
  const tools = { mediaProbe, ffmpegCandidates, execute };
  const lastFrame = createLastFrames({ ...tools, repository, storage, digests });

  /** Agents and phones read what went wrong: it names no folder of this machine. */
  const inProject = async <Answer>(projectId: string, work: Promise<Answer>): Promise<Answer> => {
    try {
      // The `await` is needed. If the promise were returned as it is, its rejection would pass by
      // the `catch` and keep its paths.
      return await work;
    } catch (error) {
      throw withoutPaths(error as Error, [storage.roots(projectId).project]);
    }
  };

  // Refuses by kind before it hashes, so an unsuitable request doesn't cost the reading of a large
  // file.
  async function openMedia({
    projectId,
    assetId,
    region,
    colorSettings,
  }: CheckedInspection): Promise<OpenMedia> {
    const stored = await readStoredAsset({ repository, storage }, projectId, assetId);
    if (!stored) throw unavailable();
    const { asset, file } = stored;
    const { kind } = asset;
    if (kind !== 'image' && kind !== 'video' && kind !== 'audio') {
      throw new Error('MEDIA_INSPECTION_KIND_UNSUPPORTED');
    }
    if (region && kind !== 'image') throw new Error('MEDIA_INSPECTION_REGION_IMAGE_ONLY');
    if (colorSettings && kind === 'audio') throw new Error('MEDIA_INSPECTION_COLOR_VISUAL_ONLY');
    const identity = await digests.digestOf(file);
    // An asset without a recorded hash is accepted as it is. With one, the file must still hold
    // the registered bytes.
    if (asset.sha256 && asset.sha256 !== identity.sha256) {
      throw new Error('MEDIA_INSPECTION_ASSET_IDENTITY_MISMATCH');
    }
    const { contentVersion } = asset;
    // A version that is missing, zero or fractional is reported as 1.
    const version = isPositiveWhole(contentVersion) ? contentVersion! : 1;
    return {
      asset,
      file,
      source: { assetId, sha256: identity.sha256, byteSize: identity.size, contentVersion: version, kind },
      async requireUnchanged() {
        // A file that can't be read any more gives `undefined`, which equals no hash, so a deleted
        // file counts as changed too.
        const now = await digests.digestOf(file).catch(() => undefined);
        if (now?.sha256 !== identity.sha256) throw new Error(SOURCE_CHANGED);
      },
    };
  }

  /** How the moments are graded, where other colours are asked for. */
  async function gradedIn(
    { projectId, colorSettings }: CheckedInspection,
    { asset, file }: OpenMedia,
    previewCache: PreviewSource | undefined,
  ): Promise<VisualFramesOptions['graded']> {
    // `undefined` means that the frames are shown in their own colours. Empty settings still count
    // as grading, because an object is truthy.
    if (!colorSettings || !previewCache) return undefined;
    const kind = asset.kind as 'image' | 'video';
    const actionId = `${kind}.color-adjust`;
    const normalize =
      kind === 'image' ? normalizeNativeImageActionSettings : normalizeNativeVideoActionSettings;
    const settings = normalize(actionId, colorSettings);
    const effectiveColorSettings = await withColorTable(projectId, { asset, file }, settings);
    // The recipe is signed by the normalized settings, before the colour table is resolved. The
    // hash thus names what was asked for, not what was computed from it.
    return {
      colorRecipe: { actionId, settingsSha256: sha256(JSON.stringify(settings)) },
      render: renderColorPreview({ file, kind, effectiveColorSettings, previewCache, mediaProbe, execute }),
    };
  }

  // Settings may draw on another picture for their colours. Such ids are looked up in the same
  // project, and frames read for the analysis are placed in a temporary folder, not in the
  // project.
  async function withColorTable(
    projectId: string,
    source: { asset: ProjectAsset; file: string },
    settings: JsonObject,
  ): Promise<JsonObject> {
    return inTemporaryFolder(COLOR_PREVIEW, (folder) =>
      resolveMediaColorLut({
        settings,
        source,
        digests,
        readAsset: (id) => readStoredAsset({ repository, storage }, projectId, id),
        readFrame: (media, time) =>
          readColorAnalysisFrame(media, time, {
            mediaProbe,
            place: (name) => join(folder, name),
            transcode: (args, options) => runWithCandidates(ffmpegCandidates, args, undefined, options),
          }),
      }),
    );
  }

  // A size known from the cache saves the probe. Either way it is checked and written into
  // `source`, so whoever needs the size in the report has to come through here.
  async function measured({ source, file }: OpenMedia, known?: Size): Promise<Size> {
    const { width, height } = known ?? (await mediaProbe.inspect(file, 'image'));
    if (!isPositiveWhole(width) || !isPositiveWhole(height))
      throw new Error('MEDIA_INSPECTION_DIMENSIONS_INVALID');
    Object.assign(source, { width, height, aspectRatio: mediaAspectRatio(width, height) });
    return { width, height };
  }

  // Answers with a schema of its own and without pictures. It needs an image and a resolver; if
  // either is missing, the same error is thrown.
  async function foregroundReport(
    { projectId, foregroundReference: state }: CheckedInspection,
    media: OpenMedia,
  ): Promise<ForegroundReferenceReport> {
    const { asset, source } = media;
    if (source.kind !== 'image' || !resolveForegroundReference) {
      throw new Error('MEDIA_INSPECTION_REFERENCE_IMAGE_ONLY');
    }
    const dimensions = await measured(media);
    const request = { asset, state: state!, projectId, repository, storage, dimensions };
    const reference = await resolveForegroundReference(request);
    return { ok: true, schema: 'fabrio.foreground-reference.v1', asset: source, state: state!, reference };
  }

  // Gathers what showing a mask and handing it over have in common. Both callers make sure
  // beforehand that `annotationSettings` is there, which the `!` relies on.
  const selectionIn = (request: CheckedInspection, { file, source, requireUnchanged }: OpenMedia) => ({
    ...tools,
    asset: source,
    file,
    imageProcessor,
    requireUnchanged,
    digestOf: digests.digestOf,
    annotationSettings: request.annotationSettings!,
    atSec: request.annotationAtSec,
    maxDim: request.maxDim,
  });

  // The order matters: the size comes before the region, the film's facts before the moments, and
  // the comparison of hashes after all decoding.
  async function pictures(
    request: CheckedInspection,
    media: OpenMedia,
  ): Promise<Partial<MediaInspectionReport>> {
    const { file, source, asset, requireUnchanged } = media;
    const kind = source.kind as 'image' | 'video';
    const { maxDim, region, projectId, assetId } = request;
    // Kept by project and asset, while the signature of file and asset tells whether the kept
    // frames still belong to these bytes. Without colour settings nothing is cached.
    const preview = request.colorSettings
      ? previewSources.use(`${projectId}:${assetId}`, previewSourceSignature(file, asset))
      : undefined;
    const graded = await gradedIn(request, media, preview);
    // Only images are measured here. Since `openMedia` refuses a region for other kinds, a region
    // finds a size whenever it is asked for.
    const size = kind === 'image' ? await measured(media, preview?.size) : undefined;
    const view = region && size && regionView(region, size, maxDim);
    const { nativeTransform } = objectOf(asset.provenance);
    // Provenance of another schema is left out of the report instead of being passed on half
    // understood.
    if (objectOf(nativeTransform).schema === TRANSFORM_SCHEMA) {
      Object.assign(source, { nativeTransform, transformProvenanceScope: TRANSFORM_SCOPE });
    }
    const film = kind === 'video' ? (preview?.film ?? (await factsOf(file))) : undefined;
    // Leaves the facts for the next look, which then needs no probe. For a film `size` is
    // undefined, for an image `film` is.
    if (preview) Object.assign(preview, { film, size });
    // Checked before decoding, so a moment outside the film costs no decoder run.
    const times = momentsIn(request, film?.duration);
    const shown = await inspectVisualFrames({
      ...tools,
      file,
      kind,
      pictureEnd: film?.pictureEnd,
      colors: film?.colors,
      times,
      maxDim,
      graded,
      ...(view && { regionView: view }),
    });
    // The hash in `source` was taken before decoding. If the file was replaced in between, the
    // pictures may show other bytes than the hash names, so the whole answer is dropped.
    await requireUnchanged();
    return {
      ...(film && { duration: film.duration, audio: AUDIO_STATEMENT }),
      ...shown,
      instruction: pictureInstruction({ graded: graded !== undefined, magnified: view !== undefined }),
    };
  }

  async function factsOf(file: string): Promise<FilmFacts> {
    const found = await mediaProbe.probe(file);
    const { duration } = found;
    // The default moments are computed from the duration, so zero, a negative number or none at
    // all can't be worked with.
    if (!(isFiniteNumber(duration) && duration > 0)) throw new Error('MEDIA_INSPECTION_DURATION_INVALID');
    return { duration, pictureEnd: pictureEndOf(found), colors: shownColors(found) };
  }

  // Sound has nothing to show: the answer is its duration and a statement that listening isn't
  // supported. Moments are refused, not ignored, so that nobody takes the answer for a check of
  // that second.
  async function sound({ times }: CheckedInspection, { file, requireUnchanged }: OpenMedia) {
    const { duration } = await factsOf(file);
    if (times) throw new Error('MEDIA_INSPECTION_AUDIO_TIMES_UNSUPPORTED');
    await requireUnchanged();
    return { duration, audio: AUDIO_STATEMENT, frames: [], contentItems: [] };
  }

  async function report(
    request: CheckedInspection,
  ): Promise<MediaInspectionReport | ForegroundReferenceReport> {
    const media = await openMedia(request);
    if (request.foregroundReference) return foregroundReport(request, media);
    const { projectId } = request;
    // Sound is never marked as imported. For the rest, the lookup lets the check follow the asset
    // to others of its project.
    const isImported =
      media.source.kind !== 'audio' &&
      (await isImportedMedia(media.asset, (id) => repository.getAsset(projectId, id)));
    // Selection settings go first, whatever the kind is; sound or pictures are only chosen without
    // them.
    const content = request.annotationSettings
      ? await inspectAnnotationSelection(selectionIn(request, media))
      : await (media.source.kind === 'audio' ? sound : pictures)(request, media);
    const empty = { frames: [] as MediaInspectionFrame[], contentItems: [] };
    const identity = {
      ok: true,
      schema: MEDIA_INSPECTION,
      inspectionId: randomUUID(),
      ...(isImported && { isImported }),
      asset: media.source,
    } as const;
    // The order of spreading counts: `empty` guarantees both lists, and `content` then replaces
    // them with what was found.
    return { ...identity, ...empty, ...content };
  }

  return Object.freeze({
    async inspect(given: unknown): Promise<MediaInspectionAnswer> {
      // `view` only shapes the answer, so it is taken out before the request is checked.
      const { view, ...request } = requirePayload(given);
      if (view === CARD_VIEW) requireCardInspection(request);
      const checked = checkInspection(request);
      // The project must be known before its folder can be taken out of messages, so errors of the
      // checks above are thrown as they are.
      const answer = await inProject(checked.projectId, report(checked));
      return view === CARD_VIEW ? { contentItems: (answer as MediaInspectionReport).contentItems } : answer;
    },

    /** The picture with which a film goes on in another node. */
    deriveLastFrame: async (request: unknown): Promise<DerivedLastFrameResult> =>
      inProject(projectIdFrom(request), lastFrame(request)),

    /** Hands on the mask of a selection in place of showing it. */
    async withAnnotationMask(given: unknown, consumer: MaskConsumer): Promise<unknown> {
      const request = checkInspection(given);
      // Both conditions are tested before the asset is opened, so a call without a usable consumer
      // reads no file.
      if (typeof consumer !== 'function' || !request.annotationSettings) {
        throw new Error('MEDIA_INSPECTION_SELECTION_CONSUMER_INVALID');
      }
      return handOverMask(selectionIn(request, await openMedia(request)), consumer);
    },
  });
}

/** In seconds. Without a wish, a film is looked at where it begins, in its middle and where it ends. */
function momentsIn({ times }: CheckedInspection, duration: number | undefined): readonly number[] {
  // No duration means a picture, which has the one moment 0. `[0]` or no wish at all passes, while
  // `[1]`, `[0, 0]` and an empty list are refused.
  if (duration === undefined) {
    if (times?.some((time) => time !== 0) || (times && times.length !== 1)) {
      throw new Error('MEDIA_INSPECTION_IMAGE_TIMES_INVALID');
    }
    return [0];
  }
  // A film of 2 seconds gives 0, 1 and 1.95. One of 0.05 seconds gives 0, 0.025 and 0 again, and
  // the set drops the repeated moment.
  const moments = times ?? [...new Set([0, duration / 2, Math.max(0, duration - BEFORE_THE_END)])];
  if (moments.some((time) => time >= duration)) throw new Error('MEDIA_INSPECTION_TIME_OUTSIDE_ASSET');
  return moments;
}

const unavailable = () => new Error('MEDIA_INSPECTION_ASSET_UNAVAILABLE');
