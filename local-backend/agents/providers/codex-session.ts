// The dialogue with a Codex tool: one JSON object a line in both directions, and an end that nothing outlives. The first thing
// that goes wrong with the tool itself ends everything.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isWholeNumber,
  type JsonObject,
  objectOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { errorCode } from '../../files/error-code.ts';
import { startChild } from '../../processes/child-process.ts';

export interface CodexTool {
  command: string;
  /** It goes by the settings that lie there: none but its user's own, unless a folder is named. */
  cwd?: string;
  env?: NodeJS.ProcessEnv;
}

export interface CodexSessionRules {
  args: readonly string[];
  /** Of one line. */
  maxLineBytes: number;
  codes: {
    /** The tool can't be started. */
    unavailable: string;
    /** The tool has ended by itself; `exit` says how. */
    lost: string;
    tooLarge: string;
    /** It says what is no JSON; without a code nobody minds. */
    invalid?: string;
    /** The session is over. */
    closed: string;
  };
  /** For a request that the tool has refused. */
  refusal(error: unknown, method: string): Error;
  /** What the tool says or asks by itself. */
  receive?(message: JsonObject, session: CodexSession): void;
  /** What it says beside its answers. That may hold credentials, so usually nobody listens. */
  overhear?(text: string): void;
  signal?: AbortSignal | undefined;
}

export interface CodexSession {
  /** `whenSent` is called once the tool has it. */
  send(message: object, whenSent?: () => void): void;
  /** `read` has the answer before anything that the tool says after it. */
  request(
    method: string,
    params: object,
    read?: (answer: JsonObject) => void,
    whenSent?: () => void,
  ): Promise<JsonObject>;
  fail(error: Error): void;
  /** Fails with the code unless it is called off before. */
  failAfter(milliseconds: number, code: string): () => void;
  /** Settles only by failing. */
  readonly failed: Promise<never>;
  /** Afterwards the tool is gone. */
  close(): Promise<void>;
}

interface Waiting extends PromiseWithResolvers<JsonObject> {
  method: string;
  read?: ((answer: JsonObject) => void) | undefined;
}

const NEW_LINE = 10;

export function openCodexSession({ command, cwd, env }: CodexTool, rules: CodexSessionRules): CodexSession {
  const { args, maxLineBytes, codes, refusal, receive, overhear, signal } = rules;
  const { promise: failed, reject } = Promise.withResolvers<never>();
  failed.catch(() => {});
  const waiting = new Map<number, Waiting>();
  let reason: Error | undefined;
  let lastId = 0;

  function fail(error: Error): void {
    if (reason) return;
    reason = error;
    reject(error);
    for (const answer of waiting.values()) answer.reject(error);
    waiting.clear();
  }

  const child = startChild(command, args, {
    cwd,
    env,
    stdio: ['pipe', 'pipe', overhear ? 'pipe' : 'ignore'],
  });
  const { stdin, stdout, stderr } = child.process;
  const isStarted = child.process.pid !== undefined;
  const cancel = () => fail(failure('CODEX_IMAGE_CANCELLED'));
  signal?.addEventListener('abort', cancel, { once: true });
  if (signal?.aborted) cancel();
  const end = () => void child.stop(0);
  // A tool that hears nobody is of no use.
  stdin?.on('error', end);
  void child.exited.then(({ error }) => {
    if (error)
      fail(Object.assign(failure(codes.unavailable, {}, { cause: error }), { reason: errorCode(error) }));
    // What it has started would go on, and keep its streams open.
    else end();
  });
  // Its last words may come after its end.
  child.process.once('close', (code) => {
    if (isStarted) fail(failure(codes.lost, { exit: String(code) }));
  });
  if (overhear) stderr?.setEncoding('utf8').on('data', overhear);

  let parts: Buffer[] = [];
  let size = 0;
  stdout?.on('data', (chunk: Buffer) => {
    let start = 0;
    while (!reason) {
      const end = chunk.indexOf(NEW_LINE, start);
      const part = chunk.subarray(start, end < 0 ? chunk.length : end);
      parts.push(part);
      size += part.length;
      if (size > maxLineBytes) fail(failure(codes.tooLarge));
      if (end < 0 || reason) return;
      const line = Buffer.concat(parts).toString('utf8');
      [parts, size, start] = [[], 0, end + 1];
      if (line.trim() !== '') read(line);
    }
  });

  function read(line: string): void {
    const message = parsedJson(line);
    if (!isObject(message)) {
      if (codes.invalid !== undefined) fail(failure(codes.invalid));
    } else if (message.method !== undefined || !isWholeNumber(message.id)) receive?.(message, session);
    else settle(message.id, message);
  }

  function settle(id: number, { error, result }: JsonObject): void {
    const answer = waiting.get(id);
    waiting.delete(id);
    if (!answer) return;
    if (error !== undefined) {
      answer.reject(refusal(error, answer.method));
      return;
    }
    answer.read?.(objectOf(result));
    answer.resolve(objectOf(result));
  }

  const session: CodexSession = Object.freeze({
    failed,
    fail,
    send(message: object, whenSent?: () => void) {
      if (reason) return;
      const written = whenSent && ((error?: Error | null) => error ?? whenSent());
      if (stdin?.writable) stdin.write(`${JSON.stringify(message)}\n`, written);
      else end();
    },
    async request(method, params, read, whenSent) {
      if (reason) throw reason;
      lastId += 1;
      const answer = Promise.withResolvers<JsonObject>();
      waiting.set(lastId, { ...answer, method, read });
      session.send({ id: lastId, method, params }, whenSent);
      return answer.promise;
    },
    failAfter(milliseconds: number, code: string) {
      const timer = setTimeout(() => fail(failure(code)), milliseconds);
      return () => clearTimeout(timer);
    },
    async close() {
      fail(failure(codes.closed));
      signal?.removeEventListener('abort', cancel);
      await child.stop(0);
    },
  } satisfies CodexSession);
  return session;
}
