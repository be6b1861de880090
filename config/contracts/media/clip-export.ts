// What is asked for when a clip timeline becomes a file, and what is answered.
import { isNonEmptyText } from '../json-values.ts';
import { ON_CANVAS } from '../operations/inputs.ts';
import {
  anything,
  coded,
  loose,
  number,
  type Of,
  oneOf,
  optional,
  record,
  textLike,
  textUpTo,
  where,
  wholeBetween,
} from '../schema.ts';

/** Anything else means "mp4". */
export type ClipExportFormat = 'mp4' | 'wav' | 'fcpxml' | 'premiere' | 'srt' | 'jianying' | 'capcut';

const NODE = { ...ON_CANVAS, nodeId: coded('clip_node_id_invalid', where(textUpTo(160), isNonEmptyText)) };

export const CLIP_EXPORT = record({
  ...NODE,
  format: optional(loose<ClipExportFormat>()),
  /** Of a film, in pixels. */
  width: optional(loose<number>()),
  height: optional(loose<number>()),
  fps: optional(loose<number>()),
  /** Puts the draft among those of a Jianying on this machine. */
  installJianyingDraft: optional(loose<boolean>()),
});
export type ClipExportRequest = { projectId: string } & Of<typeof CLIP_EXPORT>;

/** Whose export runs. */
export const CLIP_EXPORT_CARD = record(NODE);
export type ClipExportCard = { projectId: string } & Of<typeof CLIP_EXPORT_CARD>;

export const CLIP_FRAME = record({
  ...NODE,
  atSec: coded(
    'clip_frame_invalid',
    where(number, (value) => value >= 0),
  ),
  width: coded('clip_frame_invalid', wholeBetween(2, 4096)),
  height: coded('clip_frame_invalid', wholeBetween(2, 4096)),
});
export type ClipFrameRequest = { projectId: string } & Of<typeof CLIP_FRAME>;

/** One picture of the film that the timeline makes. */
export interface ClipFrame {
  /** A JPEG. */
  dataUrl: string;
  width: number;
  height: number;
}

const REQUEST_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
/** What the page has rendered, on its way. */
const STREAM = {
  ...NODE,
  requestId: coded('clip_export_request_id_invalid', textLike(REQUEST_ID)),
  body: optional(anything),
  signal: optional(loose<AbortSignal>()),
};
export const RENDERED_DIRECTOR_FILM = record({
  ...STREAM,
  /** What lies beyond is cut: a page with much to do ends its recording late. */
  lengthMs: optional(coded('director_film_length_invalid', textLike(/^[1-9]\d{0,8}$/))),
});
export const RENDERED_CLIP = record({
  ...STREAM,
  format: coded('clip_rendered_format_invalid', oneOf('mp4', 'wav')),
});
export type RenderedStream = { projectId: string; kind?: 'director'; lengthMs?: number } & Of<
  typeof RENDERED_CLIP
>;

export interface ClipExportResult {
  ok: true;
  projectId: string;
  nodeId: string;
  outputPath: string;
  sha256: string;
  size: number;
  /** Of a film or a sound all that its file tells. */
  probe: { duration: number; codec?: string; mediaType: 'video' | 'audio' | 'project' };
  sourceCount: number;
  captions: number;
  approximatedTransitions: readonly string[];
  renderedTransitions: readonly string[];
  /** Of drafts only, like the following. */
  draftId?: string;
  entries?: readonly string[];
  draftDirectory?: string;
}

/** A stream that the page rendered itself. */
export interface ClipRenderedReceipt {
  ok: true;
  projectId: string;
  nodeId: string;
  requestId: string;
  outputPath: string;
  sha256: string;
  size: number;
  probe: { duration: number; codec?: string; mediaType: 'video' | 'audio' };
  renderMode: 'director-camera-timeline' | 'brevlo-exact';
  /** Whether this request had been stored before. */
  idempotent: boolean;
}
