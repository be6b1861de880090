// Follows projects over the server's event socket: resumes after every break without a gap or a repeat, rebuilds
// documents from deltas, and re-reads the project whenever it cannot go on exactly.

import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { isCount } from '../../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../../config/contracts/project-answers.ts';
import { applyJSONDelta, type JsonStateDeltaOperation } from '../../config/contracts/transfer/json-delta.ts';

export interface ProjectEvent {
  type: 'project.event';
  projectId: string;
  sequence: number;
  kind: string;
  revision?: number;
  document?: CanvasDocument;
  documentDelta?: { version: number; baseRevision: number; operations: JsonStateDeltaOperation[] };
  [detail: string]: unknown;
}

export type ProjectNotice = ProjectEvent | (ProjectSnapshot & { kind: 'resume-reset' });

export interface ProjectEventStreamOptions {
  url: string;
  authenticate(): Promise<string>;
  readSnapshot(projectId: string): Promise<ProjectSnapshot>;
  notify(notice: ProjectNotice): void;
  /**
   * Asked only about events that the server's hello already counted. An answer of false withholds
   * the notice, while the cursor still moves past the event.
   */
  shouldNotifyReplay?(event: ProjectEvent): boolean;
  connected?(): void;
  reconnecting?(): void;
  createSocket?(address: string, token: string): WebSocket;
}

export interface ProjectEventStreams {
  retain(projectId: string): () => void;
  /** Whoever waits to connect again tries now. */
  hurry(): void;
  dispose(): void;
}

interface DocumentBase {
  document: CanvasDocument;
  revision: number;
}

/**
 * One per project, shared by its holders and kept from one connection to the next. cursor is the
 * sequence of the last event dealt with and belongs to epoch; timer is there only while a new
 * connection is waited for.
 */
interface Entry {
  projectId: string;
  refs: number;
  cursor: number;
  epoch?: string;
  failures: number;
  stopped: boolean;
  timer?: ReturnType<typeof setTimeout>;
  socket?: WebSocket;
}

const QUEUE_LIMIT = 256;
const LONGEST_WAIT = 8000;

export function createProjectEventStreams(options: ProjectEventStreamOptions): ProjectEventStreams {
  const entries = new Map<string, Entry>();
  const openSocket =
    options.createSocket ?? ((address, token) => new WebSocket(address, [`ql-token.${token}`]));
  // A project released and retained again gets a new entry under the same id, so the identity
  // check stops work that still belongs to the old one.
  const alive = (entry: Entry) => !entry.stopped && entries.get(entry.projectId) === entry;

  async function connect(entry: Entry): Promise<void> {
    if (!alive(entry)) return;
    try {
      const token = await options.authenticate();
      // The last holder may have let go while the token was awaited; without this a socket would
      // open that nobody closes.
      if (!alive(entry)) return;
      const epoch = entry.epoch === undefined ? '' : `&epoch=${encodeURIComponent(entry.epoch)}`;
      const address = `${options.url}?projectId=${encodeURIComponent(entry.projectId)}&after=${entry.cursor}${epoch}&documentDeltas=1`;
      const socket = openSocket(address, token);
      entry.socket = socket;
      follow(entry, socket);
    } catch {
      reconnect(entry);
    }
  }

  function reconnect(entry: Entry): void {
    if (!alive(entry) || entry.timer) return;
    options.reconnecting?.();
    // With 0 to 5 failures the wait is 250, 500, 1000, 2000, 4000 and 8000 ms. It stays there
    // until a hello or a completed read sets failures back to 0.
    const wait = Math.min(LONGEST_WAIT, 250 * 2 ** Math.min(entry.failures, 5));
    entry.failures += 1;
    entry.timer = setTimeout(() => {
      delete entry.timer;
      void connect(entry);
    }, wait);
  }

  function follow(entry: Entry, socket: WebSocket): void {
    const current = () => alive(entry) && entry.socket === socket;
    const reader = createFrameReader(entry, socket, current, options);
    socket.onopen = () => current() && options.connected?.();
    socket.onerror = () => current() && socket.close();
    socket.onmessage = (message) => current() && reader(message.data);
    socket.onclose = () => {
      if (!current()) return;
      // From here current() is false for this socket, so a snapshot still being read for it is
      // dropped when it arrives.
      delete entry.socket;
      reconnect(entry);
    };
  }

  function stop(entry: Entry): void {
    // The entry is marked and removed before its socket closes: onclose then finds it no longer
    // current and doesn't reconnect.
    entry.stopped = true;
    clearTimeout(entry.timer);
    entries.delete(entry.projectId);
    entry.socket?.close();
  }

  return Object.freeze({
    retain(projectId: string) {
      let entry = entries.get(projectId);
      if (entry) entry.refs += 1;
      else {
        entry = { projectId, refs: 1, cursor: 0, failures: 0, stopped: false };
        entries.set(projectId, entry);
        void connect(entry);
      }
      const held = entry;
      let released = false;
      return () => {
        if (released) return;
        released = true;
        held.refs -= 1;
        if (held.refs === 0) stop(held);
      };
    },
    hurry() {
      for (const entry of entries.values()) {
        // Entries that are connected or connecting have no timer and are left alone. Below, the
        // timer has to be deleted as well as cleared, since reconnect does nothing while one is
        // set.
        if (!entry.timer) continue;
        clearTimeout(entry.timer);
        delete entry.timer;
        void connect(entry);
      }
    },
    dispose() {
      for (const entry of [...entries.values()]) stop(entry);
    },
  });
}

/** Reads the frames of one connection; what it remembers ends with the connection. */
function createFrameReader(
  entry: Entry,
  socket: WebSocket,
  current: () => boolean,
  options: ProjectEventStreamOptions,
): (data: unknown) => void {
  let replayLimit = 0;
  let resyncing = false;
  let queue: ProjectEvent[] = [];
  let base: DocumentBase | undefined;
  let snapshotRevision: number | undefined;

  // Replaces what is known by a fresh snapshot, while arriving events wait in the queue. When the
  // read fails the socket is closed with the cursor unmoved, so the next connection asks for the
  // same events again.
  async function resync(
    sequence: number,
    epoch?: string,
    required?: number,
    afterDelta = false,
  ): Promise<void> {
    resyncing = true;
    try {
      const snapshot = await options.readSnapshot(entry.projectId);
      if (!current()) return;
      base = documentBase(snapshot.document, snapshot.revision);
      // A snapshot older than the event whose delta failed lacks that change. With required 8 and
      // a snapshot at 7, going on would move the cursor past revision 8 without showing it.
      if (afterDelta && (!base || (required !== undefined && base.revision < required))) {
        throw new Error('Document delta snapshot is incomplete');
      }
      snapshotRevision = base?.revision;
      options.notify({ ...snapshot, projectId: entry.projectId, kind: 'resume-reset' });
      const restarted = epoch !== undefined && epoch !== entry.epoch;
      // A new epoch may count from lower numbers, so the cursor may go back, say from 40 to 3.
      // Within one epoch it never does.
      entry.cursor = restarted ? sequence : Math.max(entry.cursor, sequence);
      if (epoch !== undefined) entry.epoch = epoch;
      // Must precede the draining, or receive would put the waiting events back into the queue. If
      // one of them starts another read, the rest queue up again.
      resyncing = false;
      entry.failures = 0;
      const waiting = queue;
      queue = [];
      for (const event of waiting) receive(event);
    } catch (error) {
      if (!current()) return;
      console.warn('[project-events] the project is read again with the next connection', error);
      socket.close();
    }
  }

  // push returns the new length, so 256 events may wait and the 257th closes the socket. The queue
  // is lost with the connection, and the next one asks again from the cursor.
  function receive(event: ProjectEvent): void {
    if (!resyncing) handle(event);
    else if (queue.push(event) > QUEUE_LIMIT) socket.close();
  }

  function handle(event: ProjectEvent): void {
    // Checked again here, since a snapshot may have moved the cursor while the event was in the
    // queue.
    if (event.sequence <= entry.cursor) return;
    const carriesDocument = event.document !== undefined || event.documentDelta !== undefined;
    if (carriesDocument && snapshotRevision !== undefined && isCount(event.revision)) {
      // The snapshot already holds this change: the event counts as handled, but telling it would
      // show an older or equal document again.
      if (event.revision <= snapshotRevision) {
        entry.cursor = event.sequence;
        return;
      }
    }
    let notice = event;
    if (event.documentDelta !== undefined) {
      const document = documentFromDelta(event, base);
      if (!document) {
        void resync(event.sequence, undefined, isCount(event.revision) ? event.revision : undefined, true);
        return;
      }
      const { documentDelta: _, ...rest } = event;
      notice = { ...rest, document } as ProjectEvent;
    }
    if (carriesDocument) {
      base = documentBase(notice.document, notice.revision);
      snapshotRevision = undefined;
    }
    entry.cursor = event.sequence;
    const live = event.sequence > replayLimit;
    if (live || options.shouldNotifyReplay?.(notice) !== false) options.notify(notice);
  }

  return (data) => {
    const frame = parseFrame(data);
    if (!frame || frame.projectId !== entry.projectId) return;
    if (frame.type === 'project.event') {
      if (isCount(frame.sequence) && frame.sequence > entry.cursor) receive(frame as unknown as ProjectEvent);
      return;
    }
    if (frame.type !== 'project.hello') return;
    const sequence = isCount(frame.currentSequence) ? frame.currentSequence : 0;
    const epoch = typeof frame.epoch === 'string' ? frame.epoch : undefined;
    replayLimit = sequence;
    if (frame.resetRequired) {
      base = undefined;
      // The epoch is handed over rather than stored: it and the new cursor take effect only once
      // the snapshot is there.
      void resync(sequence, epoch);
      return;
    }
    if (epoch !== undefined) entry.epoch = epoch;
    // Only a hello brings the short waits back here; a socket that opens and breaks before it
    // keeps lengthening them.
    entry.failures = 0;
  };
}

/**
 * Gives null unless the delta continues exactly from base, and handle then reads the project. With
 * base at revision 5, a delta of baseRevision 5 is applied and one of 7 is refused, as is one with
 * members beyond the three known.
 */
function documentFromDelta(event: ProjectEvent, base: DocumentBase | undefined): CanvasDocument | null {
  const delta = event.documentDelta;
  if (!delta || event.document !== undefined || !base || Object.keys(delta).length !== 3) return null;
  if (delta.version !== 1 || delta.baseRevision !== base.revision) return null;
  if (!isCount(event.revision) || event.revision < base.revision) return null;
  try {
    return applyJSONDelta(base.document, delta.operations) as CanvasDocument;
  } catch {
    return null;
  }
}

const documentBase = (document: CanvasDocument | undefined, revision: unknown): DocumentBase | undefined =>
  document && isCount(revision) ? { document, revision } : undefined;

function parseFrame(data: unknown): Record<string, unknown> | null {
  try {
    const frame: unknown = JSON.parse(String(data));
    return typeof frame === 'object' && frame !== null ? (frame as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}
