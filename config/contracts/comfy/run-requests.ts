// What callers ask of the runs on ComfyUI, and what they are told.
import type { FailureValues } from '../failure.ts';
import type { JsonObject } from '../json-values.ts';
import type { ModelProductSelection } from '../models/product-selection.ts';
import type { ComfyInputIssue } from './comfy-input-constraints.ts';
import type { ComfyInputValue, ComfyRunReceipt, ComfySourceBinding, PromotedOutput } from './comfy-run.ts';
import type { ComfyPromptGraph } from './prompt-graph.ts';

export interface ComfyRunRequest {
  projectId?: string;
  canvasId?: string;
  /** Needed unless a node class or a product is named. */
  workflowId?: string;
  /** In place of the workflow's own graph. */
  workflowGraph?: ComfyPromptGraph;
  nativeNodeClass?: string;
  nativeCanvasGraph?: boolean;
  productSelection?: ModelProductSelection;
  inputValues?: readonly ComfyInputValue[];
  /** The node that the run generates for. */
  sourceNodeId?: string;
  sourceNodeIds?: readonly string[];
  sourceBindings?: readonly ComfySourceBinding[];
  sourceAssetId?: string;
  sourceInputNodeId?: string;
  sourceInputParameter?: string;
  sourceInputKind?: string;
  audioTextSourceNodeIds?: readonly string[];
  operation?: string;
  mediaActionId?: string;
  /** Of a region that a product edits. */
  imageAnnotation?: { sourceAssetId: string; actionId: string; settings: JsonObject };
  videoAnnotation?: { sourceAssetId: string; settings: JsonObject };
  /** A saved connection; the one in use when absent. */
  serviceId?: string;
  clipTaskId?: string;
  agentRequestId?: string;
  outputBinding?: string;
  generationRecipe?: unknown;
  audioPreview?: string;
  voiceAdjustment?: unknown;
}

export interface ComfyRunPreflight {
  ok: boolean;
  /** Only a running ComfyUI can tell all of it. */
  mode: 'live' | 'static';
  runtimeStarted: false;
  /** Told where no ComfyUI runs: whether there is one that could be started. */
  managedRootKnown?: boolean;
  projectId: string;
  workflowId: string;
  issues: ComfyInputIssue[];
  modelStatus: { name: string; available: boolean }[];
}

/** The prompt was not taken: `submitted` is false where nothing had reached ComfyUI. */
export interface ComfyRunRefusal {
  ok: false;
  error: string;
  submitted?: false;
  code?: string;
  message?: string;
  values?: FailureValues;
  issues?: ComfyInputIssue[];
}

export type ComfyRunQueued = (ComfyRunReceipt & { ok: true }) | ComfyRunRefusal;

export interface ComfyRunOfProject {
  projectId: string;
  runId: string;
}

export interface ComfyRunRecovery {
  projectId: string;
  recovered: ComfyRunReceipt[];
  errors?: { runId: string; error: string }[];
}

export type ComfyRunCancelled = ComfyRunReceipt & { ok: true; idempotent?: true; cancelOutcome?: 'unknown' };

export interface ComfyOutputPromotion extends ComfyRunOfProject {
  canvasId?: string;
  /** Of a result that needs a node of its own. */
  position?: { x: number; y: number };
  attachClipId?: string;
  preserveSource?: boolean;
}

export interface ComfyOutputsPromoted {
  ok: true;
  outputs: readonly PromotedOutput[];
  run: ComfyRunReceipt;
  /** The node still lacks a sound that is made from what it now says. */
  currentGenerationRequired?: boolean;
}

/** Of a run that only tries a voice out. */
export interface ComfySoundPreview {
  ok: true;
  preview: { base64: string; mimeType: string };
}
