// What a look at the structure of a film finds: its shots, how they follow each other, and what it was made of.
import type { InspectedPicture, MediaInspectionFrame } from './media-inspection.ts';

/** A film of the project, or a link: one of the two. */
export interface VexloVideoAnalysisRequest {
  projectId?: string;
  assetId?: string;
  url?: string;
  /** Of the labels; Chinese unless it is "en". */
  lang?: string;
  /** Also shows four moments of the film. */
  includeFrames?: boolean;
}

export interface VexloVideoAnalysisReport extends VideoStructure {
  ok: true;
  engine: 'vexlo-video';
  /** No model has looked at the pictures or listened to the words. */
  basis: 'local-heuristics';
  /** A film that the browser extension had brought into the project before, in place of the link. */
  reusedAssetId?: string;
  frames?: MediaInspectionFrame[];
  contentItems?: InspectedPicture[];
  /** Of the film that the moments are from. */
  sourceSha256?: string;
  frameError?: 'VEXLO_VIDEO_FRAMES_UNAVAILABLE';
}

/** Of all that was found, as much as an agent can keep in mind. */
export interface VideoStructure {
  verdict: string;
  /** In seconds. */
  duration?: unknown;
  shotCount?: unknown;
  confidence?: unknown;
  productionMix: unknown[];
  audio?: { hasAudio?: unknown; bpm?: unknown };
  timeline: VideoShot[];
  timelineTruncated: boolean;
}

export interface VideoShot {
  index?: unknown;
  start?: unknown;
  end?: unknown;
  transition?: unknown;
  label?: unknown;
  confidence?: unknown;
  evidence?: string[];
}
