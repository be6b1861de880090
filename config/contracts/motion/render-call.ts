// How a page has a motion script run by the desktop.
import type { ProControlRequest, ProControlsResult } from './pro-controls.ts';
import type { MotionGeometry } from './render-geometry.ts';

export interface MotionRenderCall extends Partial<MotionGeometry> {
  projectId: string;
  canvasId: string;
  /** The drawing. */
  sourceNodeId: string;
  archive?: Uint8Array;
  source?: string;
  /** Answers the film instead of storing it. */
  preview?: boolean;
  control?: ProControlRequest;
  agentActionId?: string;
  motionProjectAssetId?: string;
}

export interface MotionRenderAnswer {
  ok: true;
  previewBytes?: Uint8Array;
  controls?: ProControlsResult;
  assetId?: string;
  nodeId?: string;
  revision?: number;
  ledgerId?: number;
}
