// Pictures that the Codex command-line tool makes: what the page asks for, and what it gets.
import type { Point } from '../canvas-document.ts';
import type { JsonObject } from '../json-values.ts';

export const MAX_CODEX_REFERENCES = 5;
/** In pixels. */
export const CODEX_SIDE = { smallest: 256, largest: 3840 };

/**
 * These members are the ones needed to find an operation again; a full request extends them, so
 * the same `operationId` and project can be sent in either shape.
 */
export interface CodexImageRecovery {
  projectId: string;
  canvasId?: string;
  expectedRevision: number;
  sourceNodeId?: string;
  operationId: string;
}

export interface CodexImageRequest extends CodexImageRecovery {
  modelId: string;
  operation: string;
  input: {
    prompt: string;
    aspectRatio?: string;
    width?: number;
    height?: number;
    referenceAssetIds: readonly string[];
  };
  position: Point;
}

/**
 * Only `ok` is certain to be there. The type does not tie the other members to its value, so a
 * reader has to test each for undefined, also after a success.
 */
export interface CodexImageReceipt {
  ok: boolean;
  errorCode?: string;
  operationId?: string;
  recoverableOutputPath?: string;
  operationRecordPath?: string;
  assetId?: string;
  nodeId?: string;
  outputPath?: string;
  sha256?: string;
  revision?: number;
  ledgerId?: number;
  historyRef?: string;
  metadata?: JsonObject;
  native?: unknown;
  writebackTiming?: { startedAt: number; endedAt: number };
}
