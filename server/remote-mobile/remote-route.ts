// The way for phones in other networks: Natpierce while it is wanted, and how far it has come.
import { callerText, type Failure, failureOf, finding } from '../../config/contracts/failure.ts';
import type {
  NatpierceInspection,
  ReachableAddress,
  RemoteMobileStatus,
  RemoteRouteState,
} from '../../config/contracts/remote/remote-mobile-status.ts';
import { type NatpierceClient, startNatpierce } from './natpierce.ts';
import type { NatpierceEndpoint } from './natpierce-mappings.ts';

export interface RemoteRoute {
  status(): Pick<RemoteMobileStatus, 'remoteState' | 'remoteError' | 'remoteFailure'>;
  /**
   * Also true for a client that has ended by itself, until stop() lets go of it.
   */
  hasClient(): boolean;
  /** Looks how it stands, and answers under which addresses a phone gets through. */
  refresh(port: number, reachable: readonly ReachableAddress[]): NatpierceEndpoint[];
  /** Whether a phone that names this host came this way. */
  brought(host: string | undefined, port: number, reachable: () => readonly ReachableAddress[]): boolean;
  needFolder(): void;
  /** What fails is told by the status: the local network goes on working. */
  start(inspection: NatpierceInspection): Promise<void>;
  stop(): Promise<void>;
}

export function createRemoteRoute(startClient: typeof startNatpierce = startNatpierce): RemoteRoute {
  let client: NatpierceClient | undefined;
  let state: RemoteRouteState = 'idle';
  let reason: Failure | undefined;
  let hosts: ReadonlySet<string> = new Set();

  const become = (next: RemoteRouteState, why?: Failure) => {
    state = next;
    reason = why;
  };

  // Everything is cleared before the wait: while the old client is still ending, status() already
  // says idle and refresh() finds no client.
  async function stop(): Promise<void> {
    const stopped = client;
    client = undefined;
    hosts = new Set();
    become('idle');
    await stopped?.stop();
  }

  return Object.freeze({
    hasClient: () => client !== undefined,
    needFolder: () => become('directory-required'),
    stop,
    status: () => ({
      remoteState: state,
      remoteError: reason ? callerText(reason) : '',
      ...(reason && { remoteFailure: reason }),
    }),

    refresh(port, reachable) {
      // The state stays as it is here, so that "directory-required" or a failed start isn't
      // overwritten by the next look.
      if (!client) return [];
      const endpoints = client.alive() ? client.endpoints(port, reachable) : [];
      // Kept for brought(), which can then recognise a host without asking the client again.
      hosts = new Set(endpoints.map((endpoint) => `${endpoint.address}:${endpoint.port}`));
      // Three outcomes: an ended client means failed, at least one endpoint means ready, and a
      // living client with none is still waiting, with its hint as the reason.
      if (!client.alive()) become('failed', finding('natpierce_ended'));
      else if (endpoints.length > 0) become('ready');
      else become('waiting-address', client.hint());
      return endpoints;
    },

    brought(given = '', port, reachable) {
      const host = given.trim().toLowerCase();
      if (host === '') return false;
      // The hosts of the last refresh come first; reachable() is called only when they don't
      // settle it.
      if (hosts.has(host)) return true;
      if (!client?.alive()) return false;
      return client.endpoints(port, reachable()).some((endpoint) => {
        // Clients leave a default port out of the host header. An endpoint at port 443 is
        // therefore also known by its bare address, while one at 8080 has to be named with its
        // port.
        const isWebPort = endpoint.port === 80 || endpoint.port === 443;
        return host === `${endpoint.address}:${endpoint.port}` || (isWebPort && host === endpoint.address);
      });
    },

    async start(inspection) {
      // A living client is kept, and the new inspection is then not looked at.
      if (client?.alive()) return;
      // Has to come before "starting", since stop() sets the state to idle. It also lets go of a
      // client that has ended.
      await stop();
      become('starting');
      try {
        client = await startClient(inspection);
      } catch (error) {
        // The error isn't thrown on. The client stays undefined after the stop above, so refresh()
        // leaves this failure standing until the next start or stop.
        become('failed', failureOf(error));
      }
    },
  } satisfies RemoteRoute);
}
