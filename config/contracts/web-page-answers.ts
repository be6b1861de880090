// What becomes of a web page that is kept in a project, and of what is taken out of it.
import type { ProjectSnapshot, RevisionConflict, StoreWriteResult } from './project-answers.ts';
import type { WebPageContentKind, WebPageRecord, WebPageSourceElement } from './web-page.ts';

export interface WebPageSelectionPreview {
  kind: WebPageContentKind;
  text?: string;
  mediaUrl?: string;
  mediaAssetId?: string;
  /** The media came within the page: it isn't sent back. */
  embedded?: true;
}

export interface WebPageSelection {
  ok: true;
  selectionId: string;
  preview: WebPageSelectionPreview;
  expiresAt: number;
  sourceNodeId?: string;
  sourceAssetSha256?: string;
  sourceElement?: WebPageSourceElement;
  /** The same was selected before. */
  duplicate?: true;
  /** It is on the canvas already, as this node. */
  completed?: true;
  nodeId?: string;
}

export interface WebPageExtractionReceipt {
  ok: true;
  projectId: string;
  revision: number;
  nodeId: string;
  edgeId: string;
  assetId?: string;
  kind: WebPageContentKind;
  selectionId: string;
}

export interface WebPageCreationReceipt extends WebPageRecord {
  nodeId: string;
  assetId: string;
  sha256: string;
  size: number;
}

type Written<Receipt> = Omit<StoreWriteResult, keyof Receipt> &
  Receipt & { receipt: Receipt; snapshot: ProjectSnapshot };

/** What was asked for rests on an older state; nothing was written. */
export type StaleRevision =
  RevisionConflict | { ok: false; error: 'revision_conflict'; currentRevision: number };

export type WebPageCreated = Written<WebPageCreationReceipt & { ok: true }> | StaleRevision;
export type WebPageExtracted = Written<WebPageExtractionReceipt> | StaleRevision;
