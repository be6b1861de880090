// Speaks to the speech worker at its address on this machine. Whoever listens there may as well be something else.
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { boundedBytes } from '../../network/bounded-body.ts';
import { isPortOfOther } from '../../processes/port-owner.ts';

export interface WorkerHealth {
  /** It answered, and has nothing to complain about. */
  readonly ok: boolean;
  /** Its model is loaded. */
  readonly ready: boolean;
  /** What was answered; nothing when nobody did. */
  readonly detail?: JsonObject;
  readonly error?: string;
}

interface Question {
  readonly method?: 'POST';
  readonly body?: JsonObject;
  readonly signal?: AbortSignal;
}

export type SpeechWorkerClient = ReturnType<typeof createSpeechWorkerClient>;

const HEALTH_MS = 2000;
const LOAD_MS = 5000;
const VOICES_MS = 5000;
const SPEECH_MS = 600_000;
const MAX_JSON_BYTES = 16 * 1024 ** 2;
const SHOWN_DETAIL = 240;

/** `life` ends every request that is under way. */
export function createSpeechWorkerClient(origin: string, send: typeof fetch, life: AbortSignal) {
  async function ask(path: string, ms: number, { body, signal, ...init }: Question = {}): Promise<Response> {
    const address = new URL(path, origin);
    // He would read what is to be said.
    if (await isPortOfOther(Number(address.port))) throw new Error('COSYVOICE_PORT_OF_ANOTHER_USER');
    return send(address, {
      ...init,
      ...(body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
      // Whoever sends callers elsewhere is no speech worker.
      redirect: 'manual',
      signal: AbortSignal.any([AbortSignal.timeout(ms), life, ...(signal ? [signal] : [])]),
    });
  }

  return Object.freeze({
    /** Never fails. */
    async health(ms = HEALTH_MS): Promise<WorkerHealth> {
      try {
        const response = await ask('/health', ms);
        const detail = await recordOf(response);
        return {
          ok: response.ok && detail.ok !== false,
          ready: response.ok && detail.ready === true,
          detail,
        };
      } catch (error) {
        return { ok: false, ready: false, error: String((error as Error).message) };
      }
    },

    /** Nothing from a listener that doesn't carry the mark of a speech worker. */
    async capabilities(schema: string, ms: number): Promise<JsonObject | undefined> {
      const response = await ask('/v1/audio-capabilities', ms).catch(() => undefined);
      const answer = response && (await recordOf(response));
      return response?.ok && answer?.schema === schema ? answer : undefined;
    },

    async loadModel(): Promise<boolean> {
      const response = await ask('/v1/load-model', LOAD_MS, { method: 'POST' }).catch(() => undefined);
      await response?.body?.cancel();
      return response?.ok === true;
    },

    async voices(): Promise<JsonObject> {
      const response = await ask('/v1/voices', VOICES_MS);
      const answer = await recordOf(response);
      if (!response.ok) throw new Error(`COSYVOICE_VOICE_CATALOG_FAILED:${response.status}`);
      return answer;
    },

    async speak(
      path: '/v1/tts' | '/v1/voice-conversion',
      body: JsonObject,
      signal: AbortSignal,
    ): Promise<Buffer> {
      const response = await ask(path, SPEECH_MS, { method: 'POST', body, signal });
      if (response.ok) return Buffer.from(await response.arrayBuffer());
      const detail = textOf((await recordOf(response)).detail).slice(0, SHOWN_DETAIL);
      throw new Error(`COSYVOICE_GENERATION_FAILED:${response.status}:${detail}`);
    },
  });
}

/** What is no JSON counts as an empty record. */
async function recordOf(response: Response): Promise<JsonObject> {
  const bytes = await boundedBytes(response, MAX_JSON_BYTES);
  try {
    return objectOf(JSON.parse(Buffer.from(bytes).toString('utf8')));
  } catch {
    return {};
  }
}
