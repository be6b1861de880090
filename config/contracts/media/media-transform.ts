// What callers ask of an action on a picture, a sound or a video, and what they get.

import type { Point } from '../canvas-document.ts';
import type { FailureValues } from '../failure.ts';
import type { JsonObject } from '../json-values.ts';

export interface MediaTransformRequest {
  projectId: string;
  /** The active canvas when absent. */
  canvasId?: string;
  actionId: string;
  /** None for a drawing: its node holds what is to be shown. */
  assetId?: string;
  /** The node that shows the asset; results appear beside it. */
  sourceNodeId: string;
  settings?: JsonObject;
  position?: Point;
  /** A short taste in place of a saved result, where the action has one. */
  preview?: true;
}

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

export interface OperationOfProject {
  projectId: string;
  operationId: string;
}

export interface MediaTransformStarted {
  ok: true;
  operation: MediaTransformOperation;
}

export type MediaTransformCancelled =
  | { ok: true; cancelled: boolean; alreadySettled?: true; operation: MediaTransformOperation }
  | { ok: false; cancelled: false; tooLate: true; operation: MediaTransformOperation };
