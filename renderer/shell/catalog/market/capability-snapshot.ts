// What the market showed last in this window. It is there at once when the page opens again, and read anew behind it.
import { recall, remember } from '../../../backend/stored-text.ts';

export type CapabilityKey = 'capability:plugins' | 'capability:market' | 'capability:connectors';

const inWindow = () => window.sessionStorage;

export function keptSnapshot<Snapshot>(key: CapabilityKey): Snapshot | undefined {
  try {
    return JSON.parse(recall(key, inWindow) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

export const keepSnapshot = (key: CapabilityKey, snapshot: object): void =>
  remember(key, JSON.stringify(snapshot), inWindow);
