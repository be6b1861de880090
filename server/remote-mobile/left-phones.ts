// A server that is started anew, say since its settings have changed, finds the phones again that followed the one before.
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { isWholeNumber, objectOf } from '../../config/contracts/json-values.ts';

/** Whoever starts it later than that has closed it in between, and the door with it. */
const LIFETIME_MS = 60_000;

/** Which door they knew. */
export function noteLeftPhones(file: string, port: number): void {
  try {
    writeFileSync(file, JSON.stringify({ port, at: Date.now() }), { mode: 0o600 });
  } catch {
    // Then they are paired again by hand.
  }
}

export function takeLeftPhones(file: string): number | undefined {
  try {
    const { port, at } = objectOf(JSON.parse(readFileSync(file, 'utf8')));
    rmSync(file);
    const age = Date.now() - Number(at);
    return isWholeNumber(port) && age >= 0 && age < LIFETIME_MS ? port : undefined;
  } catch {
    return undefined;
  }
}
