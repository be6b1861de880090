// What Natpierce tells of itself on its dashboard, as far as a phone's way to this machine is concerned.
import { type Failure, finding } from '../../config/contracts/failure.ts';
import type { ReachableAddress } from '../../config/contracts/remote/remote-mobile-status.ts';

export interface NatpierceEndpoint {
  readonly address: string;
  readonly port: number;
}

interface MappingRow {
  ip: string;
  port: string;
  type: string;
  remotePort: string;
}

export interface DashboardTable {
  readonly state: string;
  readonly rows: readonly MappingRow[];
}

export const EMPTY_TABLE: DashboardTable = Object.freeze({ state: '', rows: [] });

const SECTION = '<$!$>';
const FIELDS_PER_ROW = 5;
const RUNNING = '2';
const HINTS: Readonly<Record<string, string>> = {
  0: 'natpierce_signed_out',
  1: 'natpierce_service_off',
  authorize: 'natpierce_unverified',
  [RUNNING]: 'natpierce_unconnected',
};
const IPV4 = /^(?:(?:25[0-5]|2[0-4]\d|1?\d?\d)(?:\.(?!$)|$)){4}$/;
const PRIVATE = /^(?:10\.|192\.168\.|172\.(?:1[6-9]|2\d|3[01])\.|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])\.)/;

/** Nothing for a packet that doesn't say how the program stands. */
export function serverMappings(packet: string): DashboardTable | undefined {
  const sections = packet.split(SECTION);
  const state = sections[0]!.trim();
  if (!Object.hasOwn(HINTS, state)) return undefined;
  if (state !== RUNNING) return { state, rows: [] };
  const fields = (sections[4] ?? '').split('|');
  const rows: MappingRow[] = [];
  for (let at = 0; at + FIELDS_PER_ROW <= fields.length; at += FIELDS_PER_ROW) {
    const [, ip, port, type, remotePort] = fields.slice(at, at + FIELDS_PER_ROW) as [
      string,
      string,
      string,
      string,
      string,
    ];
    if (IPV4.test(ip)) rows.push({ ip, port, type, remotePort });
  }
  return { state, rows };
}

/** Where a phone finds what listens on the port: this machine in a network of both, or one port brought to the phone itself. */
export function mappedEndpoints(
  { rows }: DashboardTable,
  listenPort: number,
  interfaces: readonly Pick<ReachableAddress, 'address'>[],
): NatpierceEndpoint[] {
  const own = new Set(['127.0.0.1', ...interfaces.map(({ address }) => address)]);
  return rows.flatMap(({ ip, port, type, remotePort }) => {
    if (type === 'all' && port === 'all') {
      return PRIVATE.test(ip) ? [{ address: ip, port: listenPort }] : [];
    }
    const remote = /^\d+$/.test(remotePort) ? Number(remotePort) : 0;
    const isOurs = type.toLowerCase() === 'tcp' && port === String(listenPort) && own.has(ip);
    return isOurs && remote >= 1 && remote <= 65535 ? [{ address: '127.0.0.1', port: remote }] : [];
  });
}

export function natpierceHint({ state }: DashboardTable): Failure | undefined {
  return Object.hasOwn(HINTS, state) ? finding(HINTS[state]!) : undefined;
}
