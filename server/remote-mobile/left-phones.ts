// A server that is started anew, say since its settings have changed or the one before was killed, finds the phones again that
// followed that one.
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { isWholeNumber, objectOf } from '../../config/contracts/json-values.ts';

/** Whoever starts it later than that has closed it in between, and the door with it. */
const LIFETIME_MS = 60_000;

/** For a server that can't say when it ends. */
export const NOTE_EVERY_MS = LIFETIME_MS / 3;

/** Which door they knew. */
export function noteLeftPhones(file: string, port: number): void {
  try {
    writeFileSync(file, JSON.stringify({ port, at: Date.now() }), { mode: 0o600 });
  } catch {
    // Then they are paired again by hand.
  }
}

export function forgetPhones(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch {
    // It says itself how old it is.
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
