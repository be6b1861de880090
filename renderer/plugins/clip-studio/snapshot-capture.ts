// Takes pictures of a timeline for an agent: the preview is still meanwhile, and stands afterwards as it stood.

import { failure, isFailure, messageOf } from '../../../config/contracts/failure.ts';
import { isWholeNumber, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { StagedSnapshots } from '../../../config/contracts/media/director-snapshots.ts';
import {
  checkSnapshotAck,
  normalizeSnapshotRequest,
  SNAPSHOT_FOLDER,
  type SnapshotAcknowledgement,
  type SnapshotFrame,
} from '../../../config/contracts/plugins/clip-preview.ts';

export interface PreviewState {
  readonly playheadSec: number;
  readonly playbackState: 'playing' | 'paused';
}

export interface PreviewView {
  read(): Promise<PreviewState>;
  pause(signal: AbortSignal): Promise<unknown>;
  restore(playheadSec: number, resumePlaying: boolean, signal: AbortSignal): Promise<unknown>;
  /**
   * Hears of a failed restore, which `execute` does not report to its caller.
   */
  reportRestoreFailure?(error: unknown): void;
}

interface RenderedFrame {
  readonly dataUrl: string;
  readonly width: number;
  readonly height: number;
}

export interface CaptureContext {
  readonly params: JsonObject;
  readonly durationSec: number;
  /**
   * Without `stage` a capture is refused before the preview is touched.
   */
  readonly authority: { stage: Stage | undefined };
  readonly view: PreviewView;
  render(atSec: number, maxDim: number, signal: AbortSignal): Promise<RenderedFrame>;
  readonly signal: AbortSignal;
  /** In milliseconds. */
  now?(): number;
}

/**
 * Takes a batch, but `staged` sends one picture at a time and expects exactly one path back.
 */
type Stage = (batch: {
  captures: { id: string; dataUrl: string }[];
}) => Promise<StagedSnapshots | { ok: false; error?: { message?: string } }>;

const JPEG = 'data:image/jpeg;base64,';

/** Of an editor that isn't open: there is nothing to stop and to put back. */
export const STILL_VIEW: PreviewView = Object.freeze({
  read: async () => ({ playheadSec: 0, playbackState: 'paused' as const }),
  pause: async () => {},
  restore: async () => {},
});

/**
 * The flag belongs to the object made here: captures that must exclude each other have to share
 * one.
 */
export function createSnapshotCapture() {
  let isRunning = false;
  return Object.freeze({
    async execute(context: CaptureContext): Promise<SnapshotAcknowledgement> {
      const { view } = context;
      if (isRunning) throw failure('busy', { text: 'a project.snapshot capture is already running' });
      // Checked before the flag is set and outside the `try`, so a refused request neither blocks
      // later ones nor disturbs the preview.
      const request = normalizeSnapshotRequest(context.params, context.durationSec);
      const { stage } = context.authority;
      if (!stage) {
        throw failure('PREVIEW_NOT_READY', { text: 'snapshot staging authority is not available' });
      }
      // Nothing is awaited between the test of the flag and this line, so two calls can't both get
      // through.
      isRunning = true;
      // Stays undefined when reading fails; then there is nothing to put back.
      let before: PreviewState | undefined;
      try {
        before = await view.read();
        const isPlaying = before.playbackState === 'playing';
        if (isPlaying) await view.pause(context.signal);
        // One stamp serves the whole capture, and the index keeps ids apart where a time is asked
        // for twice. At 36 ms, the first frame at second 1 is `agent-frame-10-0-1s`.
        const stamp = (context.now?.() ?? Date.now()).toString(36);
        const frames: SnapshotFrame[] = [];
        for (const [index, atSec] of request.times.entries()) {
          // A frame is rendered and staged before the next is begun, so an abort or a failure ends
          // the loop without further rendering.
          const { dataUrl, width, height } = await rendered(context, atSec, request.maxDim);
          const id = `agent-frame-${stamp}-${index}-${atSec}s`;
          frames.push({ atSec, path: await staged(stage, { id, dataUrl }, context.signal), width, height });
        }
        const times = request.times.map((time) => `${time}s`).join(', ');
        const paused = isPlaying ? ' (playback was paused to capture)' : '';
        const acknowledgement = {
          ok: true,
          frames,
          detail: `captured ${frames.length} frame(s) at [${times}]${paused}. Paths are workspace-relative; read them with the host image tools.`,
        } as const;
        checkSnapshotAck(request, acknowledgement);
        return acknowledgement;
      } finally {
        // The flag falls after the restore: a capture that began earlier would read the paused
        // preview as the state to return to.
        if (before) await putBack(view, before);
        isRunning = false;
      }
    },
  });
}

/** One at a time in a page, whoever asks. */
export const snapshotCapture = createSnapshotCapture();

const aborted = () => failure('SURFACE_ABORTED', { text: 'project.snapshot was aborted' });

async function rendered({ render, signal }: CaptureContext, atSec: number, maxDim: number) {
  // Spares the rendering of frames that nobody waits for any more.
  if (signal.aborted) throw aborted();
  let frame: RenderedFrame;
  try {
    frame = await render(atSec, maxDim, signal);
  } catch (error) {
    // Once the signal is aborted, whatever `render` threw is reported as the abort. Otherwise a
    // failure keeps its own code, and other errors become CAPTURE_FAILED.
    if (signal.aborted || (isFailure(error) && error.code === 'SURFACE_ABORTED')) throw aborted();
    throw isFailure(error) ? error : failure('CAPTURE_FAILED', { text: messageOf(error) });
  }
  // A renderer may finish in spite of the abort.
  if (signal.aborted) throw aborted();
  const { dataUrl, width, height } = frame;
  // With a `maxDim` of 160, a frame of 160 by 90 passes; a side of 0, 161 or 89.5 does not.
  const isSound = [width, height].every((side) => isWholeNumber(side) && side >= 1 && side <= maxDim);
  if (!isSound || !dataUrl.startsWith(JPEG)) {
    throw failure('CAPTURE_FAILED', { text: `nothing rendered at ${atSec}s` });
  }
  return frame;
}

async function staged(
  stage: Stage,
  capture: { id: string; dataUrl: string },
  signal: AbortSignal,
): Promise<string> {
  const refused = (text: string) => failure('UPLOAD_FAILED', { text });
  let answer: Awaited<ReturnType<Stage>>;
  try {
    answer = await stage({ captures: [capture] });
  } catch (error) {
    throw signal.aborted ? aborted() : refused(messageOf(error));
  }
  // The upload itself isn't given the signal, so the abort is looked for once it has answered.
  if (signal.aborted) throw aborted();
  if (!answer.ok) throw refused(answer.error?.message || 'snapshot upload failed');
  const [path, ...others] = answer.paths;
  if (path === undefined || others.length > 0)
    throw refused('snapshot upload returned an invalid path count');
  // The path has to be exactly the one that follows from the id, so that the acknowledgement names
  // no other file.
  if (path !== `${SNAPSHOT_FOLDER}/${capture.id}.jpg`) {
    throw refused('snapshot upload returned a non-contract transient path');
  }
  return path;
}

async function putBack(view: PreviewView, { playheadSec, playbackState }: PreviewState): Promise<void> {
  try {
    // A signal of its own, because that of the capture may be aborted, and the preview must be put
    // back then too.
    await view.restore(playheadSec, playbackState === 'playing', new AbortController().signal);
  } catch (error) {
    // Nothing may be thrown from here: it would replace the result or the error of the capture,
    // and the flag would stay set.
    try {
      view.reportRestoreFailure?.(error);
    } catch {
      // Whoever can't hear of it can't help either.
    }
  }
}
