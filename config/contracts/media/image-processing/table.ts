// The limits and choices of image processing, as `imageProcessing.json` states them.
import type { JsonObject } from '../../json-values.ts';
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

interface ImageProcessingTable {
  readonly version: number;
  readonly maximumSide: number;
  readonly maximumPixels: number;
  readonly maximumRecipeBytes: number;
  readonly maximumStrokes: number;
  readonly maximumPoints: number;
  readonly actions: Readonly<Record<string, { readonly operation: string }>>;
  readonly foreground: { readonly models: readonly { readonly id: string; readonly label: string }[] };
  readonly eraseMaskPadding: Bounds;
  /** Null keeps the size that the picture has. */
  readonly outpaintLongEdges: Readonly<Record<string, number | null>>;
  readonly annotation: {
    readonly defaultSelectionMode: string;
    readonly selectionModes: readonly { readonly value: string; readonly label: string }[];
    readonly colorTolerance: Bounds;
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
