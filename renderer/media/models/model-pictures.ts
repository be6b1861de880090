// What the preview of a 3D model has done with the pictures that it takes. It is given these by whoever shows it.
import type { Vector } from '../resources/model-view.ts';
import type { MultiViewPreset } from './multi-view-preset.ts';

interface ShownModel {
  projectId: string;
  /** Of the model's node. */
  canvasId?: string;
  modelAssetId: string;
  sourceNodeId?: string;
  modelRotation: Vector;
}

export interface FourViewRequest extends ShownModel {
  label: string;
  /** Of the bytes that the preview shows. */
  modelSha256: string;
  /** With the angle of the front, in degrees. */
  photograph(preset: MultiViewPreset): { sheet: HTMLCanvasElement; heading: number };
}

export interface PlanExportRequest extends ShownModel {
  settings: Readonly<Record<string, unknown>>;
  position: { x: number; y: number };
}

export interface ModelPictures {
  saveFourViews(request: FourViewRequest): Promise<{ assetId: string; name: string }>;
  exportPlan(request: PlanExportRequest): Promise<{ assetId: string; response: { recovered: boolean } }>;
}

/** Nobody may try again: the picture may be there. */
export const isUncertainImport = (error: unknown): boolean =>
  (error as { code?: unknown } | undefined)?.code === 'MODEL_STORYBOARD_IMPORT_OUTCOME_UNKNOWN';
