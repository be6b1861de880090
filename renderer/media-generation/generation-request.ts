// One generation of one node: what is asked for, what is told meanwhile, and what comes of it.

import type { AudioGenerationRecipe } from '../../config/canvas-model/kinds/audio-recipe.ts';
import type { CanvasNode, Point } from '../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import type { CloudMediaTask } from '../../config/contracts/cloud-media/provider-requests.ts';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import type { AudioGenerationBatch } from '../../config/contracts/models/audio-generation-batch.ts';
import type { GenerationOperation } from '../../config/contracts/models/generation-operations.ts';
import type { MediaRoute } from '../../config/contracts/models/media-routes.ts';
import type { ConnectedMediaReference } from '../media/connected-media-inputs.ts';

/** A film that belongs into a clip: however often it is asked for, its task is run once. */
export interface ClipOfRun {
  readonly taskId: string;
  /** The last frame of the clip before it. */
  readonly tail?: ConnectedMediaReference;
  /** It goes on from another clip, or another one from it. */
  readonly isChained?: boolean;
  readonly forPhone?: boolean;
}

export interface MediaGenerationRequest {
  projectId: string;
  canvasId?: string;
  /** For this run its data also says what is connected to it. */
  node: CanvasNode;
  kind: CloudMediaKind;
  operation: GenerationOperation;
  route?: MediaRoute;
  /** Where a result goes that needs a node of its own. */
  place?: Point;
  /** Whose media an edit starts from. */
  sourceNodeId?: string;
  requestSource?: string;
  agentRequestId?: string;
  /** The one service that an agent may pay for it. */
  paidTo?: string;
  /** A paired phone has asked for it. */
  forPhone?: boolean;
  /** Tries a voice out: nothing is written to the canvas. */
  workflowVoicePreview?: boolean;
  clip?: ClipOfRun;
  /** A model of this machine stays loaded until the last sound of its batch. */
  audioBatch?: AudioGenerationBatch;
  /** Only brings back what an earlier attempt made. */
  recoveryOnly?: boolean;
  /** Cancels until the work is handed to a backend. */
  signal?: AbortSignal;
  onOperation?: (update: MediaOperationUpdate) => void;
  /**
   * A provider has taken the order: whoever keeps the node notes the task, so that it outlives this window, and answers
   * whether that worked.
   */
  onCloudTask?: (task: CloudMediaTask) => Promise<boolean>;
}

export interface MediaOperationUpdate {
  operationId: string;
  status: string;
  /** 0 to 100. */
  progress: number;
  stage: string;
  cancelable: boolean;
  indeterminate?: boolean;
  error?: string;
  /** The tool that works, where nothing new is generated. */
  actionId?: string;
}

export interface MediaGenerationResult {
  backend: string;
  /** 'submitted': a cloud task that is followed elsewhere. */
  status: 'succeeded' | 'recovered' | 'submitted';
  assetId?: string;
  nodeId?: string;
  outputPath?: string;
  sha256?: string;
  size?: number;
  mediaUrl?: string;
  duration?: number;
  /** Of the project, when the result was written into it. */
  canonicalRevision?: number;
  ledgerId?: number;
  historyRef?: string;
  writebackTiming?: { startedAt: number; endedAt: number };
  runId?: string;
  promptId?: string;
  comfyHistoryRef?: string;
  outputs?: readonly JsonObject[];
  taskId?: string;
  metadata?: JsonObject;
  response?: unknown;
  preview?: { base64: string; mimeType: string };
}

/** What one generation has reached; a failure is explained by it. */
export interface GenerationRouteState {
  phase: 'preparation' | 'submitted' | 'settlement';
  route?: MediaRoute;
  operationId?: string;
  runId?: string;
  promptId?: string;
  taskId?: string;
  generationRecipe?: AudioGenerationRecipe;
  cloudTask?: CloudMediaTask;
  /** Of an earlier attempt whose output is being brought back. */
  retainedFailure?: JsonObject;
}
