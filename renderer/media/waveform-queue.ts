// Reads the loudness of sounds, a few at a time, and remembers it.
export interface Waveform {
  /** From 0 to 1. */
  peaks: readonly number[];
  failed?: true;
}

export type WaveformDecoder = (
  bytes: ArrayBuffer,
  resolution: number | undefined,
) => Promise<readonly number[]>;

/**
 * One for each key, shared by all who wait for it. It leaves the map when it is done or when its
 * last listener goes.
 */
interface Job {
  key: string;
  url: string;
  resolution: number | undefined;
  decode: WaveformDecoder;
  abort: AbortController;
  listeners: Set<(value: Waveform) => void>;
  isRunning: boolean;
}

const AT_ONCE = 2;
const MAX_FINISHED = 200;

export interface WaveformQueue {
  subscribe(
    url: string,
    decode: WaveformDecoder,
    listener: (value: Waveform) => void,
    resolution?: number,
  ): () => void;
}

/**
 * Waiting and running jobs are in one map, answers in the other. `subscribe` answers from the
 * second or joins a job in the first, `pump` starts jobs in the order they came, and each `run`
 * pumps again at its end.
 */
export function createWaveformQueue(load: typeof fetch): WaveformQueue {
  const finished = new Map<string, Waveform>();
  const jobs = new Map<string, Job>();

  function pump(): void {
    // Counted afresh from the map, so a running job that was dropped frees its place at once.
    let running = 0;
    for (const job of jobs.values()) if (job.isRunning) running += 1;
    for (const job of jobs.values()) {
      if (running >= AT_ONCE) return;
      if (job.isRunning) continue;
      job.isRunning = true;
      running += 1;
      void run(job);
    }
  }

  async function run(job: Job): Promise<void> {
    let value: Waveform;
    try {
      const response = await load(job.url, { signal: job.abort.signal });
      // Fetch doesn't reject on a status such as 404, so that is turned into a failure here.
      if (!response.ok) throw new Error('Audio waveform source unavailable');
      value = { peaks: await job.decode(await response.arrayBuffer(), job.resolution) };
    } catch {
      value = { peaks: [], failed: true };
    }
    // After an abort the same key may already belong to a newer job, which must stay.
    if (jobs.get(job.key) === job) jobs.delete(job.key);
    // A cancelled load is neither remembered nor reported, or it would count as failed for the
    // next subscriber. Real failures are remembered like answers.
    if (!job.abort.signal.aborted) {
      remember(job.key, value);
      for (const listener of [...job.listeners]) listener(value);
    }
    pump();
  }

  function remember(key: string, value: Waveform): void {
    // Deleting first moves the key to the end of the map's order, so the first key is the one
    // unused for longest, and goes when there are 201.
    finished.delete(key);
    finished.set(key, value);
    const [oldest] = finished.keys();
    if (finished.size > MAX_FINISHED && oldest !== undefined) finished.delete(oldest);
  }

  return Object.freeze({
    subscribe(url, decode, listener, resolution) {
      const key = resolution === undefined ? url : JSON.stringify([url, resolution]);
      const known = finished.get(key);
      if (known) {
        remember(key, known);
        listener(known);
        return () => {};
      }
      let job = jobs.get(key);
      if (!job) {
        const abort = new AbortController();
        job = { key, url, resolution, decode, abort, listeners: new Set(), isRunning: false };
        jobs.set(key, job);
      }
      const joined = job;
      // A wrapper of its own for each call: the same listener subscribed twice counts as two, and
      // leaving once removes one.
      const own = (value: Waveform) => listener(value);
      joined.listeners.add(own);
      pump();
      return () => {
        joined.listeners.delete(own);
        if (joined.listeners.size > 0 || jobs.get(key) !== joined) return;
        jobs.delete(key);
        joined.abort.abort();
        pump();
      };
    },
  } satisfies WaveformQueue);
}
