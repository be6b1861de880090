// The application's own server may go in mid-answer: by itself, or a moment before the whole application does. No service of a model
// has failed then, and the request goes on with the next server.

import { pause } from '../../persistence/pause.ts';
import { isPersistencePreparing } from '../../persistence/persistence-registry.ts';

/** Marks why a turn broke off. */
export function serverLost(reason: unknown): never {
  throw Object.assign(reason instanceof Error ? reason : new Error(String(reason)), { isServerLost: true });
}

export const isServerLost = (reason: unknown): boolean => reason instanceof Error && 'isServerLost' in reason;

export async function* untilLost<Piece>(pieces: AsyncIterable<Piece>): AsyncGenerator<Piece> {
  try {
    yield* pieces;
  } catch (error) {
    serverLost(error);
  }
}

const ENDING_MS = 2000;

/** An application that ends has ended by then, and left the request to its next start. */
export async function outliveServer(): Promise<void> {
  do await pause(ENDING_MS);
  while (isPersistencePreparing());
}
