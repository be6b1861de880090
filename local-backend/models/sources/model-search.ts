// Looks for a model by name or link. What was reviewed here is answered first, and asks nobody.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isDigest,
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { isRepositoryId, isRevision, isSafeFile } from '../../../config/contracts/models/source-names.ts';
import { modelHostOrigin, requestHeaders } from './model-host.ts';
import { type ModelPackageReceipt, packageReceipt } from './package-receipt.ts';

/**
 * Turns a query into models that can be fetched at a fixed revision. A search tries the reviewed
 * models first, then recognises a link to a code host, and only then asks the model host; each hit
 * is checked and joined with a receipt of what already lies on disk. Looking up a single
 * repository goes through the same request function, but asks for file details too and keeps the
 * digests. Both drop file names that fail the name check.
 */
export interface FoundModel extends ModelPackageReceipt {
  readonly repoId: string;
  readonly revision: string;
  readonly files: readonly string[];
  readonly license: string;
  readonly gated: boolean;
  readonly downloads: number;
  readonly likes: number;
  readonly updatedAt: string;
  readonly licenseSource: 'official-model-metadata' | 'unknown';
  readonly sourceUrl: string;
  readonly filesTruncated: boolean;
}

export interface ModelSourceSearchResult {
  readonly source: 'reviewed' | 'upstream-repository' | 'huggingface';
  readonly query: string;
  readonly results: readonly object[];
  readonly nextAction?: JsonObject;
}

const SEARCH_TIMEOUT_MS = 20_000;
const MAX_FILES = 256;
/**
 * The host name must end where the match does, so github.com.example isn't taken for it.
 */
const CODE_HOST = /^https?:\/\/(?:www\.)?github\.com(?:[/?#]|$)/i;
/**
 * Takes the first two parts of the path and ignores the rest: a link that ends in
 * /owner/name/tree/main gives owner and name.
 */
const MODEL_LINK = /^https?:\/\/(?:www\.)?huggingface\.co\/([^/?#]+)\/([^/?#]+)/i;

export async function searchModels(
  given: unknown,
  {
    fetchImpl,
    findReviewed,
    modelRoot,
  }: { fetchImpl: typeof fetch; findReviewed(query: string): object | undefined; modelRoot: string },
): Promise<ModelSourceSearchResult> {
  const query = textOf(given).trim();
  // Measured after trimming, so a single letter among spaces is refused.
  if (query.length < 2 || query.length > 512) throw failure('MODEL_SOURCE_QUERY_INVALID');
  const reviewed = findReviewed(query);
  if (reviewed) return { source: 'reviewed', query, results: [reviewed] };
  if (CODE_HOST.test(query)) {
    const purpose =
      'Read upstream setup docs and resolve the actual model repository before searching for weights.';
    const nextAction = { method: 'web.fetch', params: { url: query }, purpose };
    // An answer without results, not a failure: the next action tells the caller to read that page
    // first. Nothing was requested to get here.
    return { source: 'upstream-repository', query, results: [], nextAction };
  }
  const link = MODEL_LINK.exec(query);
  // A link is shortened to owner/name, which lets the request below look up that one repository
  // instead of searching for text.
  const items = await ask(link ? `${link[1]}/${link[2]}` : query, fetchImpl);
  // The hits are worked on side by side but keep the host's order. Unusable ones come back as
  // undefined and are filtered out below.
  const results = await Promise.all(items.map((item) => foundModel(objectOf(item), modelRoot)));
  return { source: 'huggingface', query, results: results.filter((result) => result !== undefined) };
}

export interface HostedRepository {
  readonly revision: string;
  readonly gated: boolean;
  readonly files: readonly string[];
  /** Of its large files. */
  readonly digests: ReadonlyMap<string, { readonly bytes: number; readonly sha256: string }>;
}

/** What its host says of a repository now. */
export async function findRepository(repoId: string, fetchImpl: typeof fetch): Promise<HostedRepository> {
  // Expects a valid repository id. Other text would be sent as a search, and the first hit would
  // be taken for the repository.
  const [item] = await ask(repoId, fetchImpl, '?blobs=true');
  const { sha, gated, siblings } = objectOf(item);
  if (!isRevision(sha)) throw failure('MODEL_SOURCE_RESPONSE_INVALID');
  // Files without a size and a valid digest are left out here, though they can still stand in the
  // list of files. This map isn't cut to the file limit.
  const digests = listOf(siblings).flatMap((sibling) => {
    const { rfilename, lfs } = objectOf(sibling);
    const { sha256, size } = objectOf(lfs);
    if (typeof rfilename !== 'string' || typeof size !== 'number' || !isDigest(sha256)) return [];
    return [[rfilename, { bytes: size, sha256 }] as const];
  });
  return { revision: sha, gated: Boolean(gated), files: safeFilesOf(siblings), digests: new Map(digests) };
}

async function ask(term: string, fetchImpl: typeof fetch, details = ''): Promise<unknown[]> {
  const origin = modelHostOrigin();
  // Decides both the address and the shape of the answer: an id goes into the path as it is, since
  // it passed the check, while other text is encoded as a search for at most 12 models.
  const isExact = isRepositoryId(term);
  const path = isExact
    ? `/api/models/${term}${details}`
    : `/api/models?search=${encodeURIComponent(term)}&limit=12&full=true&config=true`;
  const response = await fetchImpl(origin + path, {
    headers: requestHeaders(false),
    signal: AbortSignal.timeout(SEARCH_TIMEOUT_MS),
  }).catch((cause) => {
    // The original error stays attached as the cause, while callers see one code for every way the
    // connection can fail, the timeout included.
    throw Object.assign(failure('MODEL_SOURCE_NETWORK_UNAVAILABLE'), { cause });
  });
  if (!response.ok) {
    // The body of a refused answer isn't read; cancelling it releases the connection.
    await response.body?.cancel();
    throw failure(`MODEL_SOURCE_SEARCH_FAILED_${response.status}`);
  }
  const body: unknown = await response.json();
  // A single repository is wrapped in a list, so that callers handle both kinds of answer alike.
  if (isExact) return [body];
  if (!Array.isArray(body)) throw failure('MODEL_SOURCE_RESPONSE_INVALID');
  return body;
}

/**
 * Filtered before it is cut, so refused names don't use up places: of 300 names with 50 refused,
 * all 250 others stay.
 */
const safeFilesOf = (siblings: unknown): string[] =>
  listOf(siblings)
    .map((sibling) => objectOf(sibling).rfilename)
    .filter(isSafeFile)
    .slice(0, MAX_FILES);

/** Nothing for a model that can't be fetched at a fixed state. */
async function foundModel(item: JsonObject, modelRoot: string): Promise<FoundModel | undefined> {
  const repoId = textOf(item.id) || textOf(item.modelId);
  const revision = textOf(item.sha);
  const files = safeFilesOf(item.siblings);
  // Without a fixed revision or a usable file there is nothing to download, and private
  // repositories aren't offered.
  if (!isRepositoryId(repoId) || !isRevision(revision) || item.private === true || files.length === 0) {
    return undefined;
  }
  // The model card comes first, then the host's own field. A value that isn't text, such as a
  // list, is passed over.
  const license = [objectOf(item.cardData).license, item.license].find(isNonEmptyText);
  return {
    repoId,
    revision,
    files,
    license: license ?? 'unknown',
    gated: Boolean(item.gated),
    downloads: Number(item.downloads) || 0,
    likes: Number(item.likes) || 0,
    updatedAt: textOf(item.lastModified),
    licenseSource: license ? 'official-model-metadata' : 'unknown',
    sourceUrl: `${modelHostOrigin()}/${repoId}/tree/${revision}`,
    filesTruncated: listOf(item.siblings).length > MAX_FILES,
    ...(await packageReceipt(repoId, revision, files, modelRoot)),
  };
}
