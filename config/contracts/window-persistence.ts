// What the host and a window's page say to each other before the window closes: the host asks the page to save, the
// page answers, the host tells how it ended.

import type { Failure } from './failure.ts';

export interface WorkspacePersistencePrepare {
  /** New for every preparation; the page quotes it in every answer. */
  token: string;
  windowId: number;
  reason: 'window-close' | 'app-quit';
  /** The page only tells whether it holds unsaved work. */
  phase?: 'inspect';
}

/** A step that the page now waits for (`waitingFor`), or its final answer (`ok`). */
export interface WorkspacePersistenceReply {
  token: string;
  ok?: boolean;
  dirty?: boolean;
  error?: string;
  /** The same for the host, which speaks the user's language. */
  reason?: Failure;
  waitingFor?: string;
  /** Only the final answer is missing. */
  awaitingReceipt?: true;
}

export interface WorkspacePersistenceComplete {
  token: string;
  /** False: the window stays, and the page goes on. */
  committed: boolean;
  error?: string;
}
