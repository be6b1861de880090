// A web page that is kept in a project: where it came from, and what is taken out of it.
import type { Point } from './canvas-document.ts';
import type { OnCanvas } from './operations/inputs.ts';
import type { ProjectSnapshot, RevisionConflict, StoreWriteResult } from './project-answers.ts';

/** Stands in the node's `data.webPage`, and with the page's asset. */
export interface WebPageRecord {
  version: 1;
  /** The address that was asked for. */
  sourceUrl?: string;
  /** Of the document that was kept, after redirects. */
  finalUrl?: string;
  /** What the page's relative addresses go by. */
  baseUrl?: string;
  /** The file of the project that the page was made from. */
  sourceAssetId?: string;
}

export type WebPageSource = { kind: 'url'; url: string } | { kind: 'asset'; assetId: string };

export interface WebPageCreation extends OnCanvas {
  expectedRevision: number;
  source: WebPageSource;
  position?: Point;
  title?: string;
}

export type WebPageContentKind = 'text' | 'image' | 'audio' | 'video';

/** The element of the shown page that something came from. */
export interface WebPageSourceElement {
  selector: string;
  tagName: string;
  attribute?: string;
  textRange?: { start: number; end: number };
}

export interface WebPageSelectionRequest extends OnCanvas {
  sourceNodeId: string;
  /** Of the page's file as it was shown. */
  sourceAssetSha256: string;
  sourceElement: WebPageSourceElement;
  kind: WebPageContentKind;
  text?: string;
  mediaUrl?: string;
  dataUrl?: string;
  mediaAssetId?: string;
}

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

export interface WebPageExtraction extends OnCanvas {
  selectionId: string;
  expectedRevision: number;
  position: Point;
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

export const MAX_WEB_PAGE_BYTES = 2 * 1024 * 1024;
export const WEB_PAGE_FRAME_PATH = /^\/api\/web-pages\/frame\/[0-9a-f]{64}$/;

/** The page's scripts run, but as nobody: without the origin of the server that sends them. */
export const FRAME_HEADERS = Object.freeze({
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store, max-age=0',
  Pragma: 'no-cache',
  Expires: '0',
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  'Content-Security-Policy': [
    'sandbox allow-scripts',
    "default-src 'none'",
    "script-src 'unsafe-inline' http: https:",
    "style-src 'unsafe-inline' http: https:",
    'img-src http: https: data: blob:',
    'media-src http: https: data: blob:',
    'font-src http: https: data:',
    'connect-src http: https: data: blob:',
    'base-uri http: https:',
    "form-action 'none'",
    "object-src 'none'",
    "frame-src 'none'",
  ].join('; '),
});
