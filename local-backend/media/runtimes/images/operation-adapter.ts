// What a program or model has to offer that cuts out subjects or splits pictures into layers for the picture tools.
import type { Failure } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { ApplicationBackendDeclaration } from '../../../../config/contracts/media/image-processing/table.ts';

export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

/** A file of the project, as it was when it was chosen. */
export interface BoundFile {
  readonly path: string;
  readonly sha256: string;
  readonly contentVersion: number;
}

/** What a request says about an earlier selection, resolved to files of the same project. */
export interface ForegroundMaskSource {
  /** A mask that is corrected. */
  readonly path?: string;
  readonly sha256?: string;
  readonly kind?: 'existing-result-alpha' | 'continuous-mask';
  readonly contentVersion?: number;
  readonly modelSha256?: string;
  readonly preprocessingVersion?: string;
  /** What a selection model has left, to go on from. */
  readonly selectionState?: BoundFile;
  /** The picture that a cut-out was made from: it is worked on in place of the cut-out. */
  readonly executionSource?: BoundFile & {
    readonly assetId: string;
    /** As stored, before the picture is turned as it is shown. */
    readonly encodedDimensions: readonly number[];
    readonly dimensions: readonly number[];
    readonly continuation: JsonObject;
  };
  readonly edgeRefinement?: { readonly instance: BoundFile; readonly executionInput: BoundFile };
}

export interface ImageOperationAdapter {
  /** Starts nothing, loads nothing, and never fails. */
  describe(context: AdapterContext): Promise<AdapterState> | AdapterState;
  prepareMask?(request: MaskRequest): Promise<MaskReceipt>;
  prepareLayers?(request: LayersRequest): Promise<LayersReceipt>;
}

export interface AdapterContext {
  readonly managedRoot: string;
  readonly declaration: ApplicationBackendDeclaration;
}

export interface AdapterState {
  readonly available: boolean;
  /** It has checked the installation that it would start. */
  readonly runtimeVerified: boolean;
  /** Why it isn't usable, where a person can do something about it. */
  readonly problem?: Failure;
}

export interface LayersRequest extends AdapterContext {
  /** A PNG of the picture as people see it. */
  readonly source: string;
  readonly sourceSha256: string;
  readonly dimensions: PictureSize;
  /** Everything is written here. */
  readonly workDir: string;
  /** The recipe of the tool. */
  readonly settings: JsonObject;
  readonly signal?: AbortSignal;
}

export interface MaskRequest extends LayersRequest {
  /** Where the mask belongs. */
  readonly output: string;
  readonly maskSource?: ForegroundMaskSource;
}

/** A file of the work folder that is kept as evidence. */
export interface StageFile {
  readonly file: string;
  readonly role: string;
  readonly mimeType: string;
}

export interface MaskReceipt extends JsonObject {
  readonly path: string;
  readonly channel: 'alpha' | 'luminance';
  readonly method: string;
  readonly preprocessingVersion: string;
  readonly attachments?: readonly StageFile[];
}

export interface LayersReceipt extends JsonObject {
  /** From the back to the front. */
  readonly layers: readonly ({ readonly file: string; readonly name?: string } & JsonObject)[];
  /** Whether a model has painted what was hidden. */
  readonly reconstructed: boolean;
  readonly attachments?: readonly StageFile[];
}
