// The page's view of what is being fetched. It asks again only while somebody watches and something is under way.
import type { Download } from '../../config/contracts/downloads/download-offer.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';

export interface DownloadsStore {
  read(): readonly Download[];
  /** How often it has come while this page watched. */
  arrivals(id: string): number;
  subscribe(listener: () => void): () => void;
  /** Of what a person has agreed to. */
  start(id: string): Promise<void>;
  stop(id: string): Promise<void>;
  /** With what has come of it. */
  discard(id: string): Promise<void>;
}

export interface DownloadsStoreOptions {
  /** Something is there now that was missing. */
  onArrived(download: Download): void;
  readonly intervalMs?: number;
}

const NONE: readonly Download[] = [];
const INTERVAL_MS = 1000;

export const isUnderWay = ({ state }: Download): boolean => state === 'waiting' || state === 'running';

export function createDownloadsStore(
  backend: LocalBackend,
  { onArrived, intervalMs = INTERVAL_MS }: DownloadsStoreOptions,
): DownloadsStore {
  const listeners = new Set<() => void>();
  let downloads = NONE;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let reading: Promise<void> | undefined;
  /** Begun here: they may have ended before the first look at them. */
  const begun = new Set<string>();
  const arrivals = new Map<string, number>();

  async function ask(): Promise<void> {
    const answer = await backend.downloads();
    const before = downloads;
    downloads = answer.downloads ?? NONE;
    const arrived = downloads.filter(
      ({ id, state }) =>
        state === 'done' && (begun.has(id) || before.some((each) => each.id === id && isUnderWay(each))),
    );
    for (const { id } of arrived) {
      begun.delete(id);
      arrivals.set(id, (arrivals.get(id) ?? 0) + 1);
    }
    for (const listener of [...listeners]) listener();
    arrived.forEach(onArrived);
  }

  function refresh(): Promise<void> {
    clearTimeout(timer);
    reading ??= ask()
      // The server may be starting anew: the next look will tell.
      .catch(() => {})
      .finally(() => {
        reading = undefined;
        clearTimeout(timer);
        if (listeners.size > 0 && downloads.some(isUnderWay)) timer = setTimeout(refresh, intervalMs);
      });
    return reading;
  }

  /** What was asked for before the change may be answered without it. */
  async function changed(begunId?: string): Promise<void> {
    await reading;
    if (begunId !== undefined) begun.add(begunId);
    await refresh();
  }

  return Object.freeze<DownloadsStore>({
    read: () => downloads,
    arrivals: (id) => arrivals.get(id) ?? 0,
    subscribe(listener) {
      const own = () => listener();
      listeners.add(own);
      void refresh();
      return () => {
        listeners.delete(own);
        if (listeners.size === 0) clearTimeout(timer);
      };
    },
    async start(id) {
      await backend.downloadStart({ id, licenseAccepted: true });
      await changed(id);
    },
    async discard(id) {
      await backend.downloadDiscard({ id });
      await changed();
    },
    async stop(id) {
      await backend.downloadStop({ id });
      await changed();
    },
  });
}
