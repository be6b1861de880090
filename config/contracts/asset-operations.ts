// What the operations on a project's media take and answer.
import type { CanvasDocument, Point, Size } from './canvas-document.ts';
import type { RecordedWrite, RevisionConflict, StoreWriteResult } from './project-answers.ts';
import type { ProjectAsset } from './project-asset.ts';

export type ImportKind = 'image' | 'video' | 'audio' | 'file';

/** One file on its way into the project, and the node that is to show it. */
export interface AssetImportItem {
  kind: ImportKind;
  /** Of the node to create or to fill; items that only attach name one too. */
  nodeId: string;
  assetId?: string;
  /** An absolute path of this machine. */
  sourcePath: string;
  label?: string;
  position?: Point;
  size?: Size;
  /** The node that the media was made from: of the canvas, or of an earlier item. */
  sourceNodeId?: string;
  /** Laid over the asset's record and the node's data. */
  metadata?: Record<string, unknown>;
  mimeType?: string;
  /** Of the content, when the caller has computed them: believed only inside the back end. */
  sha256?: string;
  byteSize?: number;
  /** Stores the content again although the project has it. */
  forceCopy?: boolean;
  replaceEmptyNode?: true;
  /** Registers the asset without a node. */
  attachOnly?: boolean;
  bindGeneratedClip?: true;
}

export interface ImportAudit {
  runId?: string;
  promptId?: string;
  workflowId?: string;
}

export interface AssetImportBatch {
  /** 1 to 100. */
  items: AssetImportItem[];
  expectedRevision: number;
  /**
   * Whatever else was edited since that revision, as long as the source nodes are there: work of minutes must not be lost
   * to somebody who keeps drawing. From outside the back end only for items that attach.
   */
  onAnyRevision?: true;
  /** A person asked for it at the canvas, so undo takes its cards away again. What comes in by itself stays. */
  isStep?: true;
  /** An agent did: it is a step, too, and the agent may take it back. */
  byAgent?: true;
  /** A clip-studio node whose library takes the media in. */
  attachToDezuDezuruNodeId?: string;
  audit?: ImportAudit;
}

export type SingleAssetImport = AssetImportItem & {
  expectedRevision: number;
  audit?: ImportAudit;
  byAgent?: true;
};

export interface AssetPlacement {
  requestedAssetId?: string;
  assetId: string;
  nodeId: string;
  sha256: string;
  size: number;
  /** No new content was stored. */
  reused: boolean;
}

export interface ImportCounts {
  assetsCreated: number;
  assetsReused: number;
  placements: AssetPlacement[];
}

export type AssetsImported = StoreWriteResult & ImportCounts & { batch: true; count: number };
export type AssetImported = StoreWriteResult &
  ImportCounts & { nodeId: string; assetId: string; artifactPath: string };

export interface OwnedFileImport {
  /** Relative to the project's folder, with "/" between its parts. */
  path: string;
  expectedRevision: number;
  label?: string;
  position?: Point;
  actionId?: string;
}

export type OwnedFileImported =
  | {
      ok: true;
      projectId: string;
      path: string;
      assetId: string;
      nodeId: string;
      kind: ImportKind;
      sha256: string;
      size: number;
      metadata: Record<string, unknown>;
      revision: number;
      ledgerId?: number;
      placements: AssetPlacement[];
    }
  | { ok: false; error: string; projectId: string; path: string; currentRevision?: number };

export interface ChangeOfAsset {
  assetId: string;
  expectedRevision: number;
}

export interface AssetPromotion extends ChangeOfAsset {
  nodeId: string;
  nodeType?: string;
  position?: Point;
  size?: Size;
}

/** The last picture of a film, for the node that goes on from there. */
export interface DerivedFrame extends ChangeOfAsset {
  /** Of both nodes; the active one when absent. */
  canvasId?: string;
  sourceAssetId: string;
  sourceNodeId: string;
  targetNodeId: string;
  /** Of the film that the picture was taken from. */
  sourceSha256: string;
  artifactPath: string;
  sha256: string;
  size: number;
  /** In seconds. */
  atSec: number;
}

/** `artifactPath` is the file that the project keeps: one of its own, if it had these bytes before. */
export type DerivedFrameAnswer =
  | ((Partial<StoreWriteResult> & { ok: true; idempotent?: true }) & {
      assetId: string;
      nodeId: string;
      artifactPath: string;
    })
  | RevisionConflict;

export interface ManagedAssetUpdate extends ChangeOfAsset {
  patch: Partial<ProjectAsset>;
  action?: string;
  summary?: string;
  /** With the next two: the proof that an agent's file write is the one it was allowed to make. */
  actionId?: string;
  previousSha256?: string;
  fileWriteBasis?: unknown;
}

export type AssetUpdated = StoreWriteResult & { asset: ProjectAsset };
/** An agent has written to a file, and the canvas is no longer the one that it saw. */
export interface FileWriteRefused {
  ok: false;
  error: 'file_content_document_changed';
}
export type AssetUpdateAnswer = AssetUpdated | RevisionConflict | FileWriteRefused;
export type CanvasWriteAnswer = StoreWriteResult | RevisionConflict;

export interface ArtifactWrite {
  assetId: string;
  /** A data URL: JPEG for captures and previews, PNG for waveforms. */
  dataUrl: string;
  metadata?: { kind?: string; sourceNodeId?: string; sourceMediaId?: string; label?: string };
  expectedRevision: number;
}

export type ArtifactWritten = RecordedWrite & { artifactPath: string; assetId: string };

export interface AssetBlobGcPlan {
  projectId: string;
  candidates: { blobId: string; sha256: string; size: number; artifactPath: string; createdAt: number }[];
  count: number;
  bytes: number;
  confirmationToken: string;
}

export interface StagedUpload {
  ok: true;
  projectId: string;
  /** What a commit names. */
  path: string;
  relative: string;
  staged: true;
  size: number;
  sha256: string;
  mimeType: string;
}

/** A staged file and where it goes. */
export type UploadCommitItem = Partial<Omit<AssetImportItem, 'sourcePath' | 'byteSize'>> & {
  stagingPath: string;
  name?: string;
};

export interface UploadCommit {
  /** A UUID chosen by the client: the same commit sent again is answered, not repeated. */
  operationId: string;
  /** 1 to 30. */
  items: UploadCommitItem[];
  expectedRevision: number;
  /** Only for items that attach. */
  onAnyRevision?: true;
  isStep?: true;
  attachToDezuDezuruNodeId?: string;
  audit?: ImportAudit;
}

export interface UploadCommitReceipt {
  ok: true;
  projectId: string;
  revision: number;
  operationId: string;
  committed: Omit<AssetPlacement, 'requestedAssetId'>[];
  document: CanvasDocument;
  updatedAt?: number;
  ledgerId?: number;
  count?: number;
  assetsCreated?: number;
  assetsReused?: number;
  placements?: AssetPlacement[];
  /** The commit had been done before. */
  idempotent?: true;
}

export type UploadCommitAnswer = UploadCommitReceipt | RevisionConflict;

export interface ProjectFileEntry {
  id: string;
  name: string;
  path: string;
  type: string;
  mimeType?: string;
  size?: number;
  sha256?: string;
  status?: string;
  updatedAt?: number;
}

/** Nothing was left to do. */
export interface AlreadyDone {
  ok: true;
  projectId: string;
  revision: number;
  idempotent: true;
}

export type FileChangeAnswer = AssetUpdateAnswer | AlreadyDone;

export interface UploadReleased {
  ok: true;
  projectId: string;
  operationId: string;
}

export interface FileContent {
  projectId: string;
  assetId: string;
  content: string;
  sha256: string;
}
