// Passes calls of agents on to the clip editor, and finds the call that an answer belongs to.
import { isFiniteNumber, isText, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type {
  BrevloEditorMessage,
  HostMessageBody,
} from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { SurfaceCall } from '../editor-surface-host.ts';
import { refused, type SurfaceAcknowledgement } from '../surface-acknowledgement.ts';
import { type PreviewView, STILL_VIEW } from './snapshot-capture.ts';

type EditorResult = Extract<BrevloEditorMessage, { type: 'editor.result' }>;

const LONGEST_MS = 300_000;
const PREVIEW_MS = 3000;

/** What only the workspace has to know is left out. */
export const ownParams = (params: SurfaceCall['params']): JsonObject =>
  Object.fromEntries(
    Object.entries(params).filter(([name]) => !name.startsWith('__') && name !== 'surfaceNodeId'),
  );

/**
 * Each call waits in `calls` until the first of five ends: an answer, an abort, the timeout, a
 * failed send or `dispose`. All of them go through the call's own `settle`, and failures arrive as
 * refused answers, not as rejections.
 */
export function createMethodRelay(send: (message: HostMessageBody) => boolean) {
  const calls = new Map<string, (answer: SurfaceAcknowledgement) => void>();

  return Object.freeze({
    call(
      method: string,
      params: SurfaceCall['params'],
      signal: AbortSignal,
    ): Promise<SurfaceAcknowledgement> {
      const callId = randomUUID();
      const { promise, resolve } = Promise.withResolvers<SurfaceAcknowledgement>();
      const abort = () => settle(refused('SURFACE_ABORTED', 'The call was given up.'));
      const timer = setTimeout(
        () => settle(refused('BREVLO_METHOD_FAILED', `${method} was not answered by the editor`)),
        LONGEST_MS,
      );
      // Taking the entry out makes the end final: a late answer with this id finds nothing and is
      // dropped. The timer and the listener go too, so a long-lived signal doesn't gather
      // listeners.
      const settle = (answer: SurfaceAcknowledgement) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        calls.delete(callId);
        resolve(answer);
      };
      // Entered before sending, so that an answer that comes while `send` still runs finds its
      // call.
      calls.set(callId, settle);
      signal.addEventListener('abort', abort, { once: true });
      // A signal that was aborted earlier fires no event any more, so it is looked at by hand, and
      // nothing is sent.
      if (signal.aborted) abort();
      else if (!send({ type: 'host.call', callId, method, params: ownParams(params) })) {
        settle(refused('BREVLO_METHOD_FAILED', 'The editor is not there yet'));
      }
      return promise;
    },
    settle({ callId, ok, result, error }: EditorResult): void {
      // A missing or blank error text gets a general one, so a refusal always says something.
      const fault = isText(error) && error.trim() !== '' ? error : 'Brevlo method failed';
      calls.get(callId)?.(ok ? { ok: true, data: result ?? {} } : refused('BREVLO_METHOD_FAILED', fault));
    },
    dispose(): void {
      // Goes over a copy, because each `settle` deletes its own entry from the map.
      for (const settle of [...calls.values()]) settle(refused('SURFACE_ABORTED', 'The editor was closed.'));
    },
  });
}

/** The preview of the editor's page. One that doesn't tell how it stands is left alone. */
export function createPreviewView(
  ask: (method: string, params: JsonObject, signal: AbortSignal) => Promise<SurfaceAcknowledgement>,
): PreviewView {
  // Set by `read` and looked at by `restore`: without a successful read before it, `restore` does
  // nothing.
  let isKnown = false;
  return {
    async read() {
      // Waits three seconds at most instead of the five minutes of an ordinary call, provided
      // `ask` heeds the signal.
      const answer = await ask('preview.state', {}, AbortSignal.timeout(PREVIEW_MS));
      const { playheadSec, playbackState } = objectOf(answer.ok && answer.data);
      // A playhead at 0 is known, one at -1 or none at all is not. A refused answer ends here too,
      // as it carries no playhead, and the still view is read instead.
      isKnown = isFiniteNumber(playheadSec) && playheadSec >= 0;
      if (!isFiniteNumber(playheadSec) || !isKnown) return STILL_VIEW.read();
      return { playheadSec, playbackState: playbackState === 'playing' ? 'playing' : 'paused' };
    },
    pause: (signal) => ask('project.view', { action: 'pause' }, signal),
    async restore(toSec, isPlaying, signal) {
      if (!isKnown) return;
      // The seek is awaited before playing, so that playback starts from the restored place.
      await ask('project.view', { action: 'seek', toSec }, signal);
      if (isPlaying) await ask('project.view', { action: 'play' }, signal);
    },
  };
}
