// Where a workspace window opens: where the last one was closed, if that place can still be seen.
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFileSync } from '../../local-backend/files/atomic-file.ts';
import type { Placement, Rect } from '../runtime/desktop-runtime.ts';

/**
 * The minimum is also the least size that a saved place or a work area must have to be used at
 * all.
 */
export const WORKSPACE_WINDOW_CONTRACT = Object.freeze({
  defaultWidth: 1280,
  defaultHeight: 800,
  minWidth: 800,
  minHeight: 600,
  titleBarMode: 'in-app',
  titleBarStyle: 'hidden',
  frame: false,
  thickFrame: true,
});

const STEP_ASIDE = 36;

export interface BoundsRecord {
  schemaVersion: 1;
  bounds: Rect;
}

export interface WorkspaceBoundsAuthority {
  /**
   * The source is "default" whenever the plan has no position, be it for a missing record, a
   * malformed one or a place out of sight.
   */
  restore(workArea: unknown): { bounds: Placement; source: 'persisted' | 'default' };
  /**
   * Throws if the bounds can't be placed on the work area; otherwise writes and returns them as
   * fitted to it, not as given.
   */
  persist(bounds: unknown, workArea: unknown): BoundsRecord;
}

export function createWorkspaceBoundsAuthority(files: {
  readBounds(): unknown;
  writeBounds(record: BoundsRecord): void;
}): WorkspaceBoundsAuthority {
  const { readBounds, writeBounds } = files;
  // Checked at creation, so that a missing function shows up before the first window is placed or
  // closed.
  if (typeof readBounds !== 'function' || typeof writeBounds !== 'function') {
    throw coded('WINDOW_BOUNDS_AUTHORITY_UNAVAILABLE');
  }
  return Object.freeze({
    restore(workArea: unknown) {
      const bounds = planWorkspaceWindowBounds(savedBounds(readBounds), workArea);
      return { bounds, source: bounds.x === undefined ? ('default' as const) : ('persisted' as const) };
    },
    persist(bounds: unknown, workArea: unknown) {
      // The same plan as for restoring, so what is written already lies within the work area of
      // that moment.
      const planned = planWorkspaceWindowBounds(bounds, workArea);
      const { x, y, width, height } = planned;
      if (x === undefined || y === undefined) throw coded('WINDOW_BOUNDS_NOT_PERSISTABLE');
      const record: BoundsRecord = { schemaVersion: 1, bounds: { x, y, width, height } };
      writeBounds(record);
      return record;
    },
  });
}

/** The bounds in one file, replaced whole. */
export function boundsFile(path: string) {
  return {
    // Throws if the file is absent or no JSON; `savedBounds` turns that into no saved place.
    readBounds: (): unknown => JSON.parse(readFileSync(path, 'utf8')),
    writeBounds(record: BoundsRecord): void {
      mkdirSync(dirname(path), { recursive: true });
      replaceFileSync(path, JSON.stringify(record), `${path}.tmp`);
    },
  };
}

/** Without a position the window is centred. */
export function planWorkspaceWindowBounds(saved: unknown, workArea: unknown): Placement {
  const { defaultWidth, defaultHeight } = WORKSPACE_WINDOW_CONTRACT;
  // A malformed work area, or one below 800 by 600, is not measured against: the default size is
  // returned uncut.
  if (!isWindowSized(workArea)) return { width: defaultWidth, height: defaultHeight };
  const usual = {
    width: Math.min(defaultWidth, workArea.width),
    height: Math.min(defaultHeight, workArea.height),
  };
  // Exactly four members: a saved object with one more is refused whole.
  if (!isWindowSized(saved) || Object.keys(saved).length !== 4) return usual;
  const right = workArea.x + workArea.width;
  const bottom = workArea.y + workArea.height;
  // Strict comparisons: a window that merely touches an edge has nothing to be seen there.
  const overlaps =
    saved.x < right &&
    saved.x + saved.width > workArea.x &&
    saved.y < bottom &&
    saved.y + saved.height > workArea.y;
  if (!overlaps) return usual;
  // The size is cut before the position is worked out: only then is `right - width` not left of
  // the work area, and the clamp below keeps both edges inside.
  const width = Math.min(saved.width, workArea.width);
  const height = Math.min(saved.height, workArea.height);
  return {
    x: Math.min(Math.max(saved.x, workArea.x), right - width),
    y: Math.min(Math.max(saved.y, workArea.y), bottom - height),
    width,
    height,
  };
}

/** A further window stands a step beside the one that is open, so that both can be seen. */
export function boundsBeside(open: Rect, workArea: Rect): Rect {
  // Works out one axis; called once for x with the width and once for y with the height.
  const along = (start: number, length: number, from: number, room: number, least: number) => {
    // Leaves room for the step, but does not go below the minimum unless the room itself is
    // smaller. With a length of 900 in a room of 820, 784 would be left, so the size is 800.
    const size = Math.max(Math.min(least, room), Math.min(length, room - STEP_ASIDE));
    const next = start + STEP_ASIDE;
    // If the stepped window would not fit, it starts at the edge of the work area: in that room 36
    // + 800 is more than 820.
    return { start: next >= from && next + size <= from + room ? next : from, size };
  };
  const { minWidth, minHeight } = WORKSPACE_WINDOW_CONTRACT;
  const across = along(open.x, open.width, workArea.x, workArea.width, minWidth);
  const down = along(open.y, open.height, workArea.y, workArea.height, minHeight);
  return { x: across.start, y: down.start, width: across.size, height: down.size };
}

/**
 * `Number.isFinite` converts nothing, so "900" as a text, NaN and a missing member all fail.
 * Further members are let through here.
 */
function isWindowSized(value: unknown): value is Rect {
  if (typeof value !== 'object' || value === null) return false;
  const { x, y, width, height } = value as Partial<Record<keyof Rect, unknown>>;
  const { minWidth, minHeight } = WORKSPACE_WINDOW_CONTRACT;
  return (
    [x, y, width, height].every(Number.isFinite) &&
    (width as number) >= minWidth &&
    (height as number) >= minHeight
  );
}

/**
 * A failed read and an unknown form both give null, so a damaged file costs the remembered place
 * but does not keep a window from opening.
 */
function savedBounds(read: () => unknown): unknown {
  try {
    const record = read() as { schemaVersion?: unknown; bounds?: unknown } | null;
    const valid = record?.schemaVersion === 1 && Object.keys(record).length === 2;
    return valid ? record.bounds : null;
  } catch {
    return null;
  }
}

/**
 * The code is both message and property, so it can be read from a log and compared by a caller.
 */
function coded(code: string): Error {
  return Object.assign(new Error(code), { code });
}
