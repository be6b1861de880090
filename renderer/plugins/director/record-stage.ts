// A film of the stage as its camera sees it: the canvas is recorded while the timeline plays, and the server makes an MP4 of it.
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { pause } from '../../persistence/pause.ts';
import type { DirectorViewport } from './stage/director-viewport.ts';

interface Recording {
  viewport: DirectorViewport | null;
  backend: LocalBackend;
  place: { projectId: string; canvasId: string; nodeId: string };
  lengthMs: number;
  /** Shows the first picture. */
  prepare(): void;
  play(): void;
}

const FPS = 25;
const FRAME_MS = 1000 / FPS;
const MARGIN_MS = 160;
const CHUNK_MS = 100;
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
  play,
}: Recording): Promise<StageFilm> {
  if (!viewport) throw failure('stage_not_ready');
  if (viewport.engine !== 'three-webgl') throw failure('stage_film_without_webgl');
  const { canvas } = viewport;
  if (!canvas.captureStream || typeof MediaRecorder === 'undefined')
    throw failure('stage_film_without_recorder');
  // Looked for first: whoever waits for a film wants to know at once that nobody will store it.
  if (!backend.offers('directorFinalizeRendered')) throw failure('stage_film_without_server');
  prepare();
  const blob = await record(canvas, lengthMs, play, viewport.keepDrawn);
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

async function record(
  canvas: HTMLCanvasElement,
  lengthMs: number,
  play: () => void,
  keepDrawn: (everyMs: number) => void,
): Promise<Blob> {
  const stream = canvas.captureStream(FPS);
  const type = ['video/webm;codecs=vp9', 'video/webm'].find((each) => MediaRecorder.isTypeSupported(each));
  const recorder = new MediaRecorder(stream, type ? { mimeType: type } : {});
  const chunks: Blob[] = [];
  const [begun, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  recorder.ondataavailable = ({ data }) => {
    if (data.size > 0) chunks.push(data);
  };
  recorder.onstart = () => begun.resolve();
  recorder.onstop = () => ended.resolve();
  recorder.onerror = () => {
    const error = new Error('MediaRecorder failed');
    begun.reject(error);
    ended.reject(error);
  };
  ended.promise.catch(() => {});
  // The recorder takes only what is new.
  const drawing = setInterval(keepDrawn, FRAME_MS, FRAME_MS);
  try {
    recorder.start(CHUNK_MS);
    await begun.promise;
    play();
    await Promise.race([pause(lengthMs + MARGIN_MS), ended.promise]);
    if (recorder.state !== 'inactive') recorder.stop();
    await ended.promise;
  } finally {
    clearInterval(drawing);
    for (const track of stream.getTracks()) track.stop();
  }
  return new Blob(chunks, { type: recorder.mimeType });
}
