// Updates of the application: where newer releases are announced, and what this machine can do with one.
import { join } from 'node:path';
import { fail } from '../../config/contracts/release/fail.ts';
import { defaultFeedUrl } from '../../config/contracts/release/release-contract.ts';
import type { LastInstall } from '../../config/contracts/release/update-status.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';
import {
  EXTRACTOR_FOLDER,
  verifyWindowsInstallerExtractor,
} from '../release/installer/installer-extractor.ts';
import { extractWindowsInstallerPayload } from '../release/installer/installer-payload.ts';
import type { WindowsReleaseTrust } from '../release/trust/release-trust.ts';
import { prepareWindowsRuntimeApply, readLastWindowsRuntimeUpdate } from '../release/updates/update-apply.ts';
import {
  createFailedUpdateAuthority,
  createUpdateAuthority,
  type UpdateAuthority,
} from '../release/updates/update-authority.ts';
import {
  createWindowsUpdateArtifactDelivery,
  type InstallationRequest,
} from '../release/updates/update-delivery.ts';
import {
  discardAbandonedCandidates,
  discardCompletedPayloads,
  reportCleanup,
} from '../release/updates/update-retention.ts';
import type { DesktopApp } from '../runtime/app.ts';
import type { Network } from '../runtime/system/network.ts';
import { getDesktopNetworkResource } from '../shared/network-probe.ts';
import type { DesktopPersistenceLifecycle } from './save-handshake/save-handshake-types.ts';

/**
 * Folder under the user data that the delivery, the reading of the last install and the clearing
 * all work in.
 */
export const VERIFIED_UPDATES = 'verified-updates';

const FEED_MS = 10_000;
const MAX_FEED_BYTES = 2 ** 20;

export interface DesktopUpdatesOptions {
  app: Pick<DesktopApp, 'version' | 'arch' | 'isPackaged' | 'path' | 'on'>;
  network: Pick<Network, 'fetch'>;
  /** The folder of the application's own files. */
  resources: string;
  /** The user data that this start was given. */
  explicitProfile: string | undefined;
  /**
   * Asked for at the moment of a quit, so it may still be undefined when the updates are created.
   */
  getPersistence(): Pick<DesktopPersistenceLifecycle, 'requestUpdate' | 'isUpdateCommitted'> | undefined;
  env?: NodeJS.ProcessEnv;
  platform?: string;
  /** What only the maker and Windows can say of files; tests have a maker of their own. */
  trust?: WindowsReleaseTrust;
  extractorSha256?: Readonly<Record<string, string>>;
}

/** A wrong address of the announcements is told where one looks for updates, and keeps nobody from working. */
export function createDesktopUpdates(options: DesktopUpdatesOptions): UpdateAuthority {
  const { app, network, env = process.env, platform = process.platform } = options;
  // Elsewhere the feed can still be asked for newer releases, but the authority gets neither a
  // download nor a last install to read.
  const isServed = platform === 'win32' && app.isPackaged && ['x64', 'arm64'].includes(app.arch);
  const directory = join(app.path('userData'), VERIFIED_UPDATES);
  const installedExecutable = app.path('executable');
  // A function, so that nothing is built where updates are not served, and so that an error in
  // building it falls into the try below. It passes on a getter for the authority, which does not
  // exist yet at that time.
  const delivery = () =>
    createWindowsUpdateArtifactDelivery({
      directory,
      installedExecutable,
      request: network.fetch,
      ...(options.trust && { trust: options.trust }),
      prepareInstallation: createInstallationPreparation(options, () => authority),
    });
  let authority: UpdateAuthority;
  try {
    authority = createUpdateAuthority({
      currentVersion: app.version,
      arch: app.arch,
      feedUrl: env.FABRIO_UPDATE_FEED_URL || defaultFeedUrl(app.arch),
      requestJson: (url) => requestFeed(network, url),
      ...(isServed && {
        downloadArtifact: delivery(),
        readLastInstall: createLastInstallReading(directory, {
          version: app.version,
          executable: installedExecutable,
        }),
      }),
    });
  } catch (error) {
    // Whatever the setup throws, such as for a bad feed address, becomes an authority that carries
    // the error, so the caller gets one in either case.
    authority = createFailedUpdateAuthority(app.version, error);
  }
  return authority;
}

/**
 * Gets the announcements as parsed JSON of unknown shape. A 404 ends in UPDATE_FEED_HTTP_404; a
 * 200 without a body is read as an empty string, which is no JSON, and ends in
 * UPDATE_FEED_JSON_INVALID.
 */
export async function requestFeed(network: Pick<Network, 'fetch'>, url: string): Promise<unknown> {
  const { status, body = '' } = await getDesktopNetworkResource(network, url, {
    timeoutMs: FEED_MS,
    maxBodyBytes: MAX_FEED_BYTES,
    denyRedirects: true,
  });
  if (status !== 200) return fail(`UPDATE_FEED_HTTP_${status}`);
  try {
    return JSON.parse(body);
  } catch {
    return fail('UPDATE_FEED_JSON_INVALID');
  }
}

/** Each look at the updates also clears what they have left behind, one clearing at a time. */
function createLastInstallReading(
  directory: string,
  identity: { version: string; executable: string },
): () => LastInstall | undefined {
  let isClearing = false;
  async function clear(): Promise<void> {
    // A look that comes during a clearing skips its own instead of queueing; the next look after
    // it clears again.
    if (isClearing) return;
    isClearing = true;
    try {
      // If the first step fails, the second waits for a later look.
      await discardCompletedPayloads(directory);
      await discardAbandonedCandidates(directory);
    } catch (error) {
      reportCleanup(error);
    } finally {
      isClearing = false;
    }
  }
  return () => {
    // The answer does not wait for the clearing, whose errors end in reportCleanup and so never
    // reach whoever looks.
    void clear();
    return readLastWindowsRuntimeUpdate(directory, identity);
  };
}

/**
 * Builds the step between a downloaded installer and the quit that applies it: the extractor is
 * verified, the payload unpacked with it, and the result handed to prepareWindowsRuntimeApply
 * together with two hooks, one to ask for the quit and one to act at its end.
 */
function createInstallationPreparation(
  { app, resources, explicitProfile, getPersistence, extractorSha256 }: DesktopUpdatesOptions,
  getAuthority: () => UpdateAuthority,
): (request: InstallationRequest) => Promise<void> {
  /** Called back at the end of the quit that was for the update; another quit is none. */
  function afterQuit(callback: () => void): () => void {
    const forget = app.on('final-quit', () => {
      // The listener stays after a quit that was not committed to an update, so a later one can
      // still call back.
      if (!getPersistence()?.isUpdateCommitted()) return;
      // Removed before the callback runs, so it is called at most once.
      forget();
      report('UPDATE_HANDOFF_WRITE_FAILED', callback);
    });
    return forget;
  }

  /** Begins once the caller has said that all is ready. */
  function requestQuit(cancel: () => void): void {
    setImmediate(async () => {
      // A missing persistence and a failed request both give undefined here, which counts as a
      // quit that did not happen.
      const answer = await getPersistence()
        ?.requestUpdate()
        .catch(() => undefined);
      if (answer?.closed) return;
      // Goes through report so that a failing cancel still lets cancelApply free the authority
      // from the pending update.
      report('UPDATE_CANCEL_WRITE_FAILED', cancel);
      getAuthority().cancelApply();
    });
  }

  return async (request) => {
    const folder = join(resources, EXTRACTOR_FOLDER);
    // Must come before the extraction, which runs with the extractor that this returns.
    const extractor = await verifyWindowsInstallerExtractor(folder, extractorSha256);
    const { version } = request.manifest;
    const runtime = await extractWindowsInstallerPayload({ ...request, arch: app.arch, version, extractor });
    await prepareWindowsRuntimeApply({
      ...request,
      runtime,
      installedExecutable: app.path('executable'),
      currentVersion: app.version,
      explicitProfile,
      afterQuit,
      requestQuit,
    });
  };
}

/**
 * Logs a failure under the given code and swallows it, so that the quit or the cancelling around
 * it goes on.
 */
function report(code: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(code, errorCode(error));
  }
}
