// What the desktop does with media files of this machine, outside of any project. Numbers that are out of their bounds are
// brought into them, and a file is looked at when it is opened: no request needs a check of its own.

/** As ffprobe tells it, with the file that was meant. */
export interface DesktopProbeResult {
  readonly path: string;
  /** In seconds, as a decimal text. */
  readonly format?: { readonly duration?: string };
  readonly streams?: readonly {
    readonly codec_type?: string;
    readonly codec_name?: string;
    readonly width?: number;
    readonly height?: number;
  }[];
}

export interface SilenceRequest {
  readonly videoUrl: string;
  readonly cropStart?: number;
  readonly cropEnd?: number;
  readonly duration?: number;
  readonly thresholdDb?: number;
  readonly minSilenceSec?: number;
  readonly padSec?: number;
}

export interface SilenceRange {
  readonly fromSec: number;
  readonly toSec: number;
  readonly durationSec: number;
}

export interface SilenceAnalysis {
  readonly path: string;
  readonly thresholdDb: number;
  readonly minSilenceSec: number;
  readonly padSec: number;
  /** In seconds of the source file. */
  readonly ranges: readonly SilenceRange[];
}

export interface WaveformImage {
  readonly input: string;
  readonly dataUrl: string;
  readonly width: number;
  readonly height: number;
}

export interface FrameRequest {
  readonly input: string;
  readonly atSec?: number;
}

export interface CapturedFrame {
  readonly outputPath: string;
  readonly atSec: number;
}

export interface TimelineEffect {
  readonly type: string;
  readonly amount?: number;
}

interface CutMedia {
  readonly cropStart?: number;
  readonly cropEnd?: number;
  /** Counts where `cropEnd` does not lie after `cropStart`. */
  readonly duration?: number;
  readonly speed?: number;
  readonly reverse?: boolean;
}

export interface TimelineClip extends CutMedia {
  /** An absolute path, or the address of a file. */
  readonly videoUrl: string;
  readonly effects?: readonly TimelineEffect[];
  /** How it leads into the next clip. */
  readonly transition?: string;
  readonly title?: string;
}

export interface TimelineOverlayClip extends Omit<TimelineClip, 'transition'> {
  readonly startTime?: number;
  readonly layerTransform?: {
    readonly x?: number;
    readonly y?: number;
    readonly width?: number;
    readonly height?: number;
    readonly opacity?: number;
  };
}

export interface TimelineAudioClip extends CutMedia {
  readonly audioUrl: string;
  readonly startTime?: number;
  readonly volume?: number;
}

export interface TimelineCaption {
  readonly text: string;
  readonly startTime: number;
  readonly duration: number;
  readonly subtitleStyle?: {
    readonly position?: string;
    readonly fontSizePx?: number;
    readonly color?: string;
  };
}

export interface TimelineRenderRequest {
  readonly clips: readonly TimelineClip[];
  readonly format?: string;
  readonly captions?: readonly TimelineCaption[];
  readonly overlays?: readonly TimelineOverlayClip[];
  readonly audioClips?: readonly TimelineAudioClip[];
}

/** One that the film does without, since nothing here can make it. */
export interface IgnoredEffect {
  readonly clip: string;
  readonly effect: string;
}

export interface MasterRenderResult {
  readonly outputPath: string;
  readonly probe: DesktopProbeResult;
  readonly sourceCount: number;
}

export interface TimelineRenderResult extends MasterRenderResult {
  readonly approximatedTransitions: readonly string[];
  readonly ignoredEffects: readonly IgnoredEffect[];
}

/** A file that the user has picked, whole. */
export interface MediaBytes {
  readonly bytes: Uint8Array;
  readonly size: number;
  /** In milliseconds since the epoch. */
  readonly lastModified: number;
}

export type ReadabilityObservation =
  | { readonly input: string; readonly readable: true; readonly bytes: number; readonly path?: string }
  | { readonly input: string; readonly readable: false; readonly reason: string };

/** The page reads the file itself: no message could carry a film. */
export interface PickedMediaFile extends Pick<MediaBytes, 'size' | 'lastModified'> {
  /** Under which it is lent to the page. */
  readonly lentFile: number;
}

/** Of a media file, to be kept as an asset of the project. */
export interface WaveformRequest {
  readonly input: string;
  readonly width?: number;
  readonly height?: number;
  readonly projectId: string;
  readonly assetId: string;
  readonly expectedRevision: number;
  readonly sourceNodeId?: string;
  readonly sourceMediaId?: string;
  readonly label?: string;
}
