// A film of the stage as its camera sees it: each frame is drawn and taken at its own time, however long that takes, and the
// server makes an MP4 of them.
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { DirectorViewport } from './stage/director-viewport.ts';

interface Recording {
  viewport: DirectorViewport | null;
  backend: LocalBackend;
  place: { projectId: string; canvasId: string; nodeId: string };
  lengthMs: number;
  /** Shows the first picture. */
  prepare(): void;
  showAt(timeMs: number): void;
}

const FRAME_MS = 1000 / 25;
const QUALITY = 0.95;
const SHOWN_DIGITS = 12;

export interface StageFilm {
  /** What the status line says. */
  readonly told: Said;
  readonly outputPath: string;
  readonly probe: JsonObject;
}

/** The film is stored among the exports of the project. */
export async function recordStage({
  viewport,
  backend,
  place,
  lengthMs,
  prepare,
  showAt,
}: Recording): Promise<StageFilm> {
  if (!viewport) throw failure('stage_not_ready');
  if (viewport.engine !== 'three-webgl') throw failure('stage_film_without_webgl');
  // Looked for first: whoever waits for a film wants to know at once that nobody will store it.
  if (!backend.offers('directorFinalizeRendered')) throw failure('stage_film_without_server');
  prepare();
  const blob = await filmOf(viewport, lengthMs, showAt);
  if (blob.size === 0) throw failure('stage_recording_empty');
  const { projectId, canvasId, nodeId } = place;
  const film = { projectId, canvasId, nodeId, requestId: randomUUID(), lengthMs: Math.round(lengthMs), blob };
  const stored = objectOf(await backend.directorFinalizeRendered(film));
  const probe = objectOf(stored.probe);
  const seconds = Number(probe.duration).toFixed(3);
  const digest = textOf(stored.sha256).slice(0, SHOWN_DIGITS);
  const told = { code: 'stage_film_stored', values: { seconds, digest } };
  return { told, outputPath: textOf(stored.outputPath), probe };
}

/** One JPEG after the other, which the server reads at 25 frames a second. */
async function filmOf(
  viewport: DirectorViewport,
  lengthMs: number,
  showAt: (timeMs: number) => void,
): Promise<Blob> {
  const frames: Blob[] = [];
  // The window may change its size meanwhile, a film doesn't.
  const { width, height } = viewport.canvas;
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const brush = canvas.getContext('2d');
  const count = Math.max(1, Math.round(lengthMs / FRAME_MS));
  for (let index = 0; index < count; index += 1) {
    showAt(index * FRAME_MS);
    brush?.drawImage(viewport.capture(), 0, 0, width, height);
    const frame = await new Promise<Blob | null>((taken) => canvas.toBlob(taken, 'image/jpeg', QUALITY));
    if (!frame) throw failure('stage_recording_empty');
    frames.push(frame);
  }
  return new Blob(frames);
}
