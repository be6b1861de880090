// Holds the application's quit until its runtimes have stopped.
import { objectOf } from '../../config/contracts/json-values.ts';

export type ShutdownOutcome = { clean: boolean; state: unknown } | { clean: false; error: string };

export interface ShutdownOperations {
  stop(): Promise<unknown>;
  /** Asks for the quit again; this time it passes. */
  quit(): void;
}

/**
 * The first quit event starts the stop and is held back. Once the stop has settled, quit brings a
 * second event, which passes.
 */
export function createShutdownBarrier({ stop, quit }: ShutdownOperations) {
  let outcome: Promise<ShutdownOutcome> | undefined;
  let isReleased = false;

  const run = async (): Promise<ShutdownOutcome> => {
    let result: ShutdownOutcome;
    try {
      const state = await Promise.try(stop);
      result = { clean: objectOf(state).errorCode !== 'TERMINATION_FAILED', state };
    } catch (error) {
      result = { clean: false, error: error instanceof Error ? error.message : String(error) };
    }
    // Set before quit, because quit may bring the event straight back. A failed stop gets here as
    // well, so it can't keep the application open.
    isReleased = true;
    quit();
    return result;
  };

  return (event: { preventDefault(): void }): Promise<ShutdownOutcome> => {
    if (!isReleased) event.preventDefault();
    // Further quit events share the one run and its outcome.
    outcome ??= run();
    return outcome;
  };
}
