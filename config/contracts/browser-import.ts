import type { RevisionConflict } from './project-answers.ts';
import { coded, filledText, loose, number, type Of, optional, record, type Schema, where } from './schema.ts';
import { COORDINATE } from './values/place.ts';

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

/** Whatever it names besides, one that nobody waits for is told as such. */
export const ONE_IMPORT = record({ requestId: loose<string>() });

export const IMPORT_POSITION = record({ x: COORDINATE, y: COORDINATE });
const approval = <Said extends Schema<unknown>>(schema: Said) =>
  coded('BROWSER_IMPORT_APPROVAL_INVALID', schema);
export const BROWSER_IMPORT_APPROVAL = record({
  ...ONE_IMPORT.members,
  projectId: approval(filledText),
  canvasId: optional(loose<string>()),
  expectedRevision: approval(where(number, Number.isSafeInteger)),
  position: approval(IMPORT_POSITION),
  /** Beside what stands there already. */
  avoidOverlap: optional(loose<boolean>()),
});
export type BrowserImportApproval = Of<typeof BROWSER_IMPORT_APPROVAL>;

export type BrowserImportAnswer =
  | ({ ok: true } & BrowserImportReceipt)
  | { ok: false; error: string; currentRevision?: number }
  | RevisionConflict;

export type BrowserImportQueued =
  | { accepted: true; request: BrowserImportRequest }
  | { accepted: false; duplicate: true; request: BrowserImportRequest }
  | { accepted: false; duplicate: true; completed: BrowserImportReceipt };
