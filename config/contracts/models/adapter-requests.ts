// What callers ask of a model that runs on this machine by an adapter, and what they get.
import type { Point } from '../canvas-document.ts';
import type { Failure } from '../failure.ts';
import type { JsonObject } from '../json-values.ts';
import type { AudioDialogueMixReceipt } from '../media/audio-dialogue.ts';
import { loose, optional, record } from '../schema.ts';

export const MODEL_INSPECTION = record({ modelId: loose<string>() });
export const MODEL_PREFLIGHT = record({
  ...MODEL_INSPECTION.members,
  /** "generate" when absent. */
  operation: optional(loose<string>()),
  /** Whether its worker is asked, too; true when absent. */
  runProbe: optional(loose<boolean>()),
  prepareSpeech: optional(loose<boolean>()),
});

/** What is wrong with one is answered as a refusal, which says that no model was asked. */
export interface ModelAdapterRequest {
  projectId?: string;
  canvasId?: string;
  modelId: string;
  /** "generate" when absent; the others need a source node. */
  operation?: string;
  sourceNodeId?: string;
  /** The prompt, and what the model declares. */
  input: JsonObject;
  /** Of how a voice sounds. */
  voiceAdjustment?: unknown;
  /** Answers a taste of the voice, and saves nothing. */
  preview?: boolean;
  normalizeDialogueLoudness?: boolean;
  outputBinding?: string;
  generationRecipe?: unknown;
  /** The nodes whose text is spoken. */
  audioTextSourceNodeIds?: readonly string[];
  /** Sounds that are made one after the other: the model stays loaded between them. */
  audioBatch?: unknown;
  expectedRevision?: number;
  position?: Point;
  /** Whose progress the work is shown with. */
  progressId?: string;
  agentRequestId?: string;
  /** Digests of the programs that its user has read before they start. */
  readCode?: readonly string[];
}

/** A result that is on the canvas. */
export interface GeneratedMediaReceipt {
  ok: true;
  assetId: string;
  nodeId: string;
  outputPath: string;
  revision: number;
  ledgerId?: number;
  sha256: string;
  metadata?: JsonObject;
  writebackTiming?: { startedAt: number; endedAt: number };
}

export interface ModelAdapterReceipt extends GeneratedMediaReceipt {
  backend: string;
  modelId: string;
  generationRequestId?: string;
  mediaUrl?: string;
}

/** With a path the result exists and could not be written; `submitted` is false where no model was asked. */
export interface GeneratedMediaRefusal {
  ok: false;
  code?: string;
  error?: string;
  errorCode?: string;
  message?: string;
  recoverableOutputPath?: string;
  submitted?: false;
  values?: Failure['values'];
}

/** Bytes that a cloud provider has made. */
export interface GeneratedBytes {
  projectId: string;
  canvasId?: string;
  sourceNodeId?: string;
  kind: string;
  base64: string;
  operation?: string;
  outputBinding?: string;
  generationRecipe?: unknown;
  generationParametersUnknown?: true;
  /** The sound is a whole dialogue, and this tells where each line lies in it. */
  audioDialogueMix?: AudioDialogueMixReceipt;
  /** What a service has painted of a picture into which it can't be put any more. */
  isPartAlone?: true;
  providerId: string;
  modelId: string;
  /** Both together: the result of one task is written once. */
  providerTaskId?: string;
  providerTaskSourceNodeId?: string;
  expectedRevision?: number;
  position?: Point;
}
