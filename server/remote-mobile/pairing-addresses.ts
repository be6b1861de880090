// The links that a phone can open to be paired. The token stands where browsers keep it to themselves.
import type { PairingAddress, ReachableAddress } from '../../config/contracts/remote/remote-mobile-status.ts';
import type { NatpierceEndpoint } from './natpierce-mappings.ts';

export interface PairingWays {
  reachable: readonly ReachableAddress[];
  /** Of the gateway. */
  port: number;
  token: string;
  /** Through Natpierce, where that is the way. */
  endpoints?: readonly NatpierceEndpoint[];
  /** Through a tunnel of the user's own. */
  overlayOrigin?: string;
}

export function pairingEntries(ways: PairingWays): PairingAddress[] {
  const { reachable, port, token, endpoints, overlayOrigin = '' } = ways;
  const linkOn = (origin: string) => `${origin}/?mode=mobile#fabrio-session=${token}`;
  const entry = (found: ReachableAddress, ownPort = port): PairingAddress => {
    const { name, address, category } = found;
    return { name, address, category, url: linkOn(`http://${address}:${ownPort}`) };
  };
  if (endpoints) {
    const taken = new Set(endpoints.map(({ address }) => address));
    const local = reachable.filter(({ address, category }) => category === 'lan' && !taken.has(address));
    return [
      ...endpoints.map(({ address, port: own }) =>
        entry({ name: '皎月连', address, category: 'overlay' }, own),
      ),
      ...local.map((found) => entry(found)),
    ];
  }
  const entries = reachable.map((found) => entry(found));
  const leadsTo = ({ url }: PairingAddress) => new URL(url).origin === overlayOrigin;
  if (overlayOrigin === '' || entries.some((found) => found.category === 'lan' && leadsTo(found))) {
    return entries;
  }
  const { host } = new URL(overlayOrigin);
  const tunnel = {
    name: '内网穿透',
    address: host,
    category: 'overlay',
    url: linkOn(overlayOrigin),
  } as const;
  return [tunnel, ...entries.filter((found) => !leadsTo(found))];
}
