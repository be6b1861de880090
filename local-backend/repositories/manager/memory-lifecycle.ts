// Decides when a loaded project may leave memory: never while someone looks at it or it still has work to do.
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import type { ProjectStore } from '../projects/project-store.ts';

export const IDLE_MS = 15 * 60 * 1000;
export const PRESENCE_TTL_MS = 2 * 60 * 1000;

/**
 * Counts projects, not pages or calls: two leases on one project make busyProjects 1. A page that
 * fell silent still counts as active until the next sweep.
 */
export interface ProjectMemoryState {
  loadedProjects: number;
  activeProjects: number;
  busyProjects: number;
}

export interface ProjectPresence {
  projectId: string;
  /** One per open project page. */
  token: string;
  active: boolean;
  /** Asks whether the project could be released, and records nothing. */
  probe?: boolean;
}

export type PresenceAnswer = { ok: true; canRelease?: boolean };

export interface ProjectMemoryLifecycle {
  touch(projectId: string): void;
  /** Keeps the project in memory until the answered function is called. */
  begin(projectId: string): () => void;
  setPresence(presence: ProjectPresence): PresenceAnswer;
  /** Closes the stores that have been idle for long enough and answers their ids. */
  sweep(): string[];
  snapshot(): ProjectMemoryState;
  dispose(): void;
}

export interface ProjectMemoryOptions {
  /**
   * Shared with the caller: sweep closes a store and takes it out of this very map.
   */
  stores: Map<string, ProjectStore>;
  maintenance: ReadonlySet<string>;
  closeStore: (store: ProjectStore) => void;
  now?: () => number;
  idleMs?: number;
  onReleased?: (projectIds: string[]) => void;
  /** Whether somebody still has to bring a result into it. */
  isAwaited?: (projectId: string) => boolean;
}

const PRESENCE_TOKEN = /^[a-zA-Z0-9_-]{1,100}$/;

export function createProjectMemoryLifecycle(options: ProjectMemoryOptions): ProjectMemoryLifecycle {
  const { stores, maintenance, closeStore, now = Date.now, idleMs = IDLE_MS } = options;
  const lastActivity = new Map<string, number>();
  // Project id to page token to the time the token was last seen. An entry without tokens is
  // deleted, since isInUse asks only whether the key exists; leases follow the same rule at a
  // count of zero.
  const presence = new Map<string, Map<string, number>>();
  const leases = new Map<string, number>();

  const touch = (projectId: string) => {
    if (stores.has(projectId)) lastActivity.set(projectId, now());
  };

  const isInUse = (projectId: string) =>
    presence.has(projectId) ||
    leases.has(projectId) ||
    maintenance.has(projectId) ||
    options.isAwaited?.(projectId) === true ||
    stores.get(projectId)?.image.persistenceFailed === true;

  // Leaves the idle time out, as sweep tests that itself. The database is asked last, after the
  // cheap look-ups.
  const canRelease = (projectId: string) => {
    const store = stores.get(projectId);
    return !isInUse(projectId) && !(store && hasRunningWork(store));
  };

  /** A page that fell silent counts as closed from the moment its token ran out. */
  const expirePresence = (time: number) => {
    for (const [projectId, tokens] of presence) {
      for (const [token, lastSeen] of tokens) {
        const end = lastSeen + PRESENCE_TTL_MS;
        if (end > time) continue;
        tokens.delete(token);
        // The later time wins: a token last seen at minute 0 ends at minute 2, but a call that
        // finished at minute 5 keeps the idle clock at 5.
        lastActivity.set(projectId, Math.max(lastActivity.get(projectId) ?? 0, end));
      }
      if (tokens.size === 0) presence.delete(projectId);
    }
  };

  return Object.freeze({
    touch,

    begin(projectId: string) {
      leases.set(projectId, (leases.get(projectId) ?? 0) + 1);
      let open = true;
      return () => {
        // A second call must do nothing, or it would take away the lease of another call on the
        // same project.
        if (!open) return;
        open = false;
        // After dispose the count is gone and left becomes NaN, which fails the test below, so the
        // entry is just deleted.
        const left = leases.get(projectId)! - 1;
        if (left > 0) leases.set(projectId, left);
        else leases.delete(projectId);
        touch(projectId);
      };
    },

    setPresence(value: ProjectPresence) {
      const { projectId, token, active, probe } = requirePresence(value);
      if (probe) return { ok: true as const, canRelease: canRelease(projectId) };
      const tokens = presence.get(projectId) ?? new Map<string, number>();
      if (active) tokens.set(token, now());
      else tokens.delete(token);
      if (tokens.size > 0) presence.set(projectId, tokens);
      else presence.delete(projectId);
      // Closing a page is activity too, so the idle time runs from the moment it closed.
      touch(projectId);
      return { ok: true as const };
    },

    sweep() {
      const time = now();
      // Comes first, because a token that ran out would otherwise hold its project for one more
      // round.
      expirePresence(time);
      const released: string[] = [];
      for (const [projectId, store] of stores) {
        const idleSince = lastActivity.get(projectId);
        // A store without a recorded time gets its clock started now and can be released idleMs
        // later at the earliest.
        if (idleSince === undefined) touch(projectId);
        else if (time - idleSince >= idleMs && canRelease(projectId)) {
          closeStore(store);
          stores.delete(projectId);
          released.push(projectId);
        }
      }
      // Drops the times of projects that left the map here or elsewhere, so that a project loaded
      // again does not start with an old time.
      for (const projectId of lastActivity.keys()) {
        if (!stores.has(projectId)) lastActivity.delete(projectId);
      }
      if (released.length > 0) options.onReleased?.(released);
      return released;
    },

    snapshot: () => ({
      loadedProjects: stores.size,
      activeProjects: presence.size,
      busyProjects: leases.size,
    }),

    // Forgets the bookkeeping only; the stores stay open for the caller to close.
    dispose() {
      lastActivity.clear();
      presence.clear();
      leases.clear();
    },
  });
}

function requirePresence(value: ProjectPresence): ProjectPresence {
  // A null value ends in the same error as a bad member, since value?. lets the check fail instead
  // of throwing a TypeError.
  const valid =
    typeof value?.projectId === 'string' &&
    PROJECT_ID.test(value.projectId) &&
    typeof value.token === 'string' &&
    PRESENCE_TOKEN.test(value.token) &&
    typeof value.active === 'boolean';
  if (!valid) throw new Error('project_presence_invalid');
  return value;
}

/** A generation or an agent run that has not come to its end. Rows carry their status beside the stored body. */
function hasRunningWork({ image }: ProjectStore): boolean {
  return (
    hasRowOfStatus(image.db, 'generation_tasks', 'state_json', RUNNING_TASK) ||
    hasRowOfStatus(image.db, 'agent_runs', 'run_json', RUNNING_RUN)
  );
}

const RUNNING_TASK = "'queued', 'running', 'pending', 'generating'";
/**
 * A run that waits for approval holds its project just as a working one does. Both lists go into
 * the SQL text as they are, so they must remain constants.
 */
const RUNNING_RUN =
  "'running', 'queued', 'pending', 'executing', 'streaming', 'awaiting-approval', 'outcome-unknown'";

function hasRowOfStatus(
  db: ProjectStore['image']['db'],
  table: string,
  column: string,
  statuses: string,
): boolean {
  // The status is read out of the JSON body. A body that is not valid JSON yields NULL, which
  // matches no list, where ->> alone would raise an error.
  const status = `CASE WHEN json_valid(${column}) THEN ${column} ->> 'status' END`;
  return db.get(`SELECT 1 FROM ${table} WHERE ${status} IN (${statuses}) LIMIT 1`) !== undefined;
}
