// What the picture program is asked for, and what it answers. Which tool needs what stands in `TOOLS`.
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { ImageProcessingRecipe } from '../../../../config/contracts/media/image-processing/recipe.ts';
import type { ImageProcessingAttachment } from './attachments.ts';
import type { ForegroundMaskSource, PictureSize } from './operation-adapter.ts';

export interface ImageProcessingRequest {
  readonly source: string;
  /** Computed when absent. */
  readonly sourceSha256?: string;
  readonly actionId: string;
  readonly settings?: JsonObject;
  /** The caller's: every file of the run is written here, and stays. */
  readonly workDir: string;
  /** Needed where the picture isn't looked at first: see `TOOLS`. */
  readonly dimensions?: PictureSize | undefined;
  readonly maskSource?: ForegroundMaskSource | undefined;
  /** What a model has made of the picture, or another picture for a part of it. */
  readonly editedSource?: string;
  readonly editedSha256?: string;
  /** The canvas of the model. */
  readonly workDimensions?: PictureSize;
  /** How that canvas lies over the picture. */
  readonly referenceFrame?: 'model-stretch' | 'model-contain';
  readonly referencePadding?: { readonly mode: 'solid'; readonly color: readonly number[] };
  readonly signal?: AbortSignal | undefined;
  onProgress?(percent: number, stage?: string): void;
}

export interface ImageProcessingOutput extends JsonObject {
  readonly role: string;
  readonly file: string;
  readonly width: number;
  readonly height: number;
  readonly path: string;
}

export interface ImageProcessingResult {
  readonly recipe: ImageProcessingRecipe;
  readonly outputs: readonly ImageProcessingOutput[];
  readonly provenance: JsonObject;
  readonly sourceGeometry?: PictureSize & { readonly orientation: 'exif-transposed' };
  readonly mask?: PictureSize & { readonly path: string };
  readonly attachments?: readonly ImageProcessingAttachment[];
}

interface Tool {
  /** Whether a model or program may have to find what belongs to the subject. */
  readonly needsMask?: true;
  /** The picture is looked at before anything else. */
  readonly looksFirst?: true;
  /** It marks or fills a region; its result has the size of the picture, whatever that is. */
  readonly ofAnnotation?: true;
  readonly takesEdited?: true;
  /** A model fills parts in. */
  readonly repairs?: true;
}

const MASKED: Tool = { needsMask: true };
const MENDING: Tool = { repairs: true };
const MARKING: Tool = { ofAnnotation: true };

export const TOOLS: Readonly<Record<string, Tool>> = {
  'remove-background': MASKED,
  'foreground-background': MASKED,
  'element-layers': MASKED,
  erase: MENDING,
  outpaint: MENDING,
  'panorama-repair': MENDING,
  'outpaint-reference': { looksFirst: true },
  'outpaint-composite': { looksFirst: true, takesEdited: true },
  'annotation-reference': MARKING,
  'annotation-selection-preview': MARKING,
  'annotation-composite': { ...MARKING, takesEdited: true },
};
