// The host's calls to its server: each holds the server for its duration and shows the server's own credential.
import { request as httpRequest } from 'node:http';
import { messageOf, thrown } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { bridgeRequestTimeoutMs } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import type { RuntimeAuthority } from '../../../local-backend/comfy/runtime-authority.ts';
import { readAgentBridgeCredential } from '../../../local-backend/runtime/agent-bridge-credential.ts';
import type { RuntimeState } from '../../../local-backend/runtime/runtime-state-store.ts';
import type { CrashRecoveryManager } from '../../release/crashes/crash-recovery.ts';
import { AGENT_BRIDGE } from './server-child.ts';
import type { AgentBridgeRefreshAuthority } from './server-refresh.ts';

/**
 * The body goes out as JSON unless it is undefined, and its content headers then replace any that
 * the caller gave. Without timeoutMs the limit is 3000 ms.
 */
export interface BridgeRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: unknown;
  /** Of silence; 0 for none. */
  timeoutMs?: number;
}

/**
 * Only managedKind decides whether the server is meant; the other fields go into the crash record.
 */
export interface DeathReport {
  type?: string;
  managedKind?: string;
  reason?: string;
  exitCode?: number | null;
  exitSignal?: string | null;
  serviceName?: string;
}

/**
 * Apart from requestJson, recoverManaged and dispose, each of these runs through withServer, so it
 * may start the server first and holds it until the call has ended.
 */
export interface AgentBridgeRequestAuthority {
  /** Without a credential. */
  requestJson(pathname: string, request?: BridgeRequest): Promise<unknown>;
  invoke(pathname: string, method?: string, body?: unknown): Promise<unknown>;
  getSessionToken(): Promise<string>;
  inspectWorkspacePermission(body: unknown): Promise<unknown>;
  /** These four show the user's consent. */
  replyWorkspacePermission(body: unknown): Promise<unknown>;
  rejectDesktopWorkspacePermission(body: unknown): Promise<unknown>;
  applyWorkspaceGrant(body: unknown): Promise<unknown>;
  invokeApprovedWorkspaceCommand(pathname: string, body: object): Promise<unknown>;
  /** Whether the report is about the server, which is then started again. */
  recoverManaged(report: DeathReport): boolean;
  dispose(): void;
}

export interface RequestAuthorityOptions {
  getPort(): number | undefined;
  isQuitting(): boolean;
  /**
   * While there is none, ensureBridge starts the server and no hold is taken or given back.
   */
  getRuntimeAuthority(): RuntimeAuthority | undefined;
  getCrashRecovery(): CrashRecoveryManager | undefined;
  ensureBridge(): Promise<RuntimeState>;
  refresh: AgentBridgeRefreshAuthority;
  env?: NodeJS.ProcessEnv;
}

const DEFAULT_TIMEOUT_MS = 3000;
/**
 * Deaths reported during this delay share the one start that ends it.
 */
const RESTART_DELAY_MS = 350;
/** A server that dies this often so soon has a fault that another start does not mend; the next call still tries. */
const RESTARTS = { limit: 2, withinMs: 60_000 };
const DEPENDENT_RESTART = { action: 'restart-dependent-operation' };
const ERROR_CHARACTERS = 800;

export function createAgentBridgeRequestAuthority(
  options: RequestAuthorityOptions,
): AgentBridgeRequestAuthority {
  const { isQuitting, getRuntimeAuthority, getCrashRecovery, ensureBridge, env = process.env } = options;
  // Requests whose connection has not closed yet, so that a death or dispose can end them at once.
  const inFlight = new Set<{ abort(reason: Error): void }>();
  let recoveryTimer: NodeJS.Timeout | undefined;
  // Times in milliseconds, oldest first; those older than a minute are dropped at the next death.
  let deaths: number[] = [];
  let isDisposed = false;

  const assertUsable = () => {
    if (isDisposed) throw new Error('AGENT_BRIDGE_SHUTDOWN');
  };
  // Walks a copy, because each request takes itself out of the set as it closes.
  const abortAll = (code: string) => {
    for (const request of [...inFlight]) request.abort(new Error(code));
  };

  // Neither starts nor holds the server: it speaks to whatever listens on the current port. It
  // settles once the answer is read in full, and rejects for a status of 400 or more.
  function requestJson(pathname: string, request: BridgeRequest = {}): Promise<unknown> {
    const { method = 'GET', headers = {}, body, timeoutMs = DEFAULT_TIMEOUT_MS } = request;
    // Made into bytes first because Content-Length counts bytes, not characters: "é" counts as 2.
    // A null body is still sent, as the text null.
    const bytes = body === undefined ? undefined : Buffer.from(JSON.stringify(body));
    return new Promise((resolve, reject) => {
      // Why the host itself ended the request; it is reported in place of the socket's own error.
      let reason: Error | undefined;
      const sent = httpRequest(
        {
          host: '127.0.0.1',
          port: options.getPort(),
          path: pathname,
          method,
          agent: false,
          headers: {
            Connection: 'close',
            ...headers,
            ...(bytes && { 'Content-Type': 'application/json', 'Content-Length': bytes.length }),
          },
        },
        async (answer) => {
          try {
            // Decoded only when complete, so a character split between two chunks stays whole.
            const text = Buffer.concat(await answer.toArray()).toString('utf8');
            const status = answer.statusCode ?? 500;
            resolve(readAnswer(status, text));
          } catch (error) {
            // An abort while the body arrives breaks the reading and ends up here, as do the
            // errors that readAnswer throws.
            reject(reason ?? error);
          }
        },
      );
      const handle = {
        abort(error: Error) {
          // The first reason stays: a request that timed out still says so when a shutdown
          // follows.
          reason ??= error;
          sent.destroy(error);
        },
      };
      inFlight.add(handle);
      // The close event follows success and failure alike, so no entry outlives its request.
      sent.once('close', () => inFlight.delete(handle));
      sent.once('error', (error) => reject(reason ?? error));
      if (timeoutMs > 0) {
        // Counts inactivity on the socket, not total time, so a long answer that keeps arriving is
        // not cut off. Node only announces the timeout; the request has to be destroyed here.
        sent.setTimeout(timeoutMs, () => handle.abort(new Error('AGENT_BRIDGE_REQUEST_TIMEOUT')));
      }
      sent.end(bytes);
    });
  }

  // Makes sure that a server runs, checks that the stored credential belongs to it, runs the call
  // and then gives the hold back, whether or not the call succeeded.
  async function withServer<Result>(
    call: (credential: { sessionToken: string; workspaceGrantToken: string }) => Promise<Result>,
  ): Promise<Result> {
    assertUsable();
    const authority = getRuntimeAuthority();
    // Stands before the try: when the server can't be had, there is no hold to release.
    const state = await (authority ? authority.ensure({ kind: AGENT_BRIDGE }) : ensureBridge());
    try {
      // Asked again, since dispose may have come while the server was starting.
      assertUsable();
      const port = options.getPort();
      const credential = port === undefined ? undefined : readAgentBridgeCredential(port);
      // A file that an earlier server has left behind names another process.
      if (!credential || !state.pid || credential.pid !== state.pid)
        throw new Error('AGENT_BRIDGE_TOKEN_MISSING');
      // The await matters: without it the finally block would release the server while the call
      // still runs.
      return await call(credential);
    } finally {
      // The release comes first, because a waiting refresh goes ahead only when no lease is left.
      // The refresh is not awaited, so the caller gets its answer without waiting for a restart.
      authority?.release({ kind: AGENT_BRIDGE });
      void options.refresh.afterLeaseReleased();
    }
  }

  // Looks up the time limit by path and method. Where there is none it passes 0, for no limit,
  // since leaving it out would bring back the 3000 ms default.
  const send = (pathname: string, method: string, body: unknown, withGrant = false) =>
    withServer(({ sessionToken, workspaceGrantToken }) =>
      requestJson(pathname, {
        method,
        headers: {
          'X-Quillion-Token': sessionToken,
          ...(withGrant && { 'X-Quillion-Workspace-Grant': workspaceGrantToken }),
        },
        body,
        timeoutMs: bridgeRequestTimeoutMs(pathname, method, env) ?? 0,
      }),
    );

  // Ends the open requests, notes the death and plans a new start. With deaths at 0, 10 and 20
  // seconds, the first two each lead to a start; the third is recorded together with the loop and
  // starts nothing; a fourth at 30 seconds is not recorded either.
  function scheduleRecovery(report: DeathReport): void {
    abortAll('AGENT_BRIDGE_CHILD_EXIT');
    const now = Date.now();
    deaths = [...deaths.filter((at) => now - at <= RESTARTS.withinMs), now];
    const isBeyondLimit = deaths.length > RESTARTS.limit;
    // Later ones of the same row are not even noted: they would fill the disk.
    if (deaths.length <= RESTARTS.limit + 1) {
      getCrashRecovery()?.record('E_DESKTOP_CHILD_CRASHED', { ...report }, DEPENDENT_RESTART);
      if (isBeyondLimit) {
        const action = { action: 'restart-on-demand' };
        getCrashRecovery()?.record('E_DESKTOP_RECOVERY_LOOP', { attempts: deaths.length }, action);
      }
    }
    // A timer already running will start the server for this death too.
    if (isQuitting() || isDisposed || recoveryTimer || isBeyondLimit) return;
    recoveryTimer = setTimeout(async () => {
      // Cleared before the start, so that a death during it can plan another one.
      recoveryTimer = undefined;
      if (isQuitting()) return;
      try {
        await ensureBridge();
      } catch (error) {
        const { type, exitCode, serviceName } = report;
        // Nobody awaits this timer, so a failed start is recorded here instead of being thrown,
        // with its message cut to 800 characters.
        const message = messageOf(error).slice(0, ERROR_CHARACTERS);
        getCrashRecovery()?.record(
          'E_DESKTOP_CHILD_CRASHED',
          { type, reason: 'automatic-restart-failed', exitCode, serviceName, message },
          DEPENDENT_RESTART,
        );
      }
    }, RESTART_DELAY_MS);
  }

  return Object.freeze({
    requestJson,
    invoke: (pathname, method = 'GET', body) => send(pathname, method, body),
    getSessionToken: () => withServer(async ({ sessionToken }) => sessionToken),
    async inspectWorkspacePermission(body) {
      return objectOf(await send('/workspace/permissions/check', 'POST', body)).permission;
    },
    replyWorkspacePermission: (body) => send('/workspace/permissions/reply', 'POST', body, true),
    rejectDesktopWorkspacePermission: (body) =>
      send('/workspace/permissions/desktop-reject', 'POST', body, true),
    applyWorkspaceGrant: (body) => send('/workspace/authorization', 'POST', body, true),
    // The approval is set after the body is spread, so a field of that name in the body can't
    // change it.
    invokeApprovedWorkspaceCommand: (pathname, body) =>
      send(pathname, 'POST', { ...body, approved: true }, true),
    recoverManaged(report) {
      if (report.managedKind !== AGENT_BRIDGE) return false;
      // The order decides: the report may replace serviceName, but type is the same for every
      // report.
      scheduleRecovery({ serviceName: AGENT_BRIDGE, ...report, type: 'AgentBridge' });
      return true;
    },
    dispose() {
      // Set before the rest, so calls still waiting for the server fail once it is there, and
      // deaths reported from now on plan no start.
      isDisposed = true;
      clearTimeout(recoveryTimer);
      abortAll('AGENT_BRIDGE_SHUTDOWN');
    },
  } satisfies AgentBridgeRequestAuthority);
}

/**
 * An empty answer below 400 becomes an empty object. From 400 on, an answer that carries an error
 * text is thrown as the server gave it; anything else, such as a 502 with an HTML body, becomes
 * AGENT_BRIDGE_HTTP_502. Both carry the status.
 */
function readAnswer(status: number, text: string): unknown {
  if (status < 400) return text === '' ? {} : JSON.parse(text);
  let answer: unknown;
  try {
    answer = JSON.parse(text);
  } catch {}
  const reason = textOf(objectOf(answer).error) ? answer : `AGENT_BRIDGE_HTTP_${status}`;
  throw Object.assign(thrown(reason), { status });
}
