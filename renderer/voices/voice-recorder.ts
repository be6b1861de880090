// Takes up a voice by microphone. Each start is an attempt of its own: what an older one still answers is not heard any more.
import { failure } from '../../config/contracts/failure.ts';
import { decodeAudioToWav, RECORDING_MAX_SECONDS, type WavRecording } from './recording.ts';

export type RecorderStep = 'idle' | 'requesting' | 'recording' | 'processing' | 'ready';

export interface FinishedRecording extends WavRecording {
  /** Plays it, until the next one is made. */
  readonly url: string;
}

export interface RecorderState {
  readonly state: RecorderStep;
  /** In seconds. */
  readonly elapsed: number;
  readonly error?: unknown;
  readonly recording?: FinishedRecording;
}

export interface VoiceRecorder {
  read(): RecorderState;
  subscribe(listener: () => void): () => void;
  start(): Promise<void>;
  stop(): void;
  /** Nothing comes of the running attempt. */
  cancel(): void;
}

/**
 * In order of preference: the first type that the platform supports is taken, and with none of
 * them `MediaRecorder` chooses for itself.
 */
const TYPES = ['audio/webm;codecs=opus', 'audio/ogg;codecs=opus', 'audio/webm'];
const TICK_MS = 100;
const IDLE: RecorderState = Object.freeze({ state: 'idle', elapsed: 0 });

/**
 * State, attempt number and the hold on the microphone live in this closure, so each recorder has
 * its own. A run goes from `requesting` through `recording` and `processing` to `ready`, and a
 * failure leads back to `idle` with an error.
 */
export function createVoiceRecorder(): VoiceRecorder {
  let state = IDLE;
  // Raised by `start`, `cancel` and a recorder error. Callbacks compare their own number with it
  // and drop their result when it has moved on.
  let attempt = 0;
  let release = () => {};
  let running: MediaRecorder | undefined;
  const listeners = new Set<() => void>();

  function tell(next: RecorderState): void {
    state = next;
    // Goes over a copy, so a listener may subscribe or unsubscribe while it is being told.
    for (const listener of [...listeners]) listener();
  }

  /** Leaves the microphone; the recorder then hands over what it has. */
  function stop(): void {
    const recorder = running;
    // Cleared first, so a second call finds no recorder to stop. The attempt isn't raised here,
    // which is why `onstop` still accepts the sound after a normal stop.
    running = undefined;
    if (recorder && recorder.state !== 'inactive') recorder.stop();
    release();
  }

  function discard(): void {
    // An object URL keeps its blob in memory until it is revoked, so this has to run before the
    // state that holds the URL is replaced.
    if (state.recording) URL.revokeObjectURL(state.recording.url);
  }

  const fail = (error: unknown) => tell({ ...IDLE, error });

  async function start(): Promise<void> {
    // The number is raised before `stop`, so that the `onstop` of the previous recorder sees
    // itself as outdated and doesn't overwrite the new state.
    attempt += 1;
    const own = attempt;
    const isCurrent = () => own === attempt;
    stop();
    discard();
    tell({ ...IDLE, state: 'requesting' });
    if (!navigator.mediaDevices?.getUserMedia || !globalThis.MediaRecorder) {
      return fail(failure('voice_recording_unsupported'));
    }
    let stream: MediaStream;
    try {
      stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    } catch (error) {
      if (isCurrent()) fail(microphoneError(error));
      return undefined;
    }
    // The user may grant access after the attempt was cancelled or replaced. The stream must then
    // be stopped, or the microphone would stay on with nobody holding it.
    if (isCurrent()) record(stream, isCurrent);
    else stopTracks(stream);
    return undefined;
  }

  function record(stream: MediaStream, isCurrent: () => boolean): void {
    const type = TYPES.find((each) => MediaRecorder.isTypeSupported(each));
    const chunks: Blob[] = [];
    let recorder: MediaRecorder;
    try {
      recorder = new MediaRecorder(stream, type ? { mimeType: type } : undefined);
    } catch {
      stopTracks(stream);
      fail(new Error(RECORDER_FAILED));
      return;
    }
    const startedAt = performance.now();
    // Capped because timers may fire late: after 10.2 seconds it still says 10.
    const elapsed = () => Math.min(RECORDING_MAX_SECONDS, (performance.now() - startedAt) / 1000);
    const ticks = setInterval(() => tell({ state: 'recording', elapsed: elapsed() }), TICK_MS);
    const limit = setTimeout(stop, RECORDING_MAX_SECONDS * 1000);
    // Ends the ticks, the time limit and the microphone together, then replaces itself with an
    // empty function so that further calls do nothing.
    release = () => {
      clearInterval(ticks);
      clearTimeout(limit);
      stopTracks(stream);
      release = () => {};
    };
    recorder.ondataavailable = ({ data }) => void (data.size > 0 && chunks.push(data));
    recorder.onerror = () => {
      if (!isCurrent()) return;
      // A stop event follows an error. Raising the attempt makes `onstop` ignore it, so the error
      // stays visible.
      attempt += 1;
      stop();
      fail(new Error(RECORDER_FAILED));
    };
    // Also runs when the recorder ends without `stop`, for instance because the tracks ended;
    // hence the `release` here, which does nothing if it has already run.
    recorder.onstop = async () => {
      if (!isCurrent()) return;
      release();
      tell({ state: 'processing', elapsed: elapsed() });
      try {
        const wav = await decodeAudioToWav(
          new Blob(chunks, { type: recorder.mimeType }),
          RECORDING_MAX_SECONDS,
        );
        // Decoding takes time, so the attempt is checked again before a URL is made that nobody
        // would revoke.
        if (!isCurrent()) return;
        const recording = { ...wav, url: URL.createObjectURL(wav.blob) };
        tell({ state: 'ready', elapsed: wav.duration, recording });
      } catch {
        if (isCurrent()) fail(new Error(RECORDER_FAILED));
      }
    };
    running = recorder;
    recorder.start();
    tell({ state: 'recording', elapsed: 0 });
  }

  function cancel(): void {
    attempt += 1;
    stop();
    discard();
    tell(IDLE);
  }

  return Object.freeze<VoiceRecorder>({
    read: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    start,
    stop,
    cancel,
  });
}

const RECORDER_FAILED = '录音失败，请检查麦克风后重试。';

const stopTracks = (stream: MediaStream): void => {
  for (const track of stream.getTracks()) track.stop();
};

/**
 * The names are those that `getUserMedia` gives its errors; other names get the general message.
 */
function microphoneError(error: unknown): Error {
  const { name } = error as { name?: string };
  if (name === 'NotAllowedError') return failure('microphone_not_allowed');
  if (name === 'NotFoundError') return failure('microphone_missing');
  return new Error(RECORDER_FAILED);
}
