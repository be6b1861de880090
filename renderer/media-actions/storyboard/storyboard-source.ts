// What a storyboard is drawn from: a picture, a sketch or a 3D model of the project.
import { failure, finding } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { resourceModelFormat } from '../../media/resources/preview-kind.ts';
import type { StoryboardSettings } from './storyboard-grid.ts';

const KINDS = ['image', 'model', 'sketch'] as const;
export type StoryboardSourceKind = (typeof KINDS)[number];

export interface StoryboardSource {
  readonly kind: StoryboardSourceKind;
  readonly assetId: string;
}

type SourceAsset = Pick<ProjectAsset, 'kind' | 'label' | 'mimeType' | 'provenance'>;

/**
 * The prefix "asset:" and then 1 to 240 characters without white space.
 */
const ASSET_ID = /^asset:\S{1,240}$/;
/**
 * Kinds that may hold a model. The kind alone isn't enough: the label or the MIME type must also
 * give a model format.
 */
const MODEL_KINDS = ['file', '3d', 'model'];

/**
 * Checks the form of the settings only, not whether the asset exists.
 */
export function resolveStoryboardSource(settings: StoryboardSettings, defaultAssetId = ''): StoryboardSource {
  const kind = KINDS.find((each) => each === (settings.storyboardSourceKind ?? 'image'));
  if (!kind) throw failure('storyboard_source_kind_unknown');
  // The default stands in for a picture alone. A sketch or model must name its own asset, or it
  // would be drawn from a picture that nobody chose for it.
  const assetId = settings.storyboardSourceAssetId ?? (kind === 'image' ? defaultAssetId : undefined);
  // The empty default fails the pattern, so a picture with no id at all ends here.
  if (typeof assetId !== 'string' || !ASSET_ID.test(assetId)) {
    throw failure('storyboard_source_not_kept');
  }
  return { kind, assetId };
}

export function requireStoryboardImageSource(
  settings: StoryboardSettings,
  defaultAssetId = '',
): StoryboardSource & { kind: 'image' } {
  // Comes before the source is resolved, so leftover model settings lead to a request to choose
  // again. A named model is enough for that, even when the source kind is a picture.
  if (settings.storyboardSourceKind === 'model' || settings.storyboardModelAssetId) {
    throw reselect('storyboard_still_of_model');
  }
  const { kind, assetId } = resolveStoryboardSource(settings, defaultAssetId);
  // Models were refused above, so what remains here is a sketch.
  if (kind !== 'image') {
    throw reselect('storyboard_still_of_sketch');
  }
  return { kind, assetId };
}

/**
 * One code for each case, so callers can react alike, with the particular cause given as the
 * reason.
 */
const reselect = (fault: string) =>
  failure('STORYBOARD_IMAGE_SOURCE_RESELECT_REQUIRED', { reason: finding(fault) });

/**
 * A sketch is stored as a picture too and is told apart only by the source in its provenance.
 */
export function storyboardSourceKindOfAsset(asset: SourceAsset): StoryboardSourceKind {
  const { kind = '', label = '', mimeType = '', provenance } = asset;
  if (kind === 'image') return objectOf(provenance).source === 'drawing-animation-still' ? 'sketch' : 'image';
  if (MODEL_KINDS.includes(kind) && resourceModelFormat('', textOf(label), textOf(mimeType))) return 'model';
  throw failure('storyboard_source_unsuitable');
}

/** The model that is shown must be the source itself, or have been made from it. */
export function requireStoryboardModelSource(
  settings: StoryboardSettings,
  modelAssetId: string,
  modelAsset: SourceAsset,
): StoryboardSource {
  // From here there are two ways. A model source must be the very asset that is shown. A picture
  // or sketch must have its model named in the settings, and that model must list the source among
  // its references.
  const source = resolveStoryboardSource(settings);
  if (storyboardSourceKindOfAsset(modelAsset) !== 'model') {
    throw failure('storyboard_model_unsuitable');
  }
  if (source.kind === 'model') {
    if (source.assetId !== modelAssetId) throw failure('storyboard_model_not_shown');
    return source;
  }
  if (settings.storyboardModelAssetId !== modelAssetId) throw failure('storyboard_model_unnamed');
  const origins = listOf(objectOf(modelAsset.provenance).sourceReferences).map(objectOf);
  // One matching reference is enough, so a model made from several pictures suits each of them.
  if (!origins.some(({ assetId }) => assetId === source.assetId)) {
    throw failure('storyboard_model_of_another_source');
  }
  return source;
}
