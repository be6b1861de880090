// What a look at the media of a project asks for, and what it shows. Nothing is changed by looking.
import { hasOnly, isObject, type JsonObject } from '../json-values.ts';
import { randomUUID } from '../values/random-uuid.ts';
import type { Rectangle } from './image-crop.ts';

export interface MediaInspectionRequest {
  projectId?: string;
  assetId: string;
  /** The longest side of what is shown, in pixels. */
  maxDim?: number;
  /** In seconds. */
  times?: readonly number[];
  /** In percent of the picture. */
  region?: Rectangle;
  /** Colours that were not applied yet. */
  colorSettings?: JsonObject;
  /** Of a selection: its mask is shown in place of the picture. */
  annotationSettings?: JsonObject;
  annotationAtSec?: number;
  /** A saved selection of the subject: answers the picture that it was made on. */
  foregroundReference?: ForegroundState;
  /** A card on a phone gets the pictures alone. */
  view?: string;
}

export interface ForegroundState {
  assetId: string;
  sha256: string;
}

export interface InspectedAsset {
  assetId: string;
  sha256: string;
  byteSize: number;
  contentVersion: number;
  kind: 'image' | 'video' | 'audio';
  width?: number;
  height?: number;
  aspectRatio?: string;
  nativeTransform?: JsonObject;
  transformProvenanceScope?: string;
}

export interface MediaInspectionFrame {
  atSec: number;
  /** The time that was shown instead: the last moments of some films can't be decoded. */
  seekAtSec?: number;
  selection?: 'tail-boundary-fallback';
  colorPreview?: { actionId: string; settingsSha256: string };
  mimeType: 'image/jpeg' | 'image/png';
  sha256: string;
  byteSize: number;
  alphaPreview?: 'checkerboard';
  view?: MediaInspectionRegionView;
  annotationSelection?: { settingsSha256: string; maskSha256: string; selectedPixels: number };
}

/** How the pixels of a magnified region lie in the whole picture. */
export interface MediaInspectionRegionView {
  coordinateSpace: 'source-crop-percent-0-100';
  requestedRegion: Rectangle;
  sourceRectanglePixels: Rectangle;
  sourceCropPercent: Rectangle;
  previewWidth: number;
  previewHeight: number;
  sourcePixelIndexToMaskPercent: { x: number; y: number };
  mappingInstruction: string;
}

export interface InspectedPicture {
  type: 'inputImage';
  /** A data address. */
  imageUrl: string;
}

export const MEDIA_INSPECTION = 'fabrio.media-inspection.v1';

export interface MediaInspectionReport {
  ok: true;
  schema: typeof MEDIA_INSPECTION;
  inspectionId: string;
  /** Others may have written what stands in it. */
  isImported?: true;
  asset: InspectedAsset;
  duration?: number;
  audio?: JsonObject;
  frames: MediaInspectionFrame[];
  contentItems: InspectedPicture[];
  instruction?: string;
}

export interface ForegroundReferenceReport {
  ok: true;
  schema: 'fabrio.foreground-reference.v1';
  asset: InspectedAsset;
  state: ForegroundState;
  reference: {
    assetId: string;
    sha256: string;
    contentVersion: number;
    width: number;
    height: number;
  };
}

export type MediaInspectionAnswer =
  MediaInspectionReport | ForegroundReferenceReport | Pick<MediaInspectionReport, 'contentItems'>;

/** Of the film at one end of a "last frame" link, for the node at the other end. */
export interface DerivedLastFrameRequest {
  projectId?: string;
  /** The active canvas when absent. */
  canvasId?: string;
  assetId: string;
  sourceNodeId: string;
  targetNodeId: string;
}

export interface DerivedLastFrameResult {
  ok: true;
  assetId: string;
  nodeId: string;
  kind: 'image';
  reused: boolean;
  sourceAssetId: string;
  atSec: number;
}

/** A phone is given the pictures alone: what they were asked for with says whose they are, and nothing where they are from. */
export function wholeInspection(answer: unknown, assetId: string): unknown {
  if (!isObject(answer) || !hasOnly(answer, ['contentItems'])) return answer;
  const identity = { ok: true, schema: MEDIA_INSPECTION, inspectionId: randomUUID(), isImported: true };
  return { ...identity, asset: { assetId }, ...answer };
}
