/*
 * Puts the region of a film that a model has repaired back into the whole film. Before that it is made sure that film, region
 * and interval are those that the run was made from; where they are not, the model's output is kept as it is.
 */

import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import type {
  ComfyRunReceipt,
  SourcePreparation,
  SourceReference,
} from '../../../config/contracts/comfy/comfy-run.ts';
import { TOLERANCE, type VideoRegionMask } from '../../../config/contracts/comfy/compiler/video-region.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, isPositiveWhole } from '../../../config/contracts/json-values.ts';
import type { MediaProbeResult, MediaProbeService } from '../../assets/media-probe-service.ts';
import { pictureEndOf } from '../../assets/probe-report.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import type { AnnotationMaskHandoff } from '../inspection/selection-preview.ts';
import type { VideoTracker } from '../runtimes/films/video-tracking.ts';
import { executeMediaTransform } from '../tools/transcoder.ts';
import type { AssetFiles } from '../transform/transform-source.ts';
import { type FrozenSource, freezeSource, showsSource } from './frozen-source.ts';
import type { LocalEditRequest, LocalEditSettlement, StagedOutput } from './local-edit.ts';
import type { Execute } from './paste-into-film.ts';
import type { MaskInspector } from './video-annotation-mask.ts';
import { composeCrop, type PixelRectangle } from './video-cropped-reference.ts';
import { composeMasked } from './video-masked-region.ts';

/**
 * Settles a finished repair run by laying the model's output over the film it was made from. The
 * run's receipt is the authority: it names asset, hash, selection and interval, and each is
 * compared with what is found now before anything is composed. Only then is the mask drawn again
 * from the recorded recipe, the film composed in a temporary folder and the result staged. The
 * answer also carries a check of the canvas, to be called with a later snapshot. A run without a
 * region passes through untouched.
 */
export interface VideoAnnotationCollaborators {
  readonly projectRepository: AssetFiles['repository'];
  readonly fileStorage: Pick<ProjectFileStorage, 'resolveAsset' | 'stageStream'>;
  readonly mediaProbe: Pick<MediaProbeService, 'probe'>;
  readonly mediaInspectionService?: MaskInspector | undefined;
  readonly videoProcessor?: Pick<VideoTracker, 'process'> | undefined;
  readonly execute?: Execute;
}

const SCHEMA = 'fabrio.video-local-edit.v1';
/**
 * The same text that `prepareVideoAnnotationMask` and `stageCrop` write into their preparation. If
 * one side changes alone, no reference is found and the settlement stops.
 */
const METHOD = 'source-video-with-region-mask';

export async function settleVideoAnnotation(
  request: LocalEditRequest & VideoAnnotationCollaborators,
): Promise<LocalEditSettlement> {
  const { projectId, run, staged, trackedMask, fileStorage, mediaProbe } = request;
  const { projectRepository: repository, mediaInspectionService: inspector, videoProcessor } = request;
  const region = run.productExecutionSnapshot?.videoRegionMask;
  // Without a frozen region there is nothing to put back, so the output is the result as it
  // stands.
  if (!region) return { staged };
  if (!videoProcessor) throw failure('film_repair_processor_missing');
  if (run.mediaActionId !== 'video.erase-subtitle') throw new Error('VIDEO_REPAIR_ACTION_MISMATCH');
  // From here on asset, hash and selection come from the receipt, not from what the node is set to
  // today.
  const reference = frozenReference(run, region);
  if (!reference || !inspector) throw new Error('VIDEO_REPAIR_FROZEN_MASK_INVALID');
  const { assetId, sha256, sourceNodeId, mask } = reference;
  const source = await freezeSource({ repository, storage: fileStorage }, projectId, assetId);
  // A source that could not be frozen has no hash and so ends here too, like one whose content
  // differs.
  if (source?.sha256 !== sha256) throw failure('VIDEO_REPAIR_SOURCE_CHANGED');

  const film = await mediaProbe.probe(source.file);
  const edited = await mediaProbe.probe(staged.absolutePath);
  // A tracked mask handed in for a region that doesn't track is ignored. The other way round, a
  // tracking region without its mask fails in the next step and doesn't fall back to the still
  // one.
  const tracked = region.tracking ? trackedMask : undefined;
  if (region.tracking) await requireTrackedMask(tracked, { film, edited, fps: region.fps, mediaProbe });
  requireCover(film, edited, region);

  return inTemporaryFolder('fabrio-video-repair-', async (workDir) => {
    // The recorded recipe and moment, so that drawing again can give the very mask that the model
    // was run with.
    const asked = { projectId, assetId, annotationSettings: mask.recipe, annotationAtSec: mask.atSec };
    return (await inspector.withAnnotationMask(asked, async (drawn): Promise<LocalEditSettlement> => {
      // Before composing, so that no film is rendered with a selection that differs from the
      // recorded one.
      requireSameMask(drawn, mask);
      const output = join(workDir, 'result.mp4');
      const sound = await compose(request, {
        region,
        mask,
        drawn: drawn.path,
        source,
        film,
        workDir,
        output,
        tracked,
      });
      const { width, height, duration, codec } = await mediaProbe.probe(output);
      // The result lies in the work folder, so staging is awaited before the callbacks return.
      return {
        staged: await fileStorage.stageStream(projectId, 'local-edit.mp4', createReadStream(output)),
        media: { width, height, duration, codec },
        // Composing takes time, in which the node may have been given another asset or the file
        // been exchanged. The checks run from the cheapest to the dearest: the canvas, then the
        // source's own test for changes, and the full hash only if both hold.
        validateSnapshot: async (snapshot) => {
          const isSame =
            showsSource(snapshot, sourceNodeId, assetId) &&
            (await source.isUnchanged()) &&
            (await source.hash()).sha256 === sha256;
          if (!isSame) throw failure('VIDEO_REPAIR_CURRENT_SOURCE_CHANGED');
        },
        provenance: {
          schema: SCHEMA,
          sourceAssetId: assetId,
          sourceSha256: sha256,
          modelOutputSha256: staged.sha256,
          ...(tracked && { trackedMaskSha256: tracked.sha256 }),
          start: region.start,
          duration: region.duration,
          fps: region.fps,
          ...(region.strategy && { strategy: region.strategy }),
          selection: mask.recipe,
          selectionMaskSha256: mask.selectionMaskSha256,
          ...(mask.crop && { crop: mask.crop }),
          outsidePixelsPreserved: true,
          sound,
        },
      };
    })) as LocalEditSettlement;
  });
}

/** One clip may fill several inputs; the mask of a selection fills one. */
function frozenReference(run: ComfyRunReceipt, region: VideoRegionMask) {
  // Other inputs of the run, such as pictures, are no concern of the repair and are left out.
  const references = (run.sourceReferences ?? []).filter(
    ({ kind, preparation }) => kind === 'video' && preparation?.method === METHOD,
  );
  const [first, ...others] = references;
  if (!first?.preparation) return undefined;
  // The same asset is not enough: the staged bytes have to be equal as well, since two different
  // cuts can come from one film.
  const isSameClip = ({ assetId, stagedSha256 }: SourceReference) =>
    assetId === first.assetId && stagedSha256 === first.stagedSha256;
  // With two inputs that hold the same clip, a cropped run passes and a masked one is refused. A
  // single reference passes both ways, because `every` is true for an empty list.
  const isOne = region.strategy === 'cropped-reference' ? others.every(isSameClip) : others.length === 0;
  const { assetId = '', sha256 = '', sourceNodeId, preparation: mask } = first;
  // Compared without tolerance, as both sides are copies of the same numbers and not measurements.
  const isInterval = mask.start === region.start && mask.duration === region.duration;
  if (!isOne || !isInterval) return undefined;
  return { assetId, sha256, sourceNodeId: sourceNodeId || run.sourceNodeId, mask };
}

/** The same selection on the same film gives the same mask, to the pixel. */
function requireSameMask(
  { provenance }: AnnotationMaskHandoff,
  { selectionMaskSha256 }: SourcePreparation,
): void {
  // A receipt that holds no mask hash has nothing to compare and passes.
  if (selectionMaskSha256 && provenance.selectionMaskSha256 !== selectionMaskSha256) {
    throw failure('region_selection_changed');
  }
}

async function requireTrackedMask(
  mask: StagedOutput | undefined,
  found: {
    film: MediaProbeResult;
    edited: MediaProbeResult;
    fps: number;
    mediaProbe: Pick<MediaProbeService, 'probe'>;
  },
): Promise<void> {
  // A file that cannot be read counts as one with a wrong hash, so both end in the same error.
  const identity = mask && (await hashInBlocks(mask.absolutePath).catch(() => undefined));
  if (!mask || identity?.sha256 !== mask.sha256) {
    throw new Error('VIDEO_REPAIR_TRACKED_MASK_IDENTITY_INVALID');
  }
  const { film, edited, fps, mediaProbe } = found;
  const { width, height, duration } = await mediaProbe.probe(mask.absolutePath);
  // The mask is as large as the whole film but only as long as the model's output. One frame of
  // difference is allowed: at 25 fps that is 0.04 s, so a mask of 2.03 s fits an output of 2.00 s.
  const isAsLong = Math.abs(duration - edited.duration) <= 1 / fps + TOLERANCE;
  if (width !== film.width || height !== film.height || !isAsLong) {
    throw new Error('VIDEO_REPAIR_TRACKED_MASK_GEOMETRY_INVALID');
  }
}

function requireCover(
  film: MediaProbeResult,
  edited: MediaProbeResult,
  { start, duration, fps }: VideoRegionMask,
): void {
  // The output may be short by one frame, and by what the film itself lacks. If the picture ends
  // at 9.5 s and the region runs from 8 s for 2 s, min(2, 1.5) asks for 1.5 s, so at 25 fps an
  // output of 1.47 s is enough. An output without a duration gives NaN and fails the comparison.
  const isCovered =
    isPositiveWhole(film.width) &&
    isPositiveWhole(film.height) &&
    isFiniteNumber(film.duration) &&
    start + duration <= film.duration + TOLERANCE &&
    // A model can repair no more than the picture.
    edited.duration + 1 / fps >= Math.min(duration, pictureEndOf(film) - start);
  if (!isCovered) throw failure('VIDEO_REPAIR_OUTPUT_GEOMETRY_INVALID');
}

interface Composition {
  readonly region: VideoRegionMask;
  /**
   * What the receipt recorded; `drawn` is the file that was made anew from it.
   */
  readonly mask: SourcePreparation;
  /** The file of the selection's mask. */
  readonly drawn: string;
  readonly source: FrozenSource;
  readonly film: MediaProbeResult;
  /**
   * Set only for a region that tracks, and by then checked for hash, size and length.
   */
  readonly tracked: StagedOutput | undefined;
  readonly workDir: string;
  readonly output: string;
}

function compose(
  {
    staged,
    videoProcessor,
    execute = executeMediaTransform,
  }: LocalEditRequest & VideoAnnotationCollaborators,
  { region, mask, drawn, source, film, tracked, workDir, output }: Composition,
): Promise<'copied' | 'aac'> {
  const shared = { source: source.file, report: film, edited: staged.absolutePath, output, region, execute };
  // The rectangle is the one the clip was cut with, not worked out again. The cast proves nothing
  // about its numbers, so `composeCrop` checks them.
  if (region.strategy === 'cropped-reference') {
    return composeCrop({ ...shared, rectangle: mask.crop as PixelRectangle });
  }
  // The three `!` rest on `settleVideoAnnotation`, which has refused a missing processor, a
  // differing source hash and a film without whole positive sides. A tracked mask brings its own
  // frames; the drawn one is a single picture that has to be held for the whole interval.
  return composeMasked({
    ...shared,
    workDir,
    videoProcessor: videoProcessor!,
    sourceSha256: source.sha256!,
    width: film.width!,
    height: film.height!,
    mask: tracked ? { file: tracked.absolutePath, moves: true } : { file: drawn, moves: false },
  });
}
