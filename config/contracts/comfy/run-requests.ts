// What callers ask of the runs on ComfyUI, and what they are told.
import type { Point } from '../canvas-document.ts';
import type { FailureValues } from '../failure.ts';
import { NODE_ID } from '../identifiers.ts';
import type { JsonObject } from '../json-values.ts';
import type { ModelProductSelection } from '../models/product-selection.ts';
import { IN_PROJECT } from '../operations/inputs.ts';
import { anything, coded, flag, loose, type Of, optional, record, text, textLike } from '../schema.ts';
import type { ComfyInputIssue } from './comfy-input-constraints.ts';
import type { ComfyInputValue, ComfyRunReceipt, PromotedOutput } from './comfy-run.ts';
import type { ComfyPromptGraph } from './prompt-graph.ts';
import type { ComfySourceBinding } from './source-binding.ts';

/** Whatever is wrong with one is answered as a refusal, by who prepares the run. */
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
  /** Whose width and height are those of the picture that is redrawn: the server finds the nearest that fits. */
  inheritedImageSizeNodeIds?: readonly string[];
  /** Of a region that a product edits. */
  imageAnnotation?: { sourceAssetId: string; actionId: string; settings: JsonObject };
  videoAnnotation?: { sourceAssetId: string; settings: JsonObject };
  /** Of the connected texts that a prompt was written with: the server adds them to no other. */
  preparedNimbraContextSha256?: string;
  /** A saved connection; the one in use when absent. */
  serviceId?: string;
  clipTaskId?: string;
  agentRequestId?: string;
  /** A paired phone has asked for it. */
  forPhone?: boolean;
  /** Digests of the code that its user has read and agreed to: see `code-agreement.ts`. */
  readCode?: readonly string[];
  outputBinding?: string;
  generationRecipe?: unknown;
  audioPreview?: string;
  voiceAdjustment?: unknown;
}

/** A call of one of the few routes of ComfyUI that are open to pages. */
export const PROXIED_REQUEST = record({
  path: coded('COMFY_PROXY_ROUTE_FORBIDDEN', text),
  method: optional(loose<'GET' | 'POST'>()),
  /** A saved connection; the one in use when absent. */
  serviceId: optional(loose<string>()),
  /** Of the ComfyUI that the caller means: it may have been changed meanwhile. */
  expectedMode: optional(loose<string>()),
  expectedOrigin: optional(loose<string>()),
  /** Of the nodes that ComfyUI tells of, those that the caller needs: with thousands of models, all are a hundred megabytes. */
  nodeTypes: optional(loose<readonly string[]>()),
  /** A picture, where one is uploaded. */
  upload: optional(anything),
  body: optional(anything),
});
export type ProxiedRequest = Of<typeof PROXIED_REQUEST>;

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

export const COMFY_RUN_ID = /^[0-9a-f-]{36}$/i;

export const ONE_RUN = record({
  ...IN_PROJECT,
  runId: coded('comfy_run_id_invalid', textLike(COMFY_RUN_ID)),
});
export const RUN_WAIT = record({
  ...ONE_RUN.members,
  timeoutMs: optional(loose<number>()),
  /** The node of the run says how it ended. */
  isTold: optional(loose<boolean>()),
});
export const RUN_CANCELLATION = record({
  ...ONE_RUN.members,
  /** ComfyUI may stop whatever it works on. */
  allowGlobalInterrupt: optional(loose<boolean>()),
});
export const RUN_LISTING = record({
  ...IN_PROJECT,
  /** Only those whose results a node still waits for. */
  awaited: optional(loose<boolean>()),
});
export type OneRun = Of<typeof ONE_RUN>;
export type RunWait = Of<typeof RUN_WAIT>;
export type RunCancellation = Of<typeof RUN_CANCELLATION>;
export type RunListing = Of<typeof RUN_LISTING>;

export interface ComfyRunRecovery {
  projectId: string;
  recovered: ComfyRunReceipt[];
  errors?: { runId: string; error: string }[];
}

export type ComfyRunCancelled = ComfyRunReceipt & { ok: true; idempotent?: true; cancelOutcome?: 'unknown' };

export const OUTPUT_PROMOTION = record({
  ...ONE_RUN.members,
  /** Of a result that needs a node of its own. */
  position: optional(loose<Point>()),
  attachClipId: optional(coded('COMFY_OUTPUT_CLIP_BINDING_INVALID', textLike(NODE_ID))),
  preserveSource: optional(coded('COMFY_OUTPUT_RECOVERY_INTENT_INVALID', flag)),
});
export type OutputPromotion = Of<typeof OUTPUT_PROMOTION>;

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
