// Finds models and fetches them, always at a fixed state. It places files; it runs nothing of what it fetched.

import { mkdir } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { isTextUpTo } from '../../../config/contracts/json-values.ts';
import type { ModelDownload } from '../../../config/contracts/models/model-requests.ts';
import {
  isRepositoryId,
  isRevision,
  packageFolder,
  safeFile,
} from '../../../config/contracts/models/source-names.ts';
import type { ModelCatalogRepository } from '../catalogue/model-catalog-repository.ts';
import { modelHostOrigin } from './model-host.ts';
import { type ModelSourceSearchResult, searchModels } from './model-search.ts';
import { packageReceipt } from './package-receipt.ts';
import { createPinnedDownload, type DownloadFile, resumed } from './pinned-download.ts';
import type { TransferProgress } from './ranged-download.ts';

/**
 * Searches for models and downloads them into a configured model folder. A download is either a
 * reviewed recipe or a single file of a repository, and both go through the same transfer, which
 * ends when the service is disposed. Running downloads are kept in a map by identity: a second
 * request for the same thing joins the first, and the status is read from there. The entry
 * disappears when the download ends, whether it succeeded or not.
 */
export type ModelDownloadProgress = TransferProgress & { readonly file?: string };

/** Models that come with everything they need, each part fixed by its digest. */
export interface ReviewedInstalls {
  /** As a search tells of it. */
  find(query: string): (object & { readonly installRecipeId: string }) | undefined;
  /**
   * Gets the target folder as a function, so a missing folder is reported only when the recipe
   * asks for it.
   */
  install(recipeId: string, targetRoot: () => string, download: DownloadFile): Promise<object>;
}

export interface ModelSourceOptions {
  readonly fetchImpl?: typeof fetch;
  readonly reviewed?: ReviewedInstalls;
  readonly downloadIdleMs?: number;
  /** What is known of a file by whoever names it: such a large one goes on after a break. */
  pinOf?(repoId: string, filename: string): { readonly bytes: number; readonly sha256: string } | undefined;
}

/**
 * The progress is replaced as the transfer goes on; the promise is shared by everyone who asked
 * for this download.
 */
interface Tracked {
  progress: ModelDownloadProgress;
  readonly done: Promise<object>;
}

const MAX_RECIPE_ID = 200;
const MAX_IDENTITY = 1024;

export type ModelSourceService = ReturnType<typeof createModelSourceService>;

export function createModelSourceService(
  repository: Pick<ModelCatalogRepository, 'config' | 'scan'>,
  { fetchImpl = fetch, reviewed, downloadIdleMs, pinOf }: ModelSourceOptions = {},
) {
  /** Ends what is under way when the program quits: it would hold the program up, and can go on later. */
  const life = new AbortController();
  // The caller's signal is taken out and joined with the one of this service, so either can end a
  // request. Passing just one of them would disable the other.
  const fetchWhileOpen: typeof fetch = (url, { signal, ...init } = {}) =>
    fetchImpl(url, { ...init, signal: AbortSignal.any([life.signal, ...(signal ? [signal] : [])]) });
  const transfer = createPinnedDownload(fetchWhileOpen, {
    ...(downloadIdleMs && { idleMs: downloadIdleMs }),
  });
  const running = new Map<string, Tracked>();

  // The default folder, or else the first root. It need not be one of the configured roots, which
  // is why downloads go through the stricter function below.
  const preferredRoot = () => {
    const { defaultRoot, roots } = repository.config();
    return resolve(defaultRoot || roots[0] || '');
  };

  function targetRoot(): string {
    const root = preferredRoot();
    // Both sides are resolved before comparing, so a trailing slash makes no difference.
    const isConfigured = repository.config().roots.some((each) => resolve(each) === root);
    if (!isConfigured) throw failure('MODEL_SOURCE_TARGET_UNAVAILABLE');
    return root;
  }

  async function fetchFile(request: ModelDownload, download: DownloadFile): Promise<object> {
    const { repoId, revision, filename, licenseAccepted } = request;
    // All checks come before the folder is made, so a refused request leaves nothing on disk.
    if (!isRepositoryId(repoId)) throw failure('MODEL_SOURCE_REPO_INVALID');
    if (!isRevision(revision)) throw failure('MODEL_SOURCE_REVISION_REQUIRED');
    // Only the value true counts as consent; a text such as 'true' doesn't.
    if (licenseAccepted !== true) throw failure('MODEL_SOURCE_LICENSE_APPROVAL_REQUIRED');
    const segments = safeFile(filename);
    const root = targetRoot();
    const destination = resolve(join(root, ...packageFolder(repoId, revision), ...segments));
    // Compared with a separator at the end: for the root /models, the path /models-old/a would
    // match without it. A root that already ends in one, such as /, doesn't get a second.
    if (!destination.startsWith(root.endsWith(sep) ? root : root + sep)) {
      throw failure('MODEL_SOURCE_TARGET_INVALID');
    }
    await mkdir(dirname(destination), { recursive: true });
    // Each part is encoded by itself, so the slashes between folders survive: 'a b/c.bin' becomes
    // 'a%20b/c.bin'.
    const path = segments.map(encodeURIComponent).join('/');
    const pin = pinOf?.(repoId, segments.join('/'));
    const receipt = await download(
      `${modelHostOrigin()}/${repoId}/resolve/${revision}/${path}`,
      destination,
      pin && resumed(pin, destination),
    );
    // Comes after the download, so that the receipt and the new scan see the finished file. No
    // file list is passed on, so the receipt says nothing of what the source lacks.
    return {
      ...receipt,
      ...(await packageReceipt(repoId, revision, undefined, root)),
      catalog: await repository.scan(true),
    };
  }

  async function perform(request: ModelDownload, download: DownloadFile): Promise<object> {
    const { installRecipeId: id } = request;
    if (id === undefined) return fetchFile(request, download);
    // The lookup takes any query, so the recipe it finds must carry exactly the id that was asked
    // for.
    if (typeof id !== 'string' || reviewed?.find(id)?.installRecipeId !== id) {
      throw failure('MODEL_SOURCE_REVIEWED_INSTALL_UNKNOWN');
    }
    return reviewed.install(id, targetRoot, download);
  }

  return Object.freeze({
    // Final: the signal stays aborted, so later downloads through this service fail too. Searches
    // use the plain fetch and go on.
    dispose: () => life.abort(),

    search: (query: unknown): Promise<ModelSourceSearchResult> =>
      searchModels(query, {
        fetchImpl,
        // Called through a function, since there may be no reviewed models; the search then goes
        // on to the host.
        findReviewed: (text) => reviewed?.find(text),
        modelRoot: preferredRoot(),
      }),

    async download(request: ModelDownload): Promise<object> {
      const identity = identityOf(request);
      // The licence isn't part of the identity. A request without consent therefore goes straight
      // to the checks, which refuse it, and can't join a download that someone else agreed to.
      const isTracked = request.installRecipeId !== undefined || request.licenseAccepted === true;
      if (identity === undefined || !isTracked) return perform(request, transfer);
      // Nothing is awaited between this lookup and the entry below, so two requests in quick
      // succession can't both start.
      const known = running.get(identity);
      if (known) return known.done;
      const tell = (progress: ModelDownloadProgress) => {
        tracked.progress = progress;
      };
      const tracked: Tracked = {
        progress: { stage: 'preparing', receivedBytes: 0 },
        // In a later turn: the progress of its first step needs this record.
        done: Promise.resolve()
          .then(() => perform(request, telling(transfer, tell)))
          .finally(() => running.delete(identity)),
      };
      running.set(identity, tracked);
      return tracked.done;
    },

    downloadStatus(request: ModelDownload): { progress: ModelDownloadProgress | null } {
      const identity = identityOf(request);
      // Null before the start, after the end, and for a request that can't be identified.
      return { progress: (identity !== undefined && running.get(identity)?.progress) || null };
    },
  });
}

/** Two requests for the same are one download. */
function identityOf({ installRecipeId: id, repoId, revision, filename }: ModelDownload): string | undefined {
  // A recipe's id is enough by itself. The other parts are joined as JSON, which keeps their
  // borders apart: 'ab' and 'c' differ from 'a' and 'bc'.
  if (id !== '' && isTextUpTo(id, MAX_RECIPE_ID)) return id;
  const parts = [repoId, revision, filename];
  return parts.every((part) => isTextUpTo(part, MAX_IDENTITY)) ? JSON.stringify(parts) : undefined;
}

/**
 * Wraps a transfer so that each message names the file, which matters when a recipe fetches
 * several in turn.
 */
const telling =
  (download: DownloadFile, tell: (progress: ModelDownloadProgress) => void): DownloadFile =>
  async (url, destination, expected = {}) => {
    const file = basename(destination);
    const { bytes } = expected;
    tell({ stage: 'preparing', receivedBytes: 0, ...(bytes !== undefined && { totalBytes: bytes }), file });
    const receipt = await download(url, destination, expected, (progress) => tell({ ...progress, file }));
    // Gives the receipt's size as both received and total, so a file of 500 bytes ends at 500 of
    // 500, even if its size wasn't known at the start.
    tell({ stage: 'verifying', receivedBytes: receipt.bytes, totalBytes: receipt.bytes, file });
    return receipt;
  };
