// A server of tools that is a program on this machine: a line of JSON is a message, everything else is its own talk.
import { isObject, parsedJson } from '../../../../../config/contracts/json-values.ts';
import { startChild } from '../../../../processes/child-process.ts';
import { createPendingRequests, MAX_OUTPUT, type McpChannel, messageOf } from './mcp-channel.ts';

const GRACE_MS = 2000;
const MAX_DIAGNOSTIC = 500;

export interface StdioTarget {
  command: string;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** Begins the message when the program ends before its answer. */
  exitCode: string;
}

export function openStdioChannel({ command, args, cwd, env, exitCode }: StdioTarget): McpChannel {
  const pending = createPendingRequests();
  const child = startChild(command, args, { cwd, env, stdio: ['pipe', 'pipe', 'pipe'] });
  const { stdin, stdout, stderr } = child.process;
  let unread = '';
  let diagnostic = '';

  stdout!.setEncoding('utf8').on('data', (text: string) => {
    unread += text;
    if (unread.length > MAX_OUTPUT) {
      unread = '';
      pending.fail(new Error('connector_output_limit'));
      void child.stop(GRACE_MS);
      return;
    }
    const lines = unread.split('\n');
    unread = lines.pop()!;
    for (const line of lines) {
      const message = parsedJson(line.trim());
      if (isObject(message)) pending.settle(message);
    }
  });
  stderr!.setEncoding('utf8').on('data', (text: string) => {
    diagnostic += text;
    if (diagnostic.length <= MAX_OUTPUT) return;
    pending.fail(new Error('connector_output_limit'));
    void child.stop(GRACE_MS);
  });
  stdin!.on('error', (error) => pending.fail(error));
  // Its last answer may arrive after its exit, so the streams' end counts.
  child.process.once('close', () => pending.fail(ended()));
  void child.exited.then(({ error }) => error && pending.fail(error));

  function ended(): Error {
    const { exitCode: code } = child.process;
    return new Error(`${exitCode}:${code}:${diagnostic.slice(-MAX_DIAGNOSTIC)}`);
  }

  return {
    request(method, params) {
      const { id, answer } = pending.next();
      stdin!.write(`${messageOf(method, params, id)}\n`);
      return answer;
    },
    async notify(method) {
      stdin!.write(`${messageOf(method)}\n`);
    },
    async close() {
      stdin!.end();
      await child.stop(GRACE_MS);
    },
    diagnostic: () => diagnostic,
  };
}
