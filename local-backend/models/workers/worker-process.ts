// A program that runs a model and speaks JSON lines over its standard streams. Whatever ends it ends all that it started.
import { setTimeout as sleep } from 'node:timers/promises';
import type { StdioRuntime } from '../../../config/contracts/models/adapter-manifest.ts';
import { programsAmong, withoutCopies } from '../../files/programs-among.ts';
import { type ChildExit, startChild } from '../../processes/child-process.ts';
import { withoutPrivateText } from '../../processes/private-text.ts';
import { workingFolder } from '../../processes/working-folder.ts';

export const MAX_OUTPUT_CHARACTERS = 4 * 1024 ** 2;

const MAX_ERROR_CHARACTERS = 256 * 1024;
const SHOWN_ERROR_CHARACTERS = 1000;
/** A descendant that left the process group may hold the pipes open for ever. */
const PIPES_MS = 1000;

export type WorkerProcess = ReturnType<typeof startWorker>;

export interface WorkerListeners {
  /** Decoded, in pieces of any size. */
  onOutput(text: string): void;
  onError(text: string): void;
}

export function startWorker(
  { command, args, cwd: named }: StdioRuntime,
  more: readonly string[],
  { onOutput, onError }: WorkerListeners,
) {
  const isAmong = programsAmong(process.cwd(), [command, ...args], named).length > 0;
  const env = {
    ...process.env,
    PYTHONIOENCODING: 'utf-8',
    PYTHONUTF8: '1',
    ...(isAmong && withoutCopies()),
  };
  let child: ReturnType<typeof startChild>;
  try {
    const cwd = named ?? workingFolder(process.cwd(), args, 'model-adapters');
    child = startChild(command, [...args, ...more], { cwd, env, stdio: ['pipe', 'pipe', 'pipe'] });
  } catch (error) {
    throw startFailure(error as Error);
  }
  const closed = new Promise((resolve) => child.process.once('close', resolve));
  const { stdin, stdout, stderr } = child.process;
  let errors = '';
  let writeFailure: Error | undefined;
  stdout!.setEncoding('utf8').on('data', onOutput);
  stderr!.setEncoding('utf8').on('data', (text: string) => {
    errors = (errors + text).slice(-MAX_ERROR_CHARACTERS);
    onError(text);
  });
  // Without a listener, a worker that ends before it has read its request would end this process.
  stdin!.on('error', (error) => {
    writeFailure = error;
  });

  async function end(): Promise<ChildExit> {
    const exit = await child.exited;
    if (exit.error) return exit;
    await child.stop();
    const isClosed = closed.then(() => true);
    if (!(await Promise.race([isClosed, sleep(PIPES_MS, false, { ref: false })]))) {
      stdout!.destroy();
      stderr!.destroy();
      await closed;
    }
    return exit;
  }

  return {
    process: child.process,
    /** Once nothing of it is left. */
    ended: end(),
    stop: () => child.stop(),
    /** Why it can't take the request, if it can't. */
    write(line: string): Promise<Error | undefined> {
      return new Promise((resolve) => {
        stdin!.write(line, (error) => resolve((error ?? writeFailure) || undefined));
      });
    },
    endInput: () => void stdin!.end(),
    failureOf({ error, code }: ChildExit): Error {
      if (error) return startFailure(error);
      const words = withoutPrivateText(errors).slice(-SHOWN_ERROR_CHARACTERS);
      return new Error(`model_adapter_failed:${code}:${words}`);
    },
  };
}

const startFailure = (error: Error) =>
  new Error(`model_adapter_start_failed:${error.message}`, { cause: error });
export const writeFailure = (error: Error) =>
  new Error(`model_adapter_stdin_failed:${error.message}`, { cause: error });
