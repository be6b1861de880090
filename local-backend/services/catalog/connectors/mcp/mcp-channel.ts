// One dialogue with a server of tools: opened for a call, closed after it. How the messages travel is the channel's matter.
import type { JsonObject } from '../../../../../config/contracts/json-values.ts';

export const MAX_OUTPUT = 4 * 1024 * 1024;

/** What a server sends back to a request: one of the two. */
export interface McpAnswer {
  result?: unknown;
  error?: { message?: unknown; code?: unknown };
}

export interface McpChannel {
  /** Fails when the channel does; an error of the server is an answer. */
  request(method: string, params: JsonObject): Promise<McpAnswer>;
  notify(method: string): Promise<void>;
  /** Ends everything that the dialogue needed, and waits for that. */
  close(): Promise<void>;
  /** What the server's program wrote to its error stream. */
  diagnostic(): string;
}

/** Numbers the requests and finds the one that an answer belongs to. */
export function createPendingRequests() {
  const waiting = new Map<string, PromiseWithResolvers<McpAnswer>>();
  let lastId = 0;
  let failure: Error | undefined;
  return {
    next() {
      lastId += 1;
      const answer = Promise.withResolvers<McpAnswer>();
      answer.promise.catch(() => {});
      if (failure) answer.reject(failure);
      else waiting.set(String(lastId), answer);
      return { id: lastId, answer: answer.promise };
    },
    settle({ id, ...answer }: JsonObject): void {
      if (!('result' in answer) && !('error' in answer)) return;
      waiting.get(String(id))?.resolve(answer as McpAnswer);
      waiting.delete(String(id));
    },
    /** Also for requests that are still to come. */
    fail(error: Error): void {
      failure ??= error;
      for (const { reject } of waiting.values()) reject(failure);
      waiting.clear();
    },
  };
}

export const messageOf = (method: string, params?: JsonObject, id?: number) =>
  JSON.stringify({ jsonrpc: '2.0', ...(id !== undefined && { id }), method, ...(params && { params }) });
