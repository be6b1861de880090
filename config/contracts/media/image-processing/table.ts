// The limits and choices of image processing, as `imageProcessing.json` states them.
import type { JsonObject } from '../../json-values.ts';
import type { ImageOperationBackendDeclaration } from '../operation-backends.ts';
import table from './imageProcessing.json' with { type: 'json' };

interface Bounds {
  readonly minimum: number;
  readonly maximum: number;
  readonly default: number;
}

export interface PanoramaRange extends JsonObject {
  readonly patchSize: number;
  readonly fieldOfView: number;
  readonly radiusDegrees: number;
  readonly featherDegrees: number;
}

export interface ImageProcessingAction {
  readonly operation: string;
  /** Where `media-tools.json` names the model that fills parts in. */
  readonly repairDeclaration?: string;
}

/** A model that finds the subject of a picture. What else it holds says how it is fed, or a product of the user's says so. */
export interface ForegroundModelDeclaration extends JsonObject {
  readonly id: string;
  readonly label: string;
  readonly notice?: string;
  readonly domains?: readonly string[];
  readonly priority?: number;
  readonly productId?: string;
  /** A bare file name. */
  readonly relativePath?: string;
  /** Where it can be fetched: its address, size and licence. */
  readonly source?: JsonObject;
}

/** A program or a pair of models that cuts out subjects or splits pictures, and what it can do. */
export interface ApplicationBackendDeclaration
  extends Omit<ImageOperationBackendDeclaration, 'available' | 'domains'> {
  readonly label: string;
  readonly notice?: string;
  readonly adapterId: string;
  /** The models that it needs, by their part in it. */
  readonly products?: Readonly<Partial<Record<'selection' | 'matting' | 'grounding', string>>>;
  readonly domains?: readonly string[];
}

interface ImageProcessingTable {
  readonly version: number;
  readonly maximumSide: number;
  readonly maximumPixels: number;
  /** Of what a repair model is shown. */
  readonly maximumModelSide: number;
  /** That a model may use. */
  readonly threads: number;
  readonly maximumRecipeBytes: number;
  readonly maximumStrokes: number;
  readonly maximumPoints: number;
  readonly actions: Readonly<Record<string, ImageProcessingAction>>;
  readonly foreground: {
    readonly defaultModelId: string;
    readonly models: readonly ForegroundModelDeclaration[];
  };
  readonly operationBackends?: readonly ApplicationBackendDeclaration[];
  readonly eraseMaskPadding: Bounds;
  /** Null keeps the size that the picture has. */
  readonly outpaintLongEdges: Readonly<Record<string, number | null>>;
  readonly annotation: {
    readonly defaultSelectionMode: string;
    readonly selectionModes: readonly { readonly value: string; readonly label: string }[];
    readonly colorTolerance: Bounds & { readonly step: number };
    readonly guidanceColor: string;
    readonly color: string;
    readonly maximumPadding: number;
    readonly paddingRatio: number;
    readonly minimumFontSize: number;
    readonly maximumFontSize: number;
    readonly lineHeightFactor: number;
    readonly characterWidthFactor: number;
    readonly maximumCharacters: number;
  };
  readonly panoramaRepair: {
    readonly projectionDirectory: string;
    readonly defaultRange: string;
    readonly ranges: Readonly<Record<string, PanoramaRange>>;
  };
}

export const IMAGE_PROCESSING: ImageProcessingTable = table;
