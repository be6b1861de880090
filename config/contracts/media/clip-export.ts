// What is asked for when a clip timeline becomes a file, and what is answered.

/** Anything else means "mp4". */
export type ClipExportFormat = 'mp4' | 'wav' | 'fcpxml' | 'premiere' | 'srt' | 'jianying' | 'capcut';

export interface ClipExportRequest {
  projectId: string;
  canvasId?: string;
  nodeId: string;
  format?: ClipExportFormat;
  /** Of a film, in pixels. */
  width?: number;
  height?: number;
  fps?: number;
  /** Puts the draft among those of a Jianying on this machine. */
  installJianyingDraft?: boolean;
}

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
