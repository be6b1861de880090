// The routes to files and commands of this machine. What gives agents more room needs the grant that only the desktop host has,
// and a command needs the user's rules or his word.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { workspaceCommandApproval } from '../config/contracts/agents/workspace-command-approval.ts';
import { failure, failureOf, messageOf, refusal } from '../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject, objectOf, textOf } from '../config/contracts/json-values.ts';
import {
  createWorkspaceCommandDecisionAuthority,
  permissionAuditFacts,
} from '../local-backend/workspace-access/command-decisions.ts';
import type { WorkspaceInvocationAuthority } from '../local-backend/workspace-access/invocations.ts';
import type { WorkspacePermissionAudit } from '../local-backend/workspace-access/permission-audit.ts';
import type {
  Workspace,
  WorkspaceFileAuthority,
} from '../local-backend/workspace-access/workspace-file-authority.ts';
import { refusedFor } from '../local-backend/workspace-access/workspace-paths.ts';
import { json } from './json-answer.ts';
import { readBody } from './read-body.ts';

/**
 * Call `answer` only for a request that `claims` took: it looks handlers up without a fallback, so
 * any other path ends in a failure answer and not in a "not found".
 */
export interface WorkspaceRoutes {
  claims(method: string, path: string, isExact: boolean): boolean;
  answer(req: IncomingMessage, res: ServerResponse, path: string): Promise<void>;
}

export interface WorkspaceRouteServices {
  workspaceFiles: WorkspaceFileAuthority;
  workspaceInvocations: WorkspaceInvocationAuthority;
  permissionAudit: WorkspacePermissionAudit;
  readAction(projectId: string, actionId: string): Promise<unknown>;
  /** Whether a request shows the user's consent. */
  authorizeGrant(req: IncomingMessage): boolean;
}

/**
 * `answerTo` calls reads and changes without a signal, so only commands can learn that the caller
 * has gone.
 */
type Operation = (workspace: Workspace, body: JsonObject, signal?: AbortSignal) => unknown;

/** The member of the answer, and what it holds. */
const READS: Readonly<Record<string, [member: string, operation: Operation]>> = {
  '/workspace/read': ['file', (workspace, body) => workspace.read(body)],
  '/workspace/list': ['listing', (workspace, body) => workspace.list(body)],
  '/workspace/search': ['search', (workspace, body) => workspace.search(body)],
  '/workspace/stat': ['entry', (workspace, body) => workspace.stat(body)],
  '/workspace/read-binary': ['binary', (workspace, body) => workspace.readBinary(body)],
  '/workspace/runs-unasked': ['runsUnasked', (workspace, body) => workspace.runsUnasked(body)],
  '/workspace/started-with': ['files', (workspace, body) => workspace.startedWith(body)],
  '/workspace/remove/preview': ['plan', (workspace, body) => workspace.previewRemove(body)],
  '/workspace/shell/read': ['read', (workspace, body) => workspace.shellRead(body)],
};
/**
 * Same shape as `READS`, but `answerTo` runs these through `workspaceInvocations`. It looks in
 * `READS` first, so a path belongs in one table only.
 */
const CHANGES: typeof READS = {
  '/workspace/write': ['file', (workspace, body) => workspace.write(body)],
  '/workspace/apply-patch': ['file', (workspace, body) => workspace.applyPatch(body)],
  '/workspace/mkdir': ['entry', (workspace, body) => workspace.mkdir(body)],
  '/workspace/move': ['entry', (workspace, body) => workspace.move(body)],
  '/workspace/shell/kill': ['kill', (workspace, body) => workspace.shellKill(body)],
};
/**
 * Each path here must also be a route in `workspaceCommandApproval`, since `runCommand` takes the
 * method from there. The fixed `true` is given because `runCommand` has settled the permission by
 * then. In `remove`, `approved` stands behind the spread, so that the request's own value can't
 * replace it.
 */
const COMMANDS: typeof READS = {
  '/workspace/run-command': [
    'command',
    (workspace, body, signal) => workspace.runCommand(body, true, signal),
  ],
  '/workspace/remove': ['entry', (workspace, body) => workspace.remove({ ...body, approved: true })],
  '/workspace/shell': ['command', (workspace, body, signal) => workspace.shell(body, true, signal)],
  '/workspace/shell/open': ['session', (workspace, body) => workspace.shellOpen(body, true)],
  '/workspace/shell/write': ['write', (workspace, body) => workspace.shellWrite(body)],
};
/**
 * Turns the contract round, from method and route to route and method. If two methods shared a
 * route, the later one would win.
 */
const METHODS = new Map<string, string>(
  Object.entries(workspaceCommandApproval).map(([method, route]) => [route, method]),
);

/** Its code is the workspace's own, or none that a caller could rely on. */
export function workspaceFailure(error: unknown): JsonObject {
  const { code } = failureOf(error);
  // A code such as `ENOENT` goes out as `WORKSPACE_OPERATION_FAILED`, while
  // `WORKSPACE_PERMISSION_DENIED` stays as it is. The message is passed on in both cases.
  const isOwn = /^WORKSPACE_[A-Z0-9_]+$/.test(code);
  return { ...refusal(error), error: messageOf(error), code: isOwn ? code : 'WORKSPACE_OPERATION_FAILED' };
}

export function createWorkspaceRoutes(services: WorkspaceRouteServices): WorkspaceRoutes {
  const { workspaceFiles, workspaceInvocations, permissionAudit, readAction, authorizeGrant } = services;
  const decisions = createWorkspaceCommandDecisionAuthority({
    files: workspaceFiles,
    readAction,
    audit: permissionAudit,
  });
  // Names whom a decision and its audit entry concern. Only the project has a fallback, 'default'.
  const identityOf = ({ projectId, actionId, method }: JsonObject) => ({
    projectId: textOf(projectId) || 'default',
    actionId: textOf(actionId),
    method: textOf(method),
  });

  // Answers to GET, worked out anew for each request. `/workspace/authorization` is also in
  // `consents`: GET shows it, POST changes it.
  const views: Readonly<Record<string, () => JsonObject>> = {
    '/workspace/roots'() {
      // Picked one by one, so that a new member of the authorization doesn't appear in this answer
      // by itself.
      const { projectRoot, comfyRoot, authorizedRoots, fullAccess } = workspaceFiles.authorization();
      return { projectRoot, comfyRoot, authorizedRoots, fullAccess };
    },
    '/workspace/authorization': () => ({ authorization: workspaceFiles.authorization() }),
    '/workspace/permissions/audit': () => ({ audit: permissionAudit.recent() }),
  };
  /** Only the user's own hand gives more room. */
  const consents: Readonly<Record<string, (body: JsonObject) => JsonObject | Promise<JsonObject>>> = {
    '/workspace/authorization': (body) => ({
      authorization: workspaceFiles.updateAuthorization(body, {
        source: body.origin === 'chat-menu' ? 'chat-menu' : 'settings',
      }),
    }),
    '/workspace/permissions/reply': (body) => {
      const { projectId, actionId } = identityOf(body);
      return decisions.reply(projectId, actionId, body.decision);
    },
    '/workspace/permissions/desktop-reject': (body) =>
      decisions.rejectDesktop(identityOf(body), objectOf(body.params)),
  };
  // `Object.hasOwn` keeps inherited names such as `constructor` from passing as routes. The check
  // is named apart because `answerTo` handles it outside the tables.
  const isPost = (path: string) =>
    [READS, CHANGES, COMMANDS, consents].some((table) => Object.hasOwn(table, path)) ||
    path === '/workspace/permissions/check';

  /** On behalf of the host, which has asked the user itself where the rules say so. */
  async function desktopPermission(
    identity: ReturnType<typeof identityOf>,
    body: JsonObject,
  ): Promise<JsonObject> {
    // The rules are asked even though the host has the grant: its word can settle an "ask", but
    // not lift a "deny".
    const decision = await decisions.check(identity.projectId, identity.method, body);
    const facts = { ...permissionAuditFacts(decision), channel: 'desktop' };
    const answer = body.desktopDecision === 'once' ? 'once' : 'automatic';
    // With "allow" it goes ahead, whatever the host said. With "ask" it needs `desktopDecision:
    // 'once'`; without that it ends as `WORKSPACE_PERMISSION_REQUIRED`. With "deny" even 'once'
    // ends as `WORKSPACE_PERMISSION_DENIED`.
    if (decision.effect === 'allow' || (decision.effect === 'ask' && answer === 'once')) {
      if (decision.unreadDigest) workspaceFiles.workspaceOf(identity.projectId).noteRead(body);
      return { ...facts, decision: answer };
    }
    // Recorded before the throw, since `runCommand` writes its own entries only after a permission
    // was given.
    permissionAudit.record('dispatch-denied', { ...identity, ...facts });
    const code = decision.effect === 'deny' ? 'WORKSPACE_PERMISSION_DENIED' : 'WORKSPACE_PERMISSION_REQUIRED';
    throw refusedFor(code, 'workspace_policy_differs');
  }

  // Nothing is judged or run here directly: `carryOut` holds permission, audit entry, run and
  // result in this order, and `workspaceInvocations` gets it to call.
  function runCommand(
    path: string,
    given: JsonObject,
    hasGrant: boolean,
    gone: AbortSignal,
  ): Promise<unknown> {
    // It is judged in the same place in which it runs.
    const body: JsonObject = { ...given, projectId: given.projectId ?? 'default' };
    const method = METHODS.get(path)!;
    const carryOut = async (signal: AbortSignal) => {
      // A command has no action of its own in the body, so its invocation id stands in that place
      // in the audit.
      const identity = identityOf({ ...body, actionId: body.invocationId, method });
      // Without the grant, `answer` has let the request through only because it claims a
      // permission; `authorize` is where that claim is put to the decisions.
      const permission = hasGrant
        ? await desktopPermission(identity, body)
        : await decisions.authorize(method, body);
      // Written before the command starts and outside any `try`: if this entry can't be made, the
      // command doesn't run. Its id ties the later result to it.
      const { id: authorizationId } = permissionAudit.record('dispatch-authorized', {
        ...identity,
        ...permission,
      });
      const told = (status: string, exitCode?: unknown) => {
        // An exit code of 0 is kept, as the test is for a finite number and not for truth.
        // Anything else leaves the member out.
        const facts = { ...identity, authorizationId, status, ...(isFiniteNumber(exitCode) && { exitCode }) };
        try {
          permissionAudit.record('dispatch-result', facts);
        } catch {
          // It has run: its own outcome counts.
        }
      };
      try {
        const answer = await workspaceFiles.withProject(body.projectId, (workspace) =>
          COMMANDS[path]![1](workspace, body, signal),
        );
        told('returned', objectOf(answer).exitCode);
        return answer;
      } catch (error) {
        // The failure is noted and thrown on, so that the caller still gets the command's own
        // error.
        told('failed');
        throw error;
      }
    };
    // `commandMethod` comes last, so that it is the method of the route and not one from the
    // request.
    return workspaceInvocations.run({ ...body, commandMethod: method }, carryOut, gone);
  }

  async function answerTo(
    path: string,
    body: JsonObject,
    hasGrant: boolean,
    gone: AbortSignal,
  ): Promise<JsonObject> {
    if (Object.hasOwn(consents, path)) return consents[path]!(body);
    if (path === '/workspace/permissions/check') {
      return { permission: await decisions.assess(identityOf(body), objectOf(body.params)) };
    }
    if (Object.hasOwn(COMMANDS, path))
      return { [COMMANDS[path]![0]]: await runCommand(path, body, hasGrant, gone) };
    const [member, operation] = (READS[path] ?? CHANGES[path])!;
    // Being `async`, it turns an error thrown at once into a rejection, as for one that comes
    // later.
    const run = async () =>
      workspaceFiles.withProject(body.projectId, (workspace) => operation(workspace, body));
    // The table's first entry names the member: `/workspace/stat` gives `{ entry: … }`, which
    // `answer` puts beside `ok: true`.
    return { [member]: await (Object.hasOwn(CHANGES, path) ? workspaceInvocations.run(body, run) : run()) };
  }

  return Object.freeze({
    claims: (method: string, path: string, isExact: boolean) =>
      isExact && (method === 'GET' ? Object.hasOwn(views, path) : method === 'POST' && isPost(path)),
    async answer(req: IncomingMessage, res: ServerResponse, path: string) {
      if (req.method === 'GET') {
        try {
          return json(res, 200, { ok: true, ...views[path]!() });
        } catch (error) {
          // A failed GET has status 400, but a POST that fails while it is carried out has 200, so
          // its caller must look into the body.
          return json(res, 400, workspaceFailure(error));
        }
      }
      const hasGrant = authorizeGrant(req);
      // Refused before the body is read, so that nothing in it can matter.
      if (!hasGrant && Object.hasOwn(consents, path)) {
        return json(res, 403, workspaceFailure(failure('WORKSPACE_USER_CONSENT_REQUIRED')));
      }
      try {
        const body = objectOf(JSON.parse(await readBody(req)));
        // Only the value `true` counts; the text 'true' or 1 is refused here. Passing is no
        // permission yet, as `runCommand` still asks for one.
        if (Object.hasOwn(COMMANDS, path) && !hasGrant && body.permissionExecution !== true) {
          const unapproved = refusedFor(
            'WORKSPACE_COMMAND_APPROVAL_REQUIRED',
            'workspace_command_unapproved',
          );
          return json(res, 403, workspaceFailure(unapproved));
        }
        const gone = new AbortController();
        // 'close' also comes after a whole answer. Only when the answer wasn't finished has the
        // caller gone, and then the command is told to stop.
        res.once('close', () => res.writableFinished || gone.abort());
        json(res, 200, { ok: true, ...(await answerTo(path, body, hasGrant, gone.signal)) });
      } catch (error) {
        json(res, 200, workspaceFailure(error));
      }
    },
  });
}
