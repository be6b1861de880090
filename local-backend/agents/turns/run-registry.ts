// The turns that run now, each under the id of its request. Whatever ends one, the first reason counts.
import { failure } from '../../../config/contracts/failure.ts';

/** The server goes, and nobody has stopped anything. */
export const SERVER_ENDS = 'AGENT_SERVER_ENDS';
export type EndReason =
  'AGENT_PROVIDER_CANCELLED' | 'AGENT_PROVIDER_TIMEOUT' | 'AGENT_CLI_TIMEOUT' | typeof SERVER_ENDS;

export interface RunningTurn {
  readonly requestId: string;
  readonly signal: AbortSignal;
  end(reason: EndReason): void;
}

export interface RunRegistry {
  /** Only one turn at a time has this request id. It is gone when the work is over, however it ended. */
  run<Answer>(requestId: string, work: (turn: RunningTurn) => Promise<Answer>): Promise<Answer>;
  /** Whether there was one. */
  cancel(requestId: string): boolean;
  /** Since the server ends. */
  endAll(): void;
  isIdle(): boolean;
}

export function createRunRegistry(): RunRegistry {
  const running = new Map<string, RunningTurn>();
  return Object.freeze({
    async run<Answer>(requestId: string, work: (turn: RunningTurn) => Promise<Answer>) {
      if (running.has(requestId)) throw failure('AGENT_PROVIDER_REQUEST_BUSY');
      const controller = new AbortController();
      const turn: RunningTurn = Object.freeze({
        requestId,
        signal: controller.signal,
        end: (reason: EndReason) => controller.abort(failure(reason)),
      });
      running.set(requestId, turn);
      try {
        return await work(turn);
      } catch (error) {
        // What breaks off when a turn is ended says nothing about why.
        throw controller.signal.aborted ? controller.signal.reason : error;
      } finally {
        running.delete(requestId);
      }
    },
    cancel(requestId: string) {
      const turn = running.get(requestId);
      turn?.end('AGENT_PROVIDER_CANCELLED');
      return turn !== undefined;
    },
    isIdle: () => running.size === 0,
    endAll() {
      for (const turn of running.values()) turn.end(SERVER_ENDS);
    },
  });
}
