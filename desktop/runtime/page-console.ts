// What a page logs, and what fails in it unheard.
import type { BrowserSession } from './browser-pipe.ts';

export interface ConsoleEntry {
  /** 0 verbose, 1 information, 2 warning, 3 error. */
  level: number;
  message: string;
  /**
   * Counted from 0 in stack frames and exceptions; 0 also when none is known.
   */
  line: number;
  source: string;
}

/**
 * Hears nothing until the Runtime and Log domains are enabled on the session.
 */
export function watchConsole(session: BrowserSession, heard: (entry: ConsoleEntry) => void): void {
  session.on('Runtime.consoleAPICalled', (call) => {
    const frame = call.stackTrace?.callFrames[0];
    // Objects come without a value, so their description stands in; `undefined` has only its type:
    // ('n', 3, undefined) gives "n 3 undefined".
    const message = call.args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' ');
    // Types outside the table, such as log, count as information.
    const level = { error: 3, assert: 3, warning: 2, debug: 0 }[call.type as string] ?? 1;
    heard({ level, message, line: frame?.lineNumber ?? 0, source: frame?.url ?? '' });
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: thrown }) => {
    // For an Error the description holds message and stack, where `text` may be a bare "Uncaught".
    const message = thrown.exception?.description ?? thrown.text;
    heard({ level: 3, message, line: thrown.lineNumber, source: thrown.url ?? '' });
  });
  session.on('Log.entryAdded', ({ entry }) => {
    const level = { error: 3, warning: 2, info: 1, verbose: 0 }[entry.level];
    heard({
      level,
      message: entry.text,
      line: entry.lineNumber ?? 0,
      source: entry.url ?? '',
    });
  });
}
