// Keeps a durable record of what went wrong in the host, and decides how it recovers.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { replaceFileSync } from '../../../local-backend/files/atomic-file.ts';
import { ERROR_CATALOG, type IncidentCode, type IncidentKind } from './error-catalog.ts';
import { safeText, sanitize } from './sanitize.ts';

export interface CrashIncident extends IncidentKind {
  schemaVersion: 1;
  incidentId: string;
  sessionId: string;
  code: IncidentCode;
  occurredAt: string;
  appVersion: string;
  platform: string;
  details: unknown;
  recovery: unknown;
}

/** Tells the next start how this one ended. */
export type DesktopSessionMarker = { schemaVersion: 1; sessionId: string; appVersion: string } & (
  | { state: 'running'; startedAt: string; details: unknown }
  | { state: 'clean'; endedAt: string }
  | { state: 'crashed'; endedAt: string; incidentId: string; code: string }
);

export type RendererAction = 'reload-renderer' | 'require-application-restart';

/**
 * startSession belongs at the start of a run and one of markClean or markCrashed at its end; the
 * marker left behind is what the next startSession judges.
 */
export interface CrashRecoveryManager {
  startSession(details?: Record<string, unknown>): {
    sessionId: string;
    previousSessionUnclean: boolean;
    incident: CrashIncident | null;
  };
  /** False while the host is ending after a fatal error. */
  markClean(): boolean;
  markCrashed(code: string, details?: Record<string, unknown>): CrashIncident;
  /** Throws "CRASH_ERROR_CODE_UNKNOWN" for a code outside the catalogue. */
  record(code: string, details?: Record<string, unknown>, recovery?: Record<string, unknown>): CrashIncident;
  handleRendererGone(details: { reason: string; exitCode: number }): {
    action: RendererAction;
    incident: CrashIncident;
  };
  listIncidents(limit?: number): CrashIncident[];
  status(): {
    schemaVersion: 1;
    sessionId: string;
    previousSessionUnclean: boolean;
    recentIncidentCount: number;
    latestIncident: CrashIncident | null;
    errorCatalog: typeof ERROR_CATALOG;
  };
}

export interface CrashRecoveryOptions {
  directory: string;
  appVersion?: string;
  platform?: string;
  now?(): number;
  randomUUID?(): string;
  maxRendererReloads?: number;
  reloadWindowMs?: number;
}

export function createCrashRecoveryManager(options: CrashRecoveryOptions): CrashRecoveryManager {
  const { directory, now = Date.now, maxRendererReloads = 2, reloadWindowMs = 60_000 } = options;
  // A relative path would follow the working directory, so the next start might look for the
  // marker somewhere else.
  if (typeof directory !== 'string' || !isAbsolute(directory)) {
    throw new Error('CRASH_DIAGNOSTIC_DIRECTORY_INVALID');
  }
  const newId = options.randomUUID ?? randomUUID;
  const appVersion = safeText(options.appVersion ?? '0.0.0').slice(0, 80);
  const platform = safeText(options.platform ?? process.platform).slice(0, 40);
  const markerFile = join(directory, 'desktop-session.json');
  const time = () => new Date(now()).toISOString();

  // Gives incidents recorded before startSession an id too. startSession replaces it, so those
  // incidents carry a different id than the marker does.
  let sessionId = newId();
  let previousSessionUnclean = false;
  // Set by markCrashed and not reset, so a normal quit on the way out can't replace the crashed
  // marker with a clean one.
  let ending = false;
  // Times of recent renderer failures in milliseconds. They live in memory only, so a restarted
  // host counts from zero.
  let rendererFailures: number[] = [];

  // Unlike record, this lets a failed write reach the caller.
  function mark(marker: DesktopSessionMarker): void {
    write(markerFile, marker);
  }

  // The folder is created before each write, so one that was deleted meanwhile comes back. The
  // process number in the temporary name keeps two hosts from writing to the same temporary file.
  function write(file: string, value: unknown): void {
    mkdirSync(directory, { recursive: true });
    replaceFileSync(file, JSON.stringify(value, null, 2), `${file}.${process.pid}.tmp`);
  }

  function record(
    code: string,
    details: Record<string, unknown> = {},
    recovery: Record<string, unknown> = {},
  ): CrashIncident {
    if (!isIncidentCode(code)) throw new Error('CRASH_ERROR_CODE_UNKNOWN');
    // Category, severity and message are copied from the catalogue into the incident, so a stored
    // file can be read without it. The freeze covers the top level only.
    const incident: CrashIncident = Object.freeze({
      schemaVersion: 1,
      incidentId: newId(),
      sessionId,
      code,
      ...ERROR_CATALOG[code],
      occurredAt: time(),
      appVersion,
      platform,
      details: sanitize(details),
      recovery: sanitize(recovery),
    });
    // Colons can't stand in a Windows file name, so 10:20:30.123Z becomes 10-20-30-123Z. The time
    // comes before the id and has a fixed width, which lets a plain sort by name put incidents in
    // order of time.
    const name = `incident-${incident.occurredAt.replace(/[:.]/g, '-')}-${incident.incidentId}.json`;
    try {
      write(join(directory, name), incident);
    } catch (error) {
      // A full disk must not keep a page or the server from coming back.
      console.error('[desktop] incident not kept:', incident.code, error);
    }
    return incident;
  }

  function listIncidents(limit = 20): CrashIncident[] {
    // Keeps the limit between 1 and 100 and takes that many names from the end, the newest. A
    // limit of 0 becomes 1; without that, slice(-0) would return the whole list.
    const names = incidentFiles(directory).slice(-Math.max(1, Math.min(100, limit)));
    // Damaged files are dropped after the cut, so fewer incidents than the limit may come back.
    // The oldest of them comes first.
    return names
      .map((name) => readJson(join(directory, name)) as CrashIncident | null)
      .filter((each) => each !== null);
  }

  return Object.freeze({
    startSession(details = {}) {
      // Must be read before mark below overwrites the same file.
      const previous = readJson(markerFile) as Partial<Record<string, unknown>> | null;
      // No marker, or an unreadable one, counts as a clean end, so a first start raises no
      // incident. Both "running" and "crashed" count as unclean.
      previousSessionUnclean = previous !== null && previous.state !== 'clean';
      sessionId = newId();
      mark({
        schemaVersion: 1,
        sessionId,
        state: 'running',
        startedAt: time(),
        appVersion,
        details: sanitize(details),
      });
      // Runs after the new id is set, so the incident belongs to this session and names the
      // previous one in its details.
      const incident = previousSessionUnclean
        ? record(
            'E_DESKTOP_UNCLEAN_SHUTDOWN',
            { previousSessionId: previous?.sessionId, previousStartedAt: previous?.startedAt },
            { action: 'restore-persisted-project-state' },
          )
        : null;
      return { sessionId, previousSessionUnclean, incident };
    },
    markClean() {
      if (ending) return false;
      mark({ schemaVersion: 1, sessionId, state: 'clean', endedAt: time(), appVersion });
      return true;
    },
    markCrashed(code, details) {
      // Comes before the writes, so markClean refuses even if one of them throws. With an unknown
      // code record throws, the marker stays "running", and the next start still sees an unclean
      // end.
      ending = true;
      const incident = record(code, details, { action: 'relaunch-once' });
      mark({
        schemaVersion: 1,
        sessionId,
        state: 'crashed',
        endedAt: time(),
        appVersion,
        incidentId: incident.incidentId,
        code,
      });
      return incident;
    },
    record,
    handleRendererGone({ reason, exitCode }) {
      const at = now();
      // Failures older than the window are forgotten and the present one is added. With the
      // defaults, failures at 0, 10 and 20 seconds give attempts 1, 2 and 3: two reloads, then a
      // restart. Another at 75 seconds finds only the one at 20 still inside the window, so it is
      // attempt 2 and reloads again.
      rendererFailures = [...rendererFailures.filter((failure) => at - failure <= reloadWindowMs), at];
      const attempt = rendererFailures.length;
      const action = attempt <= maxRendererReloads ? 'reload-renderer' : 'require-application-restart';
      const incident = record(
        reason === 'oom' ? 'E_DESKTOP_RENDERER_OOM' : 'E_DESKTOP_RENDERER_CRASHED',
        { reason, exitCode },
        { action, attempt, maximumAutomaticReloads: maxRendererReloads },
      );
      // The loop gets an incident of its own that points to the crash which triggered it. The
      // caller still receives the crash, and has to carry out the action itself.
      if (action === 'require-application-restart') {
        const details = { triggerIncidentId: incident.incidentId, attempts: attempt };
        record('E_DESKTOP_RECOVERY_LOOP', details, { action });
      }
      return { action, incident };
    },
    listIncidents,
    status() {
      // Reads the files anew on each call, so the count stops at 20 however many are stored.
      const recent = listIncidents(20);
      return {
        schemaVersion: 1,
        sessionId,
        previousSessionUnclean,
        recentIncidentCount: recent.length,
        latestIncident: recent.at(-1) ?? null,
        errorCatalog: ERROR_CATALOG,
      };
    },
  } satisfies CrashRecoveryManager);
}

function isIncidentCode(code: string): code is IncidentCode {
  // Looks at own keys only, so an inherited name such as "toString" isn't taken for a code.
  return Object.hasOwn(ERROR_CATALOG, code);
}

function incidentFiles(directory: string): string[] {
  try {
    return readdirSync(directory)
      .filter((name) => name.startsWith('incident-') && name.endsWith('.json'))
      .sort();
  } catch {
    return [];
  }
}

/** A damaged file counts as none. */
function readJson(file: string): object | null {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
    // Numbers and strings are valid JSON but no record, so they give null as well. A stored null
    // passes the type test and comes back as null anyway.
    return typeof value === 'object' ? value : null;
  } catch {
    return null;
  }
}
