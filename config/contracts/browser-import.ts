// What a browser extension sends, from its arrival to the node that it becomes.
import type { Point } from './canvas-document.ts';
import type { RevisionConflict } from './project-answers.ts';

export type BrowserImportKind = 'text' | 'image' | 'audio' | 'video';

/** Of a film, in seconds. */
export interface BrowserImportClip {
  start: number;
  end: number;
}

export interface BrowserImportProgress {
  stage: 'preparing' | 'downloading' | 'processing' | 'saving';
  /** Over all downloads of the import. */
  receivedBytes: number;
  totalBytes?: number;
}

export interface BrowserImportRequest {
  requestId: string;
  kind: BrowserImportKind;
  sourceUrl: string;
  sourceTitle: string;
  text?: string;
  mediaUrl?: string;
  clip?: BrowserImportClip;
  receivedAt: number;
  /** It came signed by the paired extension. */
  direct?: true;
  /** While it is being imported. */
  progress?: BrowserImportProgress;
}

export interface BrowserImportReceipt {
  requestId: string;
  projectId: string;
  nodeId: string;
  kind: BrowserImportKind;
  /** The project had the same content already. */
  reused: boolean;
  revision: number;
  ledgerId?: number;
  completedAt: number;
}

export interface BrowserImportApproval {
  requestId: string;
  projectId: string;
  canvasId?: string;
  expectedRevision: number;
  position: Point;
  /** Beside what stands there already. */
  avoidOverlap?: boolean;
}

export type BrowserImportAnswer =
  | ({ ok: true } & BrowserImportReceipt)
  | { ok: false; error: string; currentRevision?: number }
  | RevisionConflict;

export type BrowserImportQueued =
  | { accepted: true; request: BrowserImportRequest }
  | { accepted: false; duplicate: true; request: BrowserImportRequest }
  | { accepted: false; duplicate: true; completed: BrowserImportReceipt };
