// An edit that changes a part of a picture or a film and leaves the rest as it is.
import type { ComfyRunReceipt, SourcePreparation } from '../../../config/contracts/comfy/comfy-run.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { FileIdentity } from '../../files/file-identity.ts';
import type { MeteredFile } from '../../files/metered-copy.ts';
import type { StagedFile } from '../../files/project-file-storage.ts';
import type { ImageProcessingRequest, ImageProcessingResult } from '../runtimes/images/processing-request.ts';

export type StagedOutput = StagedFile & MeteredFile;

/** The region of a film that is to be repaired. */
export interface VideoRegionSource {
  projectId: string;
  assetId: string;
  annotation: JsonObject;
  /** Of the product's snapshot. */
  region?: JsonObject;
  /** The film's file. */
  source: string;
}

/** What a model is shown in place of the file itself. */
export interface StagedImage {
  bytes: Uint8Array;
  extension: string;
  identity: FileIdentity;
  preparation?: SourcePreparation;
}

export interface LocalEditRequest {
  projectId: string;
  run: ComfyRunReceipt;
  /** What the model made. */
  staged: StagedOutput;
  /** Where the region of a film lay in each frame. */
  trackedMask?: StagedOutput;
}

export interface LocalEditSettlement {
  staged: StagedOutput;
  media?: JsonObject;
  /** Fails when the source has changed since the region was chosen. Asked immediately before the result is stored. */
  validateSnapshot?(snapshot: ProjectSnapshot): Promise<void>;
  /** What was done, for the record of the result. */
  provenance?: JsonObject;
}

/** Puts pictures together, pixel by pixel. */
export interface PictureComposer {
  process(request: ImageProcessingRequest): Promise<ImageProcessingResult>;
}
