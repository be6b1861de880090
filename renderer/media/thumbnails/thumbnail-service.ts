// Hands out small pictures of media: from memory, from storage, or made anew, two at a time.
import type { AcquireAddress } from '../use-project-asset-url.ts';
import { renderMediaThumbnail } from './render-media-thumbnail.ts';
import type { ThumbnailDatabase } from './thumbnail-database.ts';
import type { ThumbnailLease, ThumbnailMemoryCache } from './thumbnail-memory-cache.ts';
import type { ThumbnailKind, ThumbnailRequest, ThumbnailResult } from './thumbnail-request.ts';

export interface ThumbnailService {
  peek(key: string, view?: string): string | undefined;
  decoded(key: string): HTMLImageElement | undefined;
  observe(key: string, callback: () => void): () => void;
  /**
   * The returned function ends the interest and has to be called even after the picture came,
   * since it also releases the lease.
   */
  lease(request: ThumbnailRequest, listener: (result: ThumbnailResult) => void, view?: string): () => void;
}

export type GenerateThumbnail = (
  request: ThumbnailRequest,
  signal: AbortSignal,
) => Promise<{ blob?: Blob; missing?: true }>;

interface Listener {
  tell(result: ThumbnailResult): void;
  view?: string;
  lease?: ThumbnailLease;
}

/**
 * The one effort to get the picture of a key, shared by all who ask meanwhile. It stays in `jobs`
 * until it is published, fails or has lost its last listener.
 */
interface Job {
  request: ThumbnailRequest;
  abort: AbortController;
  listeners: Set<Listener>;
  isPublishing: boolean;
}

const AT_ONCE = 2;

export function createThumbnailService(
  memory: ThumbnailMemoryCache,
  database: ThumbnailDatabase,
  generate: GenerateThumbnail,
): ThumbnailService {
  const jobs = new Map<string, Job>();
  const observers = new Map<string, Set<() => void>>();
  const queue: Job[] = [];
  let running = 0;

  // When everybody has left, a later request may start a new job under the same key. An old job
  // therefore asks this after each wait before it touches anything shared.
  const isCurrent = (job: Job): boolean => jobs.get(job.request.key) === job;
  const tellObservers = (key: string) => {
    // Goes through a copy, since a callback may add or remove observers.
    for (const callback of [...(observers.get(key) ?? [])]) callback();
  };

  // Looks in storage first; only what isn't found there queues for one of the two places.
  async function start(job: Job): Promise<void> {
    // What has only just come was never shown.
    const stored = job.request.file ? undefined : await database.read(job.request.key);
    if (!isCurrent(job)) return;
    if (stored) {
      await publish(job, stored);
      return;
    }
    queue.push(job);
    pump();
  }

  function pump(): void {
    // Fills the free places, and is called again whenever one is freed, so the queue empties by
    // itself.
    while (running < AT_ONCE) {
      // What came into sight last is what the user looks at.
      const job = queue.pop();
      if (!job) return;
      running += 1;
      void make(job).finally(() => {
        running -= 1;
        pump();
      });
    }
  }

  async function make(job: Job): Promise<void> {
    // A generator that fails counts as no picture, not as a missing medium.
    const { blob, missing = false } = await generate(job.request, job.abort.signal).catch(
      () => ({}) as { blob?: Blob; missing?: true },
    );
    if (job.abort.signal.aborted || !isCurrent(job)) return;
    if (blob) {
      // Not waited for: the picture is shown while it is being stored.
      void database.store(job.request.key, blob);
      await publish(job, blob);
      return;
    }
    // Removed before anybody is told, so that a listener who asks again gets a new job and not
    // this finished one.
    jobs.delete(job.request.key);
    for (const listener of job.listeners) listener.tell({ missing });
  }

  async function publish(job: Job, blob: Blob): Promise<void> {
    const { key } = job.request;
    // From here on the job is carried through even if the last listener leaves, and the picture
    // stays in memory for a while.
    job.isPublishing = true;
    // A lease of its own holds the entry while it decodes, until the listeners have theirs.
    const own = memory.retain(key, blob)!;
    // Decoded before it is handed out, so that it can be painted at once. A failure here doesn't
    // hold it back.
    await own.decoded.decode().catch(() => undefined);
    if (isCurrent(job)) {
      // Has to go before the observers are told, because `peek` hides a key that still has a job.
      jobs.delete(key);
      for (const listener of job.listeners) give(listener, key);
      tellObservers(key);
    }
    own.release();
  }

  function give(listener: Listener, key: string): void {
    // Each listener has its own lease, so one that leaves doesn't take the picture from the
    // others.
    listener.lease = memory.retain(key);
    if (!listener.lease) return;
    if (listener.view !== undefined) memory.markView(key, listener.view);
    listener.tell({ url: listener.lease.url });
  }

  return Object.freeze<ThumbnailService>({
    // While a job runs the picture may be in memory already, but not yet decoded.
    peek: (key, view) => (jobs.has(key) ? undefined : memory.peek(key, view)),
    decoded: memory.decoded,
    observe(key, callback) {
      const group = observers.get(key) ?? new Set();
      observers.set(key, group);
      group.add(callback);
      return () => {
        group.delete(callback);
        // The group may have been emptied and replaced by a new one, which a late second call must
        // leave alone.
        if (group.size === 0 && observers.get(key) === group) observers.delete(key);
      };
    },
    lease(request, tell, view) {
      const { key } = request;
      const listener: Listener = { tell, view };
      // Here `tell` is called before `lease` returns, so a listener can't use the returned
      // function straight away.
      if (!jobs.has(key) && memory.peek(key)) {
        give(listener, key);
        // The picture is not new, but it is now marked for this view, which changes what `peek`
        // answers for it.
        if (view !== undefined) tellObservers(key);
        return () => listener.lease?.release();
      }
      let job = jobs.get(key);
      if (!job) {
        job = { request, abort: new AbortController(), listeners: new Set(), isPublishing: false };
        jobs.set(key, job);
        void start(job);
      }
      const joined = job;
      // Early enough although the job has started: it tells nobody before its first wait.
      joined.listeners.add(listener);
      return () => {
        listener.lease?.release();
        joined.listeners.delete(listener);
        // Only the last listener to leave cancels the job, and not once it is publishing.
        if (joined.listeners.size > 0 || joined.isPublishing || !isCurrent(joined)) return;
        jobs.delete(key);
        // A waiting job is taken out of the queue, or it would use up a place for nothing. The
        // abort below ends one that is running.
        const place = queue.indexOf(joined);
        if (place >= 0) queue.splice(place, 1);
        joined.abort.abort();
      };
    },
  });
}

export function createThumbnailGenerator(
  page: Document,
  wayTo: (type: ThumbnailKind) => AcquireAddress,
): GenerateThumbnail {
  return async function generateThumbnail(request, signal) {
    // Replaced by whatever gives back the address in use, and called at the end on every way out.
    let release = () => {};
    try {
      const own = request.file && URL.createObjectURL(request.file);
      if (own) release = () => URL.revokeObjectURL(own);
      const url =
        own ??
        (await new Promise<string | undefined>((resolve) => {
          // Without this an address that never settles would hold one of the two places for good.
          signal.addEventListener('abort', () => resolve(undefined), { once: true });
          release = wayTo(request.type)(request.media, (state) => {
            if (state.state !== 'loading') resolve(state.state === 'ready' ? state.url : undefined);
          });
        }));
      // Asked before the address is looked at, since an abort leaves none either and would pass
      // for a missing medium.
      if (signal.aborted) return {};
      if (!url) return { missing: true };
      const canvas = await renderMediaThumbnail(page, request.type, url, signal);
      // The medium was there but gave no picture, so it isn't reported as missing.
      if (!canvas) return {};
      // What can't be transparent is written in a fraction of the time.
      const isOpaque = request.type === 'video' || request.file?.type === 'image/jpeg';
      const blob = await encoded(canvas, isOpaque ? 'image/jpeg' : 'image/webp');
      return signal.aborted ? {} : { blob };
    } catch {
      return {};
    } finally {
      release();
    }
  };
}

/** A canvas of the page itself would wait until the page has nothing else to do. */
function encoded(canvas: HTMLCanvasElement, type: string): Promise<Blob> {
  const copy = new OffscreenCanvas(canvas.width, canvas.height);
  // A failure here or in the encoding rejects and is caught by the generator, which then answers
  // without a picture.
  copy.getContext('2d')!.drawImage(canvas, 0, 0);
  return copy.convertToBlob({ type, quality: 0.85 });
}
