// When the door for phones is open. While nobody pairs a phone and none is connected, nothing listens on the network.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import type {
  NatpierceInspection,
  PairingAddress,
  PairingRequest,
  PairingRoute,
  ReachableAddress,
  RemoteMobileStatus,
} from '../../config/contracts/remote/remote-mobile-status.ts';
import { PAIRING_ROUTE } from '../../config/contracts/remote/remote-mobile-status.ts';
import { holds } from '../../config/contracts/schema.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { createSerialWork } from '../../local-backend/processes/serial-work.ts';
import { createRemoteMobileGateway, type RemoteMobileGateway } from './gateway.ts';
import { forgetPhones, NOTE_EVERY_MS, noteLeftPhones, takeLeftPhones } from './left-phones.ts';
import type { startNatpierce } from './natpierce.ts';
import { pairingEntries } from './pairing-addresses.ts';
import {
  inspectNatpierceDirectory,
  pairingOverlayOrigin,
  type RemoteMobileSettings,
  readableSettings,
  readPairingSettings,
  storedOrigin,
  validOrigin,
  writePairingSettings,
} from './pairing-settings.ts';
import { ownTokens, phoneTokenFile, resolveRemoteSessionToken, withdrawToken } from './pairing-token.ts';
import type { PhoneClientChange } from './phone-clients.ts';
import { listReachableAddresses } from './reachable-addresses.ts';
import { createRemoteRoute } from './remote-route.ts';
import { createTimer } from './timer.ts';

/**
 * What is left out here comes from `env` where there is a variable for it, and else from the
 * constants below.
 */
export interface RemoteMobileLifecycleOptions {
  bridgePort: number;
  bridgeSessionToken: string;
  bridgeWorkspaceGrantToken?: string;
  /** The folder whose ".quillion" keeps the token and the settings. */
  projectRoot: string;
  /** The folder of the built page. */
  pageRoot: string;
  env?: NodeJS.ProcessEnv;
  /**
   * Tried first. When it is taken, up to 20 ports after it follow.
   */
  preferredRemotePort?: number;
  remoteHost?: string;
  disconnectGraceMs?: number;
  /** How long pairing stays open without a word from the window that opened it. */
  unwatchedMs?: number;
  createGateway?: typeof createRemoteMobileGateway;
  /**
   * Called anew for each status while the door is open, so a changed network shows up at the next
   * look.
   */
  listAddresses?(): ReachableAddress[];
  startClient?: typeof startNatpierce;
  /** No phone that was paired so far belongs here any more. */
  onPhonesRemoved?(): void;
}

export interface PairingOptions extends PairingRequest {
  /** Where the page that asks comes from. */
  uiOriginHint?: string;
}

export interface RemoteMobileLifecycle {
  /**
   * More than a reading: while pairing is open, each call also tells that the window is still
   * there and starts its wait afresh.
   */
  status(): RemoteMobileStatus;
  isRunning(): boolean;
  openPairing(options?: PairingOptions): Promise<RemoteMobileStatus>;
  /**
   * Ends the pairing only. Connected phones keep the door open; without one it closes at once.
   */
  closePairing(): Promise<RemoteMobileStatus>;
  /**
   * Drops connected phones too and forgets them, so a later `resume` opens nothing.
   */
  stop(): Promise<RemoteMobileStatus>;
  /** The server goes. What follows it soon may `resume`. */
  leave(): Promise<unknown>;
  /** Opens the door again for phones that were here a moment ago, and closes it when none comes. */
  resume(): Promise<unknown>;
}

const DEFAULT_PORT = 4179;
/**
 * From the default port this reaches 4179 to 4199, 21 attempts in all.
 */
const OTHER_PORTS = 20;
const DISCONNECT_GRACE_MS = 15_000;
/** A window in the background looks once a minute. */
const UNWATCHED_MS = 3 * 60_000;
/** A phone tries again every few seconds. */
const RETURN_MS = 30_000;

/**
 * The state lives in the variables below, and the methods returned at the end are the only way to
 * it. What opens or closes the door runs through `inTurn`, the callbacks of the timers included. A
 * condition that held when a timer was started may therefore have changed by the time its work
 * runs, and is checked again there.
 */
export function createRemoteMobileLifecycle(options: RemoteMobileLifecycleOptions): RemoteMobileLifecycle {
  const { bridgePort, projectRoot, pageRoot, env = process.env } = options;
  const { createGateway = createRemoteMobileGateway } = options;
  const listAddresses = options.listAddresses ?? (() => listReachableAddresses());
  const graceMs = options.disconnectGraceMs ?? DISCONNECT_GRACE_MS;
  const tokenFile = phoneTokenFile(projectRoot);
  const settingsFile = join(projectRoot, '.quillion', 'remote-mobile.json');
  const leftFile = join(projectRoot, '.quillion', 'mobile-remote-left.json');
  ownTokens(tokenFile);

  // Set together with `listenPort`, and only once the server listens. A start that fails leaves
  // both undefined, which means a closed door.
  let gateway: RemoteMobileGateway | undefined;
  let listenPort: number | undefined;
  // Says that a window is pairing, not that the door is open: on the remote route without a usable
  // folder it is true while nothing listens.
  let pairingOpen = false;
  let pairingRoute: PairingRoute | undefined;
  // Counts sockets, while `activeClientCount` counts phones: a phone with two sockets adds 2 here
  // and 1 there. `remoteWsCount` is for the sockets that came by the remote route. Whether the
  // door may close depends on sockets.
  let activeWsCount = 0;
  let activeClientCount = 0;
  let remoteWsCount = 0;
  let natpierce: NatpierceInspection | undefined;
  let storedOverlay = storedOrigin(settingsFile);
  const remote = createRemoteRoute(options.startClient);
  // Four waits that run apart: `draining` closes the door after the last phone, `remoteDrain` ends
  // only the remote client, `unwatched` ends a pairing whose window is silent, and `noting` renews
  // the note for the next server.
  const draining = createTimer();
  const remoteDrain = createTimer();
  const unwatched = createTimer();
  const noting = createTimer();
  const inTurn = createSerialWork();

  function listPairingEntries(): PairingAddress[] {
    if (!gateway || listenPort === undefined) return [];
    const reachable = listAddresses();
    const endpoints = remote.refresh(listenPort, reachable);
    // A remote client may still run for its phones after pairing has changed to the local network.
    // Its endpoints are shown then too, in place of the stored origin.
    const isRemote = pairingRoute === 'remote' || remote.hasClient();
    const way = isRemote ? { endpoints } : { overlayOrigin: storedOverlay };
    return pairingEntries({ reachable, port: listenPort, token: gateway.sessionToken, ...way });
  }

  function currentStatus(): RemoteMobileStatus {
    // Comes before the answer is put together: listing the addresses refreshes the remote route,
    // whose own status is read last.
    const addresses = listPairingEntries();
    return {
      ok: true,
      running: gateway !== undefined,
      state: gatewayState(),
      port: listenPort ?? null,
      token: gateway?.sessionToken ?? null,
      connectedCount: activeClientCount,
      pairingOpen,
      addresses,
      overlayOrigin: storedOverlay,
      natpierce: natpierce ?? null,
      pairingRoute: pairingRoute ?? null,
      ...remote.status(),
    };
  }

  function gatewayState(): RemoteMobileStatus['state'] {
    if (!gateway) return 'stopped';
    // The order decides: a connected phone outweighs an open pairing, and `draining` shows only
    // when there is neither.
    if (activeWsCount > 0) return 'connected';
    if (pairingOpen) return 'pairing';
    return draining.isPending() ? 'draining' : 'connected';
  }

  /** A window that reloads or crashes never says that it is done. */
  function watch(): void {
    if (!pairingOpen) return;
    unwatched.start(options.unwatchedMs ?? UNWATCHED_MS, () => inTurn(closeNow));
  }

  /** Whatever becomes of this server, the next one knows of them. */
  async function notePhones(): Promise<void> {
    // Ends the chain by itself: without a socket no new wait is started, and the last note grows
    // old.
    if (activeWsCount === 0 || listenPort === undefined) return;
    noteLeftPhones(leftFile, listenPort);
    // Renewed every 20,000 ms while a note holds for 60,000. After a sudden end the note is thus
    // about 20 seconds old at most, which leaves the next server some 40 to start.
    noting.start(NOTE_EVERY_MS, notePhones);
  }

  async function stopRemote(): Promise<void> {
    remoteDrain.stop();
    await remote.stop();
  }

  async function stopGateway(): Promise<RemoteMobileStatus> {
    pairingRoute = undefined;
    pairingOpen = false;
    draining.stop();
    unwatched.stop();
    noting.stop();
    // Only who had a door open removes the note. Otherwise a stop before `resume` would wipe out
    // what the server before has left.
    if (gateway) forgetPhones(leftFile);
    await stopRemote();
    // The fields are cleared before the wait for the end. Disconnects reported while the gateway
    // closes no longer match `gateway` and are ignored, so they start no countdown for a door that
    // is gone.
    const closing = gateway;
    gateway = undefined;
    listenPort = undefined;
    activeWsCount = 0;
    activeClientCount = 0;
    remoteWsCount = 0;
    await closing?.close();
    return currentStatus();
  }

  async function closeNow(): Promise<RemoteMobileStatus> {
    pairingOpen = false;
    pairingRoute = undefined;
    unwatched.stop();
    // The remote client isn't needed without a socket that came through it, even if local phones
    // keep the door itself open.
    if (remoteWsCount === 0) await stopRemote();
    return gateway && activeWsCount === 0 ? stopGateway() : currentStatus();
  }

  async function ensureStarted({ rotateToken, uiOriginHint }: PairingOptions, port?: number): Promise<void> {
    // An open door keeps its token, its port and its page. Whoever wants a new token has to stop
    // the gateway first, as `openNow` does.
    if (gateway) return;
    // At a renewal the token of the environment is held back, or it would be taken again in place
    // of a new one.
    const suppliedToken = rotateToken ? undefined : env.QUILLION_REMOTE_TOKEN;
    const created = createGateway({
      remoteToken: resolveRemoteSessionToken({ tokenFile, suppliedToken, rotate: rotateToken }),
      preferredBridgePort: bridgePort,
      distDir: pageRoot,
      uiUpstreamUrl: pageUpstream(env, pageRoot, uiOriginHint),
      // Changes count only while this gateway is the current one. One that is closing or already
      // replaced can't overwrite the counts of its successor.
      onClientChange: (change) => created === gateway && handleClientChange(change),
      isRemoteClient,
      // The bridge runs in this very process, so its credential is put together here. For another
      // port there is none.
      readCredential: (port) =>
        port === bridgePort
          ? {
              pid: process.pid,
              port,
              sessionToken: options.bridgeSessionToken,
              workspaceGrantToken: options.bridgeWorkspaceGrantToken ?? '',
            }
          : undefined,
    });
    // An empty variable gives 0 and one that isn't a number gives NaN; both fall through to the
    // default port.
    const usual = options.preferredRemotePort ?? (Number(env.QUILLION_REMOTE_PORT) || DEFAULT_PORT);
    const host = options.remoteHost ?? (env.QUILLION_REMOTE_HOST || '0.0.0.0');
    // A port handed in, as by `resume`, goes before the usual one, since the phones that return
    // know only that.
    listenPort = await listenWithFallback(created, port ?? usual, host);
    gateway = created;
  }

  const isRemoteClient = ({ headers }: IncomingMessage): boolean =>
    listenPort !== undefined && remote.brought(headers.host, listenPort, listAddresses);

  function handleClientChange(change: PhoneClientChange): void {
    ({ activeWsCount, activeClientCount, remoteWsCount } = change);
    const hasLeft = change.event === 'ws-disconnect';
    // The first phone is noted at once; while the wait runs, further changes write nothing.
    if (!noting.isPending()) void notePhones();
    // A remote phone stops the countdown. Otherwise it starts only at a disconnect and only if
    // none is running, so further disconnects don't put it off.
    if (remoteWsCount > 0) remoteDrain.stop();
    else if (remote.hasClient() && pairingRoute !== 'remote' && !remoteDrain.isPending() && hasLeft) {
      remoteDrain.start(graceMs, () =>
        inTurn(async () => {
          // Checked again, because a phone may have come back or remote pairing may have opened
          // since the wait began.
          if (remoteWsCount === 0 && pairingRoute !== 'remote') await stopRemote();
        }),
      );
    }
    if (activeWsCount > 0) draining.stop();
    else if (!pairingOpen && gateway && hasLeft) stopUnlessUsed(graceMs);
  }

  function stopUnlessUsed(ms: number): void {
    // Remembers which door the wait is for. If it has been closed and another opened meanwhile,
    // the late callback leaves the new one alone.
    const left = gateway;
    draining.start(ms, () =>
      inTurn(async () => {
        if (gateway === left && !pairingOpen && activeWsCount === 0) await stopGateway();
      }),
    );
  }

  // Refusals come first, then the settings are written, then the token is renewed, and only then
  // the door opens. A request that is refused by its values thus changes neither the file nor the
  // token.
  async function openNow(asked: PairingOptions): Promise<RemoteMobileStatus> {
    const { route = 'lan', rotateToken, overlayOrigin, natpierceDirectory } = asked;
    if (!holds(PAIRING_ROUTE, route)) throw failure('pairing_route_invalid');
    const isChange = overlayOrigin !== undefined || natpierceDirectory !== undefined;
    // Who changes one setting writes back the whole file, so it is read strictly then: content
    // such as `[]` throws here instead of being overwritten.
    const settings = isChange ? readPairingSettings(settingsFile) : readableSettings(settingsFile);
    const inspection = await inspectFolder(settings, natpierceDirectory);
    const overlay =
      overlayOrigin === undefined ? validOrigin(settings.overlayOrigin) : pairingOverlayOrigin(overlayOrigin);
    if (overlayOrigin !== undefined && overlay !== '' && isOwnAddress(overlay)) {
      throw failure('pairing_address_local');
    }
    if (
      natpierceDirectory !== undefined &&
      remote.hasClient() &&
      inspection?.directory !== natpierce?.directory
    ) {
      // Another folder means another client. It can't be exchanged while phones are connected
      // through the running one; without them that one is stopped first.
      if (remoteWsCount > 0) throw failure('natpierce_folder_in_use');
      await stopRemote();
    }
    if (isChange) {
      await writePairingSettings(settingsFile, {
        ...settings,
        ...(natpierceDirectory !== undefined && { natpierceDirectory: inspection?.directory }),
        ...(overlayOrigin !== undefined && { overlayOrigin: overlay }),
      });
    }
    storedOverlay = overlay;
    natpierce = inspection;
    // Has to come before the new start: it drops phones that hold the old token, and
    // `ensureStarted` does nothing while a gateway exists.
    if (gateway && rotateToken) await stopGateway();
    if (rotateToken) {
      withdrawToken(env.QUILLION_REMOTE_TOKEN);
      options.onPhonesRemoved?.();
    }
    // Set only now, since `stopGateway` above clears both fields.
    pairingRoute = route;
    pairingOpen = true;
    draining.stop();
    watch();
    try {
      await (route === 'lan' ? openLocal(asked) : openRemote(asked));
    } catch (error) {
      // A start that failed must not leave a pairing without a door. If the door was open already,
      // it stays so for its phones, and only the error is passed on.
      if (!gateway) await stopGateway();
      throw error;
    }
    return currentStatus();
  }

  async function openLocal(asked: PairingOptions): Promise<void> {
    // A client left from remote pairing ends here, unless phones still use it.
    if (remoteWsCount === 0) await stopRemote();
    await ensureStarted(asked);
  }

  async function openRemote(asked: PairingOptions): Promise<void> {
    remoteDrain.stop();
    if (!natpierce || natpierce.missing.length > 0) {
      // The door may stay closed now. When it opens again, the lost phone stays out.
      if (asked.rotateToken) resolveRemoteSessionToken({ tokenFile, rotate: true });
      // Without phones the door has no use until a folder is chosen. Closing it also clears the
      // pairing, which is therefore set again, together with its watch. With phones connected it
      // stays open.
      if (gateway && activeWsCount === 0) {
        await stopGateway();
        pairingRoute = 'remote';
        pairingOpen = true;
        watch();
      }
      return remote.needFolder();
    }
    // The door comes first, so that it is there for the local network even when the remote client
    // fails to start.
    await ensureStarted(asked);
    await remote.start(natpierce);
  }

  const isOwnAddress = (origin: string): boolean =>
    listPairingEntries().some(({ category, url }) => category === 'lan' && new URL(url).origin === origin);

  return Object.freeze({
    status() {
      watch();
      return currentStatus();
    },
    isRunning: () => gateway !== undefined,
    openPairing: (asked = {}) => inTurn(() => openNow(asked)),
    closePairing: () => inTurn(closeNow),
    stop: () => inTurn(stopGateway),
    leave: () =>
      inTurn(async () => {
        // Their connections may have ended with those of the server.
        const port = activeWsCount > 0 || draining.isPending() ? listenPort : undefined;
        // The order matters: the port is read before this call clears it, and noted after it,
        // because closing the door removes the note.
        await stopGateway();
        if (port !== undefined) noteLeftPhones(leftFile, port);
      }),
    resume: () =>
      inTurn(async () => {
        // Reading the note also removes it, so it opens a door once at most.
        const port = takeLeftPhones(leftFile);
        if (port === undefined || gateway) return;
        // Opens without pairing and with the stored token, so a returning phone needs no new code.
        // If no phone comes within 30,000 ms and nobody pairs, the door closes again.
        await ensureStarted({}, port);
        stopUnlessUsed(RETURN_MS);
      }),
  } satisfies RemoteMobileLifecycle);
}

/** A given folder has to be whole; a stored one may have lost files since. */
async function inspectFolder(
  { natpierceDirectory: stored }: RemoteMobileSettings,
  given: string | undefined,
): Promise<NatpierceInspection | undefined> {
  // A stored folder that can't be inspected counts as none, so local pairing goes on; with a given
  // one the error reaches the caller.
  if (given === undefined)
    return stored ? inspectNatpierceDirectory(stored).catch(() => undefined) : undefined;
  const inspection = await inspectNatpierceDirectory(given);
  const names = inspection.missing.join('、');
  if (names !== '') throw failure('natpierce_files_missing', { names });
  return inspection;
}

/** A development server that has the page in place of the build. */
function pageUpstream(
  env: NodeJS.ProcessEnv,
  pageRoot: string,
  hint: string | undefined,
): string | undefined {
  // The configured address wins. The origin of the asking page counts only if there is no built
  // page or development is switched on.
  const configured = loopbackOrigin(env.FABRIO_RENDERER_URL);
  if (configured) return configured;
  const isBuilt = existsSync(join(pageRoot, 'index.html'));
  return !isBuilt || env.FABRIO_DEVELOPMENT === '1' ? loopbackOrigin(hint) : undefined;
}

function loopbackOrigin(address: string | undefined): string | undefined {
  const url = URL.parse(address ?? '');
  return url && /^https?:$/.test(url.protocol) && isLoopbackHost(url.hostname) ? url.origin : undefined;
}

async function listenWithFallback(
  { server }: RemoteMobileGateway,
  preferred: number,
  host: string,
): Promise<number> {
  for (let port = preferred; ; port += 1) {
    try {
      // `once` rejects when the server emits `error`, which is how a taken port gets to the
      // `catch`.
      await once(server.listen(port, host), 'listening');
      return (server.address() as AddressInfo).port;
    } catch (error) {
      // Only a taken port leads on to the next. Any other error, or a taken port at the end of the
      // range, goes to the caller.
      if (errorCode(error) !== 'EADDRINUSE' || port >= preferred + OTHER_PORTS) throw error;
    }
  }
}
