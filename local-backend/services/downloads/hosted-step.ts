// A file at the place that publishes a model: at the newest commit, and known by its digest.
import { mkdir, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { ModelFileSource } from '../../../config/contracts/models/model-product.ts';
import { safeFile } from '../../../config/contracts/models/source-names.ts';
import { modelHostOrigin, requestHeaders } from '../../models/sources/model-host.ts';
import { findRepository } from '../../models/sources/model-search.ts';
import {
  comesInParts,
  createPinnedDownload,
  keptPartial,
  type PinnedFileExpectation,
  resumed,
} from '../../models/sources/pinned-download.ts';
import type { DownloadStep } from './downloads.ts';

export interface HostedModelFile {
  readonly name: string;
  readonly destination: string;
  readonly source: ModelFileSource;
  /** Some are known by their digest alone; others only by what their publisher says of the commit. */
  readonly pin?: { readonly bytes?: number; readonly sha256: string };
}

/** More of the same commit. */
export type FetchBeside = (path: string, destination: string) => Promise<unknown>;

export interface HostedStepOptions {
  readonly fetchImpl?: typeof fetch;
  /** What has to come with it, and does so before: `files` are those of the commit. */
  fetchFirst?(files: readonly string[], fetchBeside: FetchBeside): Promise<void>;
}

export async function hostedStep(
  { name, destination, source, pin }: HostedModelFile,
  { fetchImpl = fetch, fetchFirst }: HostedStepOptions = {},
): Promise<DownloadStep> {
  const { repoId, path, license, aboutBytes = 0 } = source;
  const bytes = pin?.bytes ?? aboutBytes;
  const partial = keptPartial(destination);
  const held = comesInParts(bytes) ? await stat(partial).catch(() => undefined) : undefined;
  const discard = async () => {
    for (const file of [partial, `${partial}.ranges.json`]) await rm(file, { force: true });
  };
  const page = `${modelHostOrigin()}/${repoId}`;
  return {
    name,
    bytes,
    discard,
    page,
    ...(license && { license }),
    // The parts come in any order: what the file takes on the disk counts, not its length.
    ...(held && { heldBytes: Math.min(bytes, held.blocks * 512) }),
    async fetch(signal, tell) {
      const fetchUntilStopped: typeof fetch = (url, { signal: own, ...init } = {}) =>
        fetchImpl(url, { ...init, signal: own ? AbortSignal.any([signal, own]) : signal });
      const { revision, gated, files, digests } = await findRepository(repoId, fetchUntilStopped);
      if (gated && !requestHeaders(false).authorization) {
        throw failure('MODEL_SOURCE_GATED', { file: name, page });
      }
      await mkdir(dirname(destination), { recursive: true });
      const bring = (from: string, to: string, expected: PinnedFileExpectation, isTold = false) => {
        const url = `${page}/resolve/${revision}/${safeFile(from).map(encodeURIComponent).join('/')}`;
        const told = ({ receivedBytes }: { receivedBytes: number }) => isTold && tell(receivedBytes);
        return createPinnedDownload(fetchUntilStopped)(url, to, { ...expected, anonymous: !gated }, told);
      };
      await fetchFirst?.(files, (from, to) => bring(from, to, digests.get(from) ?? {}));
      const known = pin ?? digests.get(path);
      if (!known) throw failure('MODEL_SOURCE_RESPONSE_INVALID');
      const { bytes: exactBytes, sha256 } = known;
      const expected =
        exactBytes === undefined ? { sha256 } : resumed({ bytes: exactBytes, sha256 }, destination);
      const download = () => bring(path, destination, expected, true);
      await download().catch(async (error) => {
        if (failureOf(error).code !== 'MODEL_SOURCE_RESUME_INVALID') throw error;
        // What is left of an earlier attempt can't be understood any more.
        await discard();
        return download();
      });
    },
  };
}
