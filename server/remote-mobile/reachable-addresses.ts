// Under which addresses of this machine a phone finds it.
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import type { ReachableAddress } from '../../config/contracts/remote/remote-mobile-status.ts';

export type Interfaces = NodeJS.Dict<Pick<NetworkInterfaceInfo, 'address' | 'family' | 'internal'>[]>;

/** Addresses that lead nowhere from outside: this machine's own, and those without a network behind them. */
const NOWHERE = /^(?:0|127)\.|^169\.254\.|^198\.1[89]\./;
/** Switches of virtual machines. */
const VIRTUAL_SWITCHES = [
  /^vethernet\s*\((?:(?:wsl|docker|default switch)\b|默认交换机)/,
  /virtualbox.*host.only/,
  /vmware.*vmnet/,
];
const OVERLAY_NAME = /natpierce|jiaoyue|皎月连|tailscale|zerotier|wireguard|wintun|tap|tun|vpn/;
/** Shared address space, which such networks use. */
const OVERLAY_ADDRESS = /^100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./;

/** Those that work from anywhere come first. */
export function listReachableAddresses(interfaces: Interfaces = networkInterfaces()): ReachableAddress[] {
  const found = new Map<string, ReachableAddress>();
  for (const [name, infos = []] of Object.entries(interfaces)) {
    const lowered = name.toLowerCase();
    if (VIRTUAL_SWITCHES.some((pattern) => pattern.test(lowered))) continue;
    for (const { address, family, internal } of infos) {
      if (internal || family !== 'IPv4' || !address || NOWHERE.test(address) || found.has(address)) continue;
      const isOverlay = OVERLAY_NAME.test(lowered) || OVERLAY_ADDRESS.test(address);
      found.set(address, { name, address, category: isOverlay ? 'overlay' : 'lan' });
    }
  }
  return [...found.values()].sort(
    (one, other) =>
      Number(one.category === 'lan') - Number(other.category === 'lan') ||
      one.address.localeCompare(other.address),
  );
}
