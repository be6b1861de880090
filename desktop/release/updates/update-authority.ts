// The one place that knows whether there is a newer release, fetches it and hands it over to be installed. It does one
// thing at a time: who asks meanwhile gets the answer of what is under way.
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import {
  type ReleaseArtifact,
  validateManifestShape,
} from '../../../config/contracts/release/release-manifest.ts';
import { compareVersions, parseVersion } from '../../../config/contracts/release/release-version.ts';
import type {
  LastInstall,
  UpdateState,
  UpdateStatus,
} from '../../../config/contracts/release/update-status.ts';
import type { DownloadArtifact, WindowsUpdateArtifact } from './update-delivery.ts';
import { reportCleanup } from './update-retention.ts';

const MAX_CODE_LENGTH = 200;

/**
 * Failures of these calls come back as the error of a status rather than as a rejection, so a
 * caller reads the answer and needs no catch for them.
 */
export interface UpdateAuthority {
  status(): UpdateStatus;
  check(): Promise<UpdateStatus>;
  download(): Promise<UpdateStatus>;
  /** Ends once the download has ended. */
  cancelDownload(): Promise<void>;
  apply(): Promise<UpdateStatus>;
  /** Nothing unless an update waits for the application to quit. */
  cancelApply(): UpdateStatus | undefined;
  reveal(show: (path: string) => unknown): Promise<UpdateStatus>;
}

export interface UpdateAuthorityOptions {
  currentVersion: string;
  feedUrl?: string | undefined;
  requestJson(url: string): Promise<unknown>;
  arch?: string | undefined;
  /** Only where updates can be installed. */
  downloadArtifact?: DownloadArtifact | undefined;
  readLastInstall?: (() => LastInstall | undefined) | undefined;
}

/**
 * The newer release that the last check found. It is undefined when there is none or the check
 * failed, and then download() has nothing to do.
 */
interface Candidate {
  manifest: unknown;
  version: string;
  artifact: ReleaseArtifact;
  url: string;
}

/**
 * The part of a status that is stored; status() adds the rest each time it is asked.
 */
type Changing = Pick<UpdateStatus, 'status' | 'checkedAt' | 'latestVersion' | 'error'>;

/**
 * All state lives in this closure. A check sets the candidate, a download turns it into the held
 * installer, and apply hands that one over. Giving up the held installer leaves the candidate, so
 * after a failure it can be downloaded again without another check.
 */
export function createUpdateAuthority(options: UpdateAuthorityOptions): UpdateAuthority {
  const { currentVersion, requestJson, arch, downloadArtifact, readLastInstall } = options;
  // A wrong address or version throws here, before an authority exists.
  const feedUrl = requireFeedUrl(options.feedUrl);
  const comparable = comparableVersion(currentVersion);
  let state: Changing = { status: feedUrl ? 'idle' : 'unconfigured', checkedAt: null };
  let candidate: Candidate | undefined;
  // Version and hash are kept beside the installer so that a later check can tell whether the feed
  // still offers the same one.
  let held: { artifact: WindowsUpdateArtifact; version: string; sha256: string } | undefined;
  let running: Promise<UpdateStatus> | undefined;
  let downloading: AbortController | undefined;

  function status(): UpdateStatus {
    const lastInstall = readLastInstall?.();
    return {
      currentVersion,
      downloadSupported: Boolean(downloadArtifact),
      ...state,
      ...(lastInstall && { lastInstall }),
      ...(held?.artifact.apply && { installSupported: true }),
    };
  }

  /** Of a release that is known. */
  function move(next: UpdateState, error?: unknown): UpdateStatus {
    // Keeps the time of the last look and the known version. An earlier error is dropped unless a
    // new one is given.
    const { checkedAt, latestVersion = candidate?.version } = state;
    state = {
      status: next,
      checkedAt,
      ...(latestVersion && { latestVersion }),
      ...(error !== undefined && { error: codeOf(error) }),
    };
    return status();
  }

  // Doesn't wait for the removal: the installer counts as gone at once, and a failed cleanup is
  // reported apart from the status.
  function discardHeld(): void {
    held?.artifact.discard().catch(reportCleanup);
    held = undefined;
  }

  function alone(work: () => Promise<UpdateStatus> | UpdateStatus): Promise<UpdateStatus> {
    // The work starts in a later microtask, when `running` is already set, so a second caller
    // joins it instead of starting its own. It is cleared on success and on failure, or nothing
    // could run again.
    running ??= Promise.resolve()
      .then(work)
      .finally(() => {
        running = undefined;
      });
    return running;
  }

  async function check(): Promise<UpdateStatus> {
    // A look now could replace the installer that waits for the quit.
    if (state.status === 'install-scheduled') return status();
    if (!feedUrl) {
      state = { status: 'unconfigured', checkedAt: Date.now(), error: 'UPDATE_FEED_NOT_CONFIGURED' };
      return status();
    }
    state = { status: 'checking', checkedAt: state.checkedAt };
    try {
      // A copy of our own, so that what is validated here is what download() passes on later.
      const manifest = structuredClone(await requestJson(feedUrl));
      const { version, artifact } = validateManifestShape(manifest);
      if (arch && artifact.arch !== arch) return fail('RELEASE_ARCH_MISMATCH');
      const isNewer = compareVersions(version, comparable) > 0;
      // Version and hash both have to match: 2.0.0 published again with another hash makes the
      // held installer worthless, and the state goes back to 'available'.
      const isHeld = isNewer && held?.version === version && held.sha256 === artifact.sha256;
      if (!isHeld) discardHeld();
      // The name is resolved against the feed: with .../download/latest.json the installer is
      // looked for in .../download/.
      const url = new URL(artifact.fileName, feedUrl).href;
      candidate = isNewer ? { manifest, version, artifact, url } : undefined;
      const next = isHeld ? 'downloaded' : isNewer ? 'available' : 'current';
      state = { status: next, latestVersion: version, checkedAt: Date.now() };
    } catch (error) {
      // After a failed check nothing is known to be on offer, so a held installer goes too.
      candidate = undefined;
      discardHeld();
      state = { status: 'error', error: codeOf(error), checkedAt: Date.now() };
    }
    return status();
  }

  async function download(): Promise<UpdateStatus> {
    if (!candidate || held) return status();
    if (!downloadArtifact) return move('available', failure('UPDATE_ARTIFACT_DOWNLOAD_UNAVAILABLE'));
    const { manifest, url, version, artifact } = candidate;
    move('downloading');
    downloading = new AbortController();
    const { signal } = downloading;
    try {
      const delivered = await downloadArtifact({ manifest, url, signal });
      // The cancellation may come when the artifact is already delivered. It is removed then, and
      // the reason takes the same way out as a failed download.
      if (signal.aborted) {
        await delivered.discard();
        throw signal.reason;
      }
      if (typeof delivered?.reveal !== 'function') return fail('UPDATE_ARTIFACT_NOT_VERIFIED');
      held = { artifact: delivered, version, sha256: artifact.sha256 };
      return move('downloaded');
    } catch (error) {
      return move('available', error);
    } finally {
      downloading = undefined;
    }
  }

  async function apply(): Promise<UpdateStatus> {
    // Called without its object below, so an apply method can't rely on `this`.
    const install = held?.artifact.apply;
    if (state.status === 'install-scheduled' || !install) return status();
    move('installing');
    try {
      await install();
      return move('install-scheduled');
    } catch (error) {
      discardHeld();
      return move('available', error);
    }
  }

  // Work goes through alone(). Both cancel calls stay outside of it, since there they would merely
  // join the work they are meant to stop.
  return Object.freeze({
    status,
    check: () => alone(check),
    download: () => alone(download),
    apply: () => alone(apply),
    reveal: (show: (path: string) => unknown) =>
      alone(async () => {
        try {
          await held?.artifact.reveal(show);
          return status();
        } catch (error) {
          discardHeld();
          return move('available', error);
        }
      }),
    async cancelDownload() {
      if (!downloading) return;
      downloading.abort(failure('UPDATE_ARTIFACT_DOWNLOAD_CANCELLED'));
      // The aborted download turns its error into a status, so this wait doesn't reject because of
      // the cancellation.
      await running;
    },
    cancelApply() {
      if (state.status !== 'install-scheduled') return undefined;
      // The scheduled installer is given up with the schedule; installing later takes a new
      // download.
      discardHeld();
      return move('available', failure('UPDATE_INSTALL_CANCELLED'));
    },
  } satisfies UpdateAuthority);
}

/** Where updates can't be looked for, since their address or this version is wrong: every question is answered with that. */
export function createFailedUpdateAuthority(currentVersion: string, error: unknown): UpdateAuthority {
  // Made anew for each question, so no caller can change the answer of another.
  const status = (): UpdateStatus => ({
    currentVersion,
    downloadSupported: false,
    status: 'error',
    checkedAt: null,
    error: codeOf(error),
  });
  const answer = async () => status();
  return Object.freeze({
    status,
    check: answer,
    download: answer,
    apply: answer,
    reveal: answer,
    cancelDownload: async () => {},
    cancelApply: () => undefined,
  });
}

/**
 * Having no address is allowed and leads to 'unconfigured'. One that is given has to be https
 * without a user name or password.
 */
export function requireFeedUrl(value: string | undefined): string | undefined {
  if (!value) return undefined;
  const url = URL.parse(value);
  if (url?.protocol !== 'https:' || url.username || url.password) return fail('UPDATE_FEED_URL_INVALID');
  return url.href;
}

/** A build that only its makers have counts as an alpha of the same number. */
function comparableVersion(version: string): string {
  try {
    return parseVersion(version).raw;
  } catch {
    // 1.4.0-internal.3 becomes 1.4.0-alpha.3, which sorts before 1.4.0. Other unknown suffixes
    // stay as they are and throw here.
    return parseVersion(version.replace(/-internal\.(\d+)$/, '-alpha.$1')).raw;
  }
}

const codeOf = (error: unknown): string => {
  const { code, values } = failureOf(error);
  // A failure without a code of its own is told by its text.
  const text = code === 'unnamed_failure' ? String(values.text ?? '') : code;
  return text.slice(0, MAX_CODE_LENGTH);
};
