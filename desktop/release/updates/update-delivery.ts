// Fetches the installer of a release, and keeps it only once it is proven to be the announced one.
import { lstat, mkdir, mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import {
  type ReleaseArtifact,
  validateManifestShape,
  type WindowsReleaseManifest,
} from '../../../config/contracts/release/release-manifest.ts';
import { renameWithSharingRetry } from '../../../local-backend/files/atomic-file.ts';
import { copyMetered } from '../../../local-backend/files/metered-copy.ts';
import { createWindowsReleaseTrust, type WindowsReleaseTrust } from '../trust/release-trust.ts';
import { type VerifiedRelease, verifyReleaseArtifactFile } from '../trust/release-verification.ts';
import { discardUnappliedCandidate, holdUpdateCandidate } from './update-retention.ts';

/**
 * 8 GiB, checked against the announced size before anything is fetched.
 */
export const MAX_INSTALLER_BYTES = 8 * 2 ** 30;
/**
 * 90 minutes for the whole transfer, however steadily it runs.
 */
const DOWNLOAD_TIMEOUT_MS = 90 * 60 * 1000;
/**
 * Two minutes in which nothing arrives.
 */
const DOWNLOAD_IDLE_MS = 2 * 60 * 1000;

/** An installer on this machine that was proven to be the announced one. */
export interface WindowsUpdateArtifact {
  /** Proves it again, and then shows where it is. */
  reveal(show: (path: string) => unknown): Promise<void>;
  discard(): Promise<void>;
  /**
   * Missing where no installation can be prepared; callers take its presence as the sign that
   * installing is supported.
   */
  apply?(): Promise<void>;
}

export interface InstallationRequest {
  installer: string;
  /** The folder that the update is prepared in. */
  stage: string;
  manifest: WindowsReleaseManifest;
  verifyInstaller(path: string): Promise<VerifiedRelease>;
  trust: WindowsReleaseTrust;
}

export interface ArtifactRequest {
  url: string;
  manifest: unknown;
  signal?: AbortSignal;
}
export type DownloadArtifact = (request: ArtifactRequest) => Promise<WindowsUpdateArtifact>;

type Request = (url: string, options: RequestInit) => Promise<Response>;

export function createWindowsUpdateArtifactDelivery({
  directory,
  installedExecutable,
  request,
  prepareInstallation,
  idleMs = DOWNLOAD_IDLE_MS,
  trust = createWindowsReleaseTrust({ installedExecutable }),
}: {
  /** Gets a folder for each download. */
  directory: string;
  installedExecutable: string;
  request: Request;
  prepareInstallation?(request: InstallationRequest): Promise<void>;
  idleMs?: number;
  trust?: WindowsReleaseTrust;
}): DownloadArtifact {
  // Refusals that need no download come first, so they leave no folder behind. After that each
  // failure removes the stage, and an artifact is returned only once the file was proven and has
  // its final name.
  return async ({ url, manifest: given, signal }) => {
    const { artifact } = validateManifestShape(given);
    const manifest = given as WindowsReleaseManifest;
    requireArtifactUrl(url, artifact.fileName);
    await trust.requireTrustedPublisher();
    signal?.throwIfAborted();
    if (artifact.size > MAX_INSTALLER_BYTES) return fail('UPDATE_ARTIFACT_TOO_LARGE');
    await mkdir(directory, { recursive: true });
    // lstat doesn't follow links, so a link in place of the folder is refused, which mkdir would
    // have accepted.
    if (!(await lstat(directory)).isDirectory()) return fail('UPDATE_DOWNLOAD_DIRECTORY_INVALID');
    const stage = await mkdtemp(join(directory, 'candidate-'));
    const release = holdUpdateCandidate(stage);
    async function discard(): Promise<void> {
      // The hold on the stage has to go before the stage itself is discarded.
      release();
      await discardUnappliedCandidate(directory, stage);
    }
    const verifyInstaller = (filePath: string) =>
      verifyReleaseArtifactFile({ manifest, filePath, verifySignature: trust.verifySignature });
    const installer = join(stage, artifact.fileName);
    try {
      // The announced name is given only after the proof, so an unfinished file never bears it.
      const partial = join(stage, 'partial.exe');
      await transferArtifact({ url, artifact, target: partial, request, idleMs, signal });
      await verifyInstaller(partial);
      // Neither the proof nor the rename is given the signal, so a cancellation during them is
      // noticed after each.
      signal?.throwIfAborted();
      await renameWithSharingRetry(partial, installer);
      signal?.throwIfAborted();
    } catch (error) {
      // A failed cleanup must not hide the error that led to it.
      await discard().catch(() => {});
      throw error;
    }
    async function apply(): Promise<void> {
      try {
        // The assertion holds because apply is offered only together with prepareInstallation.
        await prepareInstallation!({ installer, stage, manifest, verifyInstaller, trust });
      } catch (error) {
        await discard().catch(() => {});
        throw error;
      }
    }
    return Object.freeze({
      async reveal(show: (path: string) => unknown) {
        // The file may have changed since the download. If the proof fails, `show` is not called.
        await verifyInstaller(installer);
        await show(installer);
      },
      discard,
      ...(prepareInstallation && { apply }),
    });
  };
}

/**
 * Compares the last part of the path, so a query doesn't matter, but upper and lower case do.
 */
function requireArtifactUrl(given: string, fileName: string): void {
  const url = URL.parse(given);
  const isSound =
    url?.protocol === 'https:' &&
    !url.username &&
    !url.password &&
    url.pathname.slice(url.pathname.lastIndexOf('/') + 1) === fileName;
  if (!isSound) fail('UPDATE_ARTIFACT_URL_INVALID');
}

async function transferArtifact({
  url,
  artifact,
  target,
  request,
  idleMs,
  signal,
}: {
  url: string;
  artifact: ReleaseArtifact;
  target: string;
  request: Request;
  idleMs: number;
  signal: AbortSignal | undefined;
}): Promise<void> {
  // Three things can end a transfer: silence, the overall limit and the caller. They are joined
  // into one signal but kept apart, so that the catch below can tell which it was.
  const stalled = new AbortController();
  const timer = setTimeout(() => stalled.abort(failure('UPDATE_ARTIFACT_TRANSFER_STALLED')), idleMs).unref();
  const limit = AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS);
  const any = AbortSignal.any([stalled.signal, limit, ...(signal ? [signal] : [])]);
  async function* watched(body: AsyncIterable<Uint8Array>) {
    for await (const chunk of body) {
      // Each chunk starts the idle time again, so a slow transfer goes on as long as something
      // arrives.
      timer.refresh();
      yield chunk;
    }
  }
  try {
    // An answer from elsewhere is none: its status is told instead.
    const answer = await request(url, { redirect: 'manual', credentials: 'omit', signal: any });
    if (answer.status !== 200 || !answer.body || answer.redirected) {
      // The body isn't wanted, and cancelling it lets go of the connection.
      await answer.body?.cancel().catch(() => {});
      return fail(`UPDATE_ARTIFACT_HTTP_${answer.status}`);
    }
    timer.refresh();
    // The announced size is the ceiling, so a longer body is stopped on the way; a shorter one is
    // found by the comparison afterwards.
    const { size } = await copyMetered(watched(answer.body as AsyncIterable<Uint8Array>), target, {
      maxBytes: artifact.size,
      tooLarge: 'UPDATE_ARTIFACT_TOO_LARGE',
      signal: any,
    });
    if (size !== artifact.size) return fail('RELEASE_ARTIFACT_HASH_MISMATCH');
  } catch (error) {
    // An aborted request may fail with a general error, so the reasons are asked first: the
    // caller's, then the silence, then the limit. What is left is an error of the transfer itself.
    signal?.throwIfAborted();
    stalled.signal.throwIfAborted();
    if (limit.aborted) return fail('UPDATE_ARTIFACT_TRANSFER_TIME_LIMIT');
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
