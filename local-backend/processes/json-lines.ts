// A program that is spoken to over its standard streams: a line of JSON is a message, everything else is its own talk.
import { parsedJson } from '../../config/contracts/json-values.ts';
import { startChild } from './child-process.ts';

export const MAX_PROGRAM_OUTPUT = 4 * 1024 * 1024;

export interface LineProgram {
  command: string;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

/** How its failures are called. */
export interface LineProgramCodes {
  /** Begins the message when the program ends. */
  exited: string;
  outputLimit: string;
  /** Without it the system's own error is passed on. */
  inputFailed?: string;
  /** How much of the program's error output the message tells. */
  tail: number;
}

export interface LineDialogue {
  send(message: string): void;
  /** Nothing more is sent. */
  endInput(): void;
  stop(): Promise<void>;
  /** What the program wrote to its error stream. */
  diagnostic(): string;
}

/** `fail` is called at the latest when the program has ended, and may be called again after that. */
export function openLineDialogue(
  { command, args, cwd, env }: LineProgram,
  codes: LineProgramCodes,
  graceMs: number,
  { receive, fail }: { receive(message: unknown): void; fail(error: Error): void },
): LineDialogue {
  const child = startChild(command, args, { cwd, env, stdio: ['pipe', 'pipe', 'pipe'] });
  const { stdin, stdout, stderr } = child.process;
  let unread = '';
  let diagnostic = '';

  const hear = (line: string) => {
    const message = parsedJson(line.trim());
    if (message !== undefined) receive(message);
  };
  const refuseOutput = () => {
    unread = '';
    fail(new Error(codes.outputLimit));
    void child.stop(graceMs);
  };
  stdout!.setEncoding('utf8').on('data', (text: string) => {
    const lines = (unread + text).split('\n');
    unread = lines.pop()!;
    if (unread.length > MAX_PROGRAM_OUTPUT || lines.some(({ length }) => length > MAX_PROGRAM_OUTPUT)) {
      refuseOutput();
      return;
    }
    lines.forEach(hear);
  });
  stderr!.setEncoding('utf8').on('data', (text: string) => {
    if (diagnostic.length > MAX_PROGRAM_OUTPUT) return;
    diagnostic += text;
    if (diagnostic.length > MAX_PROGRAM_OUTPUT) refuseOutput();
  });
  stdin!.on('error', (error) => {
    // It may have answered without reading, and ended: that is heard first.
    setTimeout(fail, graceMs, codes.inputFailed ? new Error(codes.inputFailed) : error).unref();
  });
  // Its last answer may arrive after its exit, so the streams' end counts.
  child.process.once('close', () => {
    const { exitCode } = child.process;
    // Many programs end without a line break.
    hear(unread);
    fail(new Error(`${codes.exited}:${exitCode}:${diagnostic.slice(-codes.tail)}`));
  });
  void child.exited.then(({ error }) => error && fail(error));

  return {
    send: (message) => void stdin!.write(`${message}\n`),
    endInput: () => void stdin!.end(),
    async stop() {
      await child.stop(graceMs);
    },
    diagnostic: () => diagnostic,
  };
}
