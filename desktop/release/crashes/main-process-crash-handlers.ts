// Turns a fatal error of the host into a record, one relaunch and an exit.
import type { EventEmitter } from 'node:events';
import type { CrashRecoveryManager } from './crash-recovery.ts';
import { safeText } from './sanitize.ts';

export const RECOVERED_SWITCH = '--recovered-from-crash';

export interface ProcessEvents extends EventEmitter {
  stdout?: unknown;
  stderr?: unknown;
}

export interface CrashHandlerOptions {
  manager: Pick<CrashRecoveryManager, 'markCrashed' | 'record'>;
  processEmitter?: ProcessEvents;
  relaunch(extraArguments: string[]): void;
  exit(code: number): void;
  beforeExit?(): unknown;
  /** This process is already the second attempt: it ends without another. */
  recoveredFromCrash?: boolean;
}

/** Answers the function that removes the handlers. */
export function installMainProcessCrashHandlers(options: CrashHandlerOptions): () => void {
  const { manager, processEmitter = process as ProcessEvents } = options;
  let handled = false;

  async function fatal(code: string, cause: unknown): Promise<void> {
    if (handled) return;
    handled = true;
    // Whoever has started it in a terminal wants to know.
    console.error('[desktop] fatal:', cause);
    try {
      manager.markCrashed(code, describe(cause));
    } catch {
      // Recovery goes on without a record.
    }
    try {
      await options.beforeExit?.();
    } catch {
      // The exit follows in every case.
    }
    try {
      if (!options.recoveredFromCrash) options.relaunch([RECOVERED_SWITCH]);
    } finally {
      options.exit(1);
    }
  }

  const onException = (error: unknown) => void fatal('E_DESKTOP_MAIN_UNCAUGHT', error);
  const onRejection = (reason: unknown) => void fatal('E_DESKTOP_MAIN_REJECTION', reason);
  processEmitter.on('uncaughtException', onException);
  processEmitter.on('unhandledRejection', onRejection);
  const removeStreams = (['stdout', 'stderr'] as const).map((name) =>
    watchStream(processEmitter[name], onException, (error) =>
      manager.record(
        'E_DESKTOP_DIAGNOSTIC_PIPE_CLOSED',
        { stream: name, code: error.code, syscall: error.syscall },
        { action: 'retain-durable-diagnostics' },
      ),
    ),
  );

  return () => {
    processEmitter.off('uncaughtException', onException);
    processEmitter.off('unhandledRejection', onRejection);
    for (const remove of removeStreams) remove();
  };
}

/** Of a pipe that nobody reads any more, and of a terminal's window that was closed. */
const GONE = new Set<string | undefined>(['EPIPE', 'EIO']);

/** A terminal that has closed is no reason to end the application. */
function watchStream(
  stream: unknown,
  fatal: (error: unknown) => void,
  closed: (error: NodeJS.ErrnoException) => void,
): () => void {
  const emitter = stream as EventEmitter | undefined;
  if (typeof emitter?.on !== 'function') return () => {};
  let knownClosed = false;
  const onError = (error: NodeJS.ErrnoException) => {
    const broken = GONE.has(error.code) && error.syscall === 'write';
    if (!broken && !(knownClosed && error.code === 'ERR_STREAM_DESTROYED')) return fatal(error);
    if (knownClosed) return;
    knownClosed = true;
    try {
      closed(error);
    } catch {
      // Without a record the host still goes on.
    }
  };
  emitter.on('error', onError);
  return () => emitter.off('error', onError);
}

function describe(cause: unknown): Record<string, unknown> {
  return cause instanceof Error
    ? { name: cause.name, message: cause.message, stack: cause.stack }
    : { reason: safeText(cause) };
}
