// What callers ask of an action on a picture, a sound or a video, and what they get.

import type { Point } from '../canvas-document.ts';
import type { FailureValues } from '../failure.ts';
import type { JsonObject } from '../json-values.ts';
import { coded, loose, type Of, optional, record, text } from '../schema.ts';

const SOURCE = coded('MEDIA_TRANSFORM_SOURCE_REQUIRED', text);
/** Which of them there must be, and what the settings may be, is up to the action. */
export const MEDIA_TRANSFORM = record({
  projectId: optional(loose<string>()),
  /** The active canvas when absent. */
  canvasId: optional(loose<string>()),
  actionId: loose<string>(),
  /** None for a drawing: its node holds what is to be shown. */
  assetId: optional(SOURCE),
  /** The node that shows the asset; results appear beside it. */
  sourceNodeId: optional(SOURCE),
  settings: optional(loose<JsonObject>()),
  position: optional(loose<Point>()),
  /** An agent asks for it, and may take it back. */
  byAgent: optional(loose<true>()),
  /** A short taste in place of a saved result, where the action has one. */
  preview: optional(loose<true>()),
  /** What is said in a recording that a voice is to imitate: changes no node. */
  referenceOnly: optional(loose<true>()),
  /** In place of project and node: a voice of the library, whose words are wanted. */
  voiceId: optional(loose<string>()),
  /** Only whether its words are known. */
  verifyOnly: optional(loose<boolean>()),
});
export type MediaTransformRequest = Of<typeof MEDIA_TRANSFORM>;

export interface MediaTransformOutput {
  assetId: string;
  /** Absent on an attachment, which has no node. */
  nodeId?: string;
  attachment?: boolean;
  outputPath: string;
  revision: number;
  ledgerId?: number;
  mimeType: string;
  kind: string;
  /** The part of this result among those of the action. */
  role: string;
  transform?: JsonObject;
  /** Kept for later edits; nobody looks at it by itself. */
  internalImageProcessingEvidence?: true;
}

/** The members of the first output stand beside the list of all. */
export type MediaTransformResult = MediaTransformOutput & {
  ok: true;
  backend: 'native-runtime';
  actionId: string;
  outputs: MediaTransformOutput[];
  /** It was there already: nothing was computed. */
  reused?: boolean;
  sourceNodeId?: string;
};

/** Finished work that could not be saved. It is not made again by itself. */
export interface MediaTransformRecovery {
  retryGeneration: false;
  sourceNodeId: string;
  sourceAssetId: string;
  outputs: { path: string; kind: string; mimeType: string; role: string; attachment: boolean }[];
  workDir: string;
  /** Written before the picture was handed to a program or model that finds its subject or layers. */
  externalMaskDispatch?: string;
  maskStageStatus?: 'completed' | 'no-match' | 'failed' | 'unknown';
  retainedStageFiles?: { path: string }[];
  /** What was kept, in a sentence. */
  stageEvidence?: string;
  operationId?: string;
  nativeTransformFailure?: JsonObject;
  /** Of a panorama: what to ask again. */
  actionId?: string;
  settings?: JsonObject;
}

export type MediaTransformStatus =
  'queued' | 'running' | 'cancelling' | 'committing' | 'succeeded' | 'failed' | 'cancelled';

export interface MediaTransformOperation {
  operationId: string;
  /** Absent for a voice of the library. */
  projectId?: string;
  voiceId?: string;
  actionId: string;
  sourceNodeId: string;
  status: MediaTransformStatus;
  /** 0 to 100. */
  progress: number;
  stage: string;
  createdAt: number;
  updatedAt: number;
  result?: MediaTransformResult;
  error?: string;
  /** Where the text alone doesn't tell it. */
  errorCode?: string;
  errorValues?: FailureValues;
  /** Why the subject of a picture could not be selected. */
  failure?: JsonObject;
  recovery?: MediaTransformRecovery;
}

/** Of a project, or of a voice in the library. */
export const ONE_OPERATION = record({
  projectId: optional(loose<string>()),
  voiceId: optional(loose<string>()),
  operationId: loose<string>(),
});
export type OneOperation = Of<typeof ONE_OPERATION>;

export interface MediaTransformStarted {
  ok: true;
  operation: MediaTransformOperation;
}

export type MediaTransformCancelled =
  | { ok: true; cancelled: boolean; alreadySettled?: true; operation: MediaTransformOperation }
  | { ok: false; cancelled: false; tooLate: true; operation: MediaTransformOperation };
