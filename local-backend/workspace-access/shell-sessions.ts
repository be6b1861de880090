// Any command of this machine, for an agent with full access: once, or in a shell that stays open. A shell belongs to its project,
// and ends with all that it has started.
import { dirname, resolve } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { failure, messageOf } from '../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject, listOf, textOf } from '../../config/contracts/json-values.ts';
import { realPathOf } from '../files/path-facts.ts';
import { type RunningChild, startChild } from '../processes/child-process.ts';
import type { ReadPolicy } from './authorization-policy.ts';
import { programNamed, shellFor, workspaceShellEnvironment } from './command-programs.ts';
import { runCommand } from './command-run.ts';
import { requireApproval } from './file-operations.ts';
import type { LeftProcesses } from './left-processes.ts';
import { refusedFor, statOf, type WorkspacePaths, type WorkspaceScope } from './workspace-paths.ts';

interface OutputWindow {
  text: string;
  /** All characters that ever came. */
  total: number;
  readonly decoder: StringDecoder;
}

interface ShellSession {
  readonly id: string;
  readonly projectRoot: string;
  readonly child: RunningChild;
  readonly stdout: OutputWindow;
  readonly stderr: OutputWindow;
  readonly maxOutputBytes: number;
  /** What was written since the last end of a line: nothing of it has run yet. */
  unended: string;
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  running: boolean;
  updatedAt: number;
}

export interface ShellLimits {
  maxSessions: number;
  idleMs: number;
}

const LIMITS: ShellLimits = { maxSessions: 8, idleMs: 1_800_000 };
const TIMEOUT = { usual: 120_000, shortest: 1000, longest: 600_000 };
const OUTPUT = { usual: 512 * 1024, least: 1024, most: 4 * 1024 * 1024 };
const MAX_ARGUMENTS = 128;
const MAX_ARGUMENT = 8192;

const bounded = (given: unknown, usual: number, least: number, most: number) =>
  Math.min(Math.max(Math.trunc(Number(given) || usual), least), most);

export function createShellSessions(
  paths: WorkspacePaths,
  readPolicy: () => ReadPolicy,
  left: LeftProcesses,
  { maxSessions, idleMs }: ShellLimits = LIMITS,
) {
  const sessions = new Map<string, ShellSession>();

  function requireFullAccess(reason: string): void {
    if (!readPolicy().fullAccess) throw refusedFor('WORKSPACE_FULL_ACCESS_REQUIRED', reason);
  }

  /** What is to be started, and where. */
  function shellSpec(scope: WorkspaceScope, raw: JsonObject) {
    const command = textOf(raw.command).trim();
    const script = isNonBlank(raw.script) ? raw.script : '';
    const args = listOf(raw.args).map(String);
    const isSound =
      (command === '') !== (script === '') &&
      args.length <= MAX_ARGUMENTS &&
      args.every((argument) => argument.length <= MAX_ARGUMENT);
    if (!isSound) throw failure('WORKSPACE_SHELL_INVALID');
    const cwd = paths.target(scope, textOf(raw.cwd).trim(), { allowRoot: true }).path;
    statOf(cwd, 'directory');
    const env = workspaceShellEnvironment(raw.env, scope.root);
    const maxOutputBytes = bounded(raw.maxOutputBytes, OUTPUT.usual, OUTPUT.least, OUTPUT.most);
    const [program, given] = script ? shellFor(script) : [programFor(scope, command, cwd), args];
    return { command, script, args, cwd, env, maxOutputBytes, program, given };
  }

  function programFor(scope: WorkspaceScope, command: string, cwd: string): string {
    if (dirname(command) === '.' && !/^\.[\\/]/.test(command)) return programNamed(command, scope.root);
    const path = resolve(cwd, command);
    // Where it leads counts. Some systems link whole folders of programs.
    statOf(paths.target(scope, realPathOf(path) ?? path).path, 'file');
    return path;
  }

  function sessionOf({ root }: WorkspaceScope, { sessionId }: JsonObject): ShellSession {
    const session = sessions.get(textOf(sessionId).trim());
    if (!session) throw failure('WORKSPACE_SHELL_SESSION_NOT_FOUND');
    if (session.projectRoot !== root) throw failure('WORKSPACE_SHELL_SESSION_SCOPE_MISMATCH');
    return session;
  }

  /** Answered once nothing of it runs any more. */
  async function end(session: ShellSession): Promise<void> {
    sessions.delete(session.id);
    await session.child.stop();
    left.remove(session.child.process.pid);
  }

  async function evictIdle(): Promise<void> {
    const idle = [...sessions.values()].filter(({ updatedAt }) => Date.now() - updatedAt > idleMs);
    await Promise.all(idle.map(end));
  }

  function follow(session: ShellSession): void {
    const { process: child } = session.child;
    const append = (window: OutputWindow, text: string) => {
      window.text = (window.text + text).slice(-session.maxOutputBytes);
      window.total += text.length;
      session.updatedAt = Date.now();
    };
    for (const name of ['stdout', 'stderr'] as const) {
      const window = session[name];
      child[name]?.on('data', (chunk: Buffer) => append(window, window.decoder.write(chunk)));
    }
    child.stdin?.on('error', (error) => append(session.stderr, `\n[stdin error] ${messageOf(error)}`));
    void session.child.exited.then(({ error }) => {
      if (!error) return;
      Object.assign(session, { running: false, exitCode: -1 });
      append(session.stderr, `\n[spawn error] ${messageOf(error)}`);
    });
    child.once('close', (code, signal) => {
      if (session.running) Object.assign(session, { running: false, exitCode: code, signal });
      for (const window of [session.stdout, session.stderr]) append(window, window.decoder.end());
    });
  }

  return Object.freeze({
    async shell(scope: WorkspaceScope, raw: JsonObject, approved: unknown, signal?: AbortSignal) {
      requireApproval(approved, 'WORKSPACE_SHELL_APPROVAL_REQUIRED', 'workspace_shell_unapproved');
      requireFullAccess('workspace_shell_full_access');
      const { command, script, args, cwd, env, maxOutputBytes, program, given } = shellSpec(scope, raw);
      const timeoutMs = bounded(raw.timeoutMs, TIMEOUT.usual, TIMEOUT.shortest, TIMEOUT.longest);
      const ended = await runCommand(
        {
          program,
          args: given,
          cwd,
          env,
          input: textOf(raw.stdin),
          timeoutMs,
          timeoutCode: 'WORKSPACE_SHELL_TIMEOUT',
          maxOutput: maxOutputBytes,
          signal,
        },
        left,
      );
      return {
        ...(script ? { script } : { command }),
        args,
        cwd,
        ...ended,
        truncated: [ended.stdout, ended.stderr].some((text) => text.length >= maxOutputBytes),
      };
    },
    async shellOpen(scope: WorkspaceScope, raw: JsonObject, approved: unknown) {
      requireApproval(approved, 'WORKSPACE_SHELL_APPROVAL_REQUIRED', 'workspace_session_unapproved');
      requireFullAccess('workspace_shell_full_access');
      await evictIdle();
      if (sessions.size >= maxSessions) throw failure('WORKSPACE_SHELL_SESSION_LIMIT');
      const { cwd, env, maxOutputBytes, program, given } = shellSpec(scope, raw);
      const child = startChild(program, given, { cwd, env, stdio: ['pipe', 'pipe', 'pipe'] });
      const emptyWindow = (): OutputWindow => ({ text: '', total: 0, decoder: new StringDecoder('utf8') });
      const now = Date.now();
      const session: ShellSession = {
        id: `shell_${now}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`,
        projectRoot: scope.root,
        child,
        stdout: emptyWindow(),
        stderr: emptyWindow(),
        maxOutputBytes,
        unended: '',
        exitCode: null,
        signal: null,
        running: true,
        updatedAt: now,
      };
      follow(session);
      left.add(child.process.pid);
      sessions.set(session.id, session);
      return { sessionId: session.id, pid: child.process.pid ?? null, cwd };
    },
    async shellWrite(scope: WorkspaceScope, raw: JsonObject) {
      requireFullAccess('workspace_session_full_access');
      const session = sessionOf(scope, raw);
      if (!session.running) throw refusedFor('WORKSPACE_SHELL_SESSION_CLOSED', 'workspace_session_ended');
      const input = textOf(raw.input);
      const { stdin } = session.child.process;
      if (!stdin?.writable) throw refusedFor('WORKSPACE_SHELL_SESSION_CLOSED', 'workspace_session_deaf');
      // Before it has arrived: a program that reads nothing lets it wait.
      session.unended = (session.unended + input).split('\n').at(-1)!;
      if (input !== '') {
        await new Promise<void>((written, failed) => {
          stdin.write(input, (error) => (error ? failed(error) : written()));
        });
      }
      session.updatedAt = Date.now();
      return { sessionId: session.id, written: input.length };
    },
    /** With its beginning, which was written before: only both together say what runs. */
    wholeInput({ sessionId, input }: JsonObject): string[] {
      const { unended = '' } = sessions.get(textOf(sessionId).trim()) ?? {};
      return unended && input ? [unended + textOf(input)] : [];
    },
    shellRead(scope: WorkspaceScope, raw: JsonObject) {
      const session = sessionOf(scope, raw);
      const { exitCode, signal, running, stdout, stderr } = session;
      const [out, err] = [readFrom(stdout, raw.stdoutOffset), readFrom(stderr, raw.stderrOffset)];
      return {
        sessionId: session.id,
        stdout: out.data,
        stderr: err.data,
        stdoutOffset: stdout.total,
        stderrOffset: stderr.total,
        stdoutDropped: out.dropped,
        stderrDropped: err.dropped,
        exitCode,
        signal,
        running,
        truncated: [stdout, stderr].some(({ text, total }) => total > text.length),
      };
    },
    async shellKill(scope: WorkspaceScope, raw: JsonObject) {
      const session = sessionOf(scope, raw);
      await end(session);
      return { sessionId: session.id, killed: true };
    },
    async closeAll() {
      await Promise.all([...sessions.values()].map(end));
    },
  });
}

/** Offsets count all that ever came: who passes back what he got sees nothing twice, and hears what he has missed. */
function readFrom({ text, total }: OutputWindow, given: unknown): { data: string; dropped: number } {
  const wished = Number(given);
  const offset = Math.min(Math.max(Number.isFinite(wished) ? Math.trunc(wished) : 0, 0), total);
  const start = total - text.length;
  return { data: text.slice(Math.max(0, offset - start)), dropped: Math.max(0, start - offset) };
}
