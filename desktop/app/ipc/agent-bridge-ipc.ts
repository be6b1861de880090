/*
 * The channels through which a workspace page reaches what agents may do on this machine. Whatever gives them more room
 * is asked in a window of the host's own, out of reach of the page that asks for it.
 */

import { workspaceCommandApproval } from '../../../config/contracts/agents/workspace-command-approval.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { AppWindow, Dialogs, IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
import { commandDetail, type Said, wideningOf } from '../agent-consent-texts.ts';
import { saidOver } from '../dialog-texts.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';

export interface AgentBridgeIpcCollaborators {
  /** The persistence-aware one. */
  ipc: Pick<IpcRegistry, 'handle'>;
  dialogs: Pick<Dialogs, 'message'>;
  /**
   * Looked into at each call, so windows that open or close later are taken into account.
   */
  windows: ReadonlySet<AppWindow>;
  requests: AgentBridgeRequestAuthority;
}

/**
 * Turns the table of methods and their routes around, since the page names a route. A route that
 * is not in it cannot be approved.
 */
const METHOD_BY_ROUTE = new Map(
  Object.entries(workspaceCommandApproval).map(([method, route]) => [route, method]),
);
const REPLIES: readonly unknown[] = ['once', 'always', 'reject'];

export function registerDesktopAgentBridgeIpc(collaborators: AgentBridgeIpcCollaborators): void {
  const { ipc, dialogs, windows, requests } = collaborators;
  // End of the queue of authorization changes; it never rejects.
  let lastChange: Promise<unknown> = Promise.resolve();

  // Checked when a call comes in and again after each wait for the user, as the window may have
  // closed in the meantime.
  const assertWorkspace = ({ window }: Sender) => {
    if (!window || window.destroyed || !windows.has(window)) {
      throw new Error('AGENT_BRIDGE_WORKSPACE_WINDOW_REQUIRED');
    }
  };
  const saidTo =
    (window: AppWindow): Said =>
    (...sentence) =>
      saidOver(window, sentence);
  /** Refusing is what Enter and closing the box do. */
  const isConfirmed = async (
    window: AppWindow,
    confirm: string,
    texts: { title: string; message: string; detail: string },
  ) =>
    (await dialogs.message(window, {
      type: 'warning',
      ...texts,
      buttons: [confirm, saidTo(window)('取消', 'Cancel')],
      defaultId: 1,
      cancelId: 1,
    })) === 0;

  // Asks the rules first and the user only if these neither allow nor deny. With "allow" the
  // command runs at once as "automatic"; after the user's consent it runs as "once".
  async function approveCommand(sender: Sender, payload: unknown): Promise<unknown> {
    const { pathname, body } = objectOf(payload);
    const method = METHOD_BY_ROUTE.get(pathname as never);
    if (!method || !isObject(body)) throw new Error('WORKSPACE_COMMAND_APPROVAL_INVALID');
    const route = String(pathname);
    // The same target is used for both inspections and for the refusal, so all of them speak of
    // one request. An empty project counts as "default".
    const target = {
      method,
      projectId: body.projectId || 'default',
      actionId: body.invocationId,
      params: body,
    };
    const look = async () => objectOf(await requests.inspectWorkspacePermission(target));
    const { effect, reason, unread, unreadDigest } = await look();
    if (effect === 'deny') throw failure('WORKSPACE_COMMAND_DENIED', reason ? { text: String(reason) } : {});
    if (effect !== 'allow') {
      const said = saidTo(sender.window);
      const texts = {
        title: said('Agent 本机命令', 'Agent on this computer'),
        message: said('批准这一次本机操作？', 'Let the agent do this once on your computer?'),
        detail: commandDetail(route, body, said, listOf(unread)),
      };
      if (!(await isConfirmed(sender.window, said('批准', 'Allow once'), texts))) {
        // The server hears of the refusal before the page does; if telling it fails, the page gets
        // that error instead.
        await requests.rejectDesktopWorkspacePermission(target);
        throw failure('WORKSPACE_COMMAND_NOT_APPROVED');
      }
      // The files may have changed while the question stood open. Consent given to digest "1" does
      // not hold for digest "2", and the page has to ask again.
      if ((await look()).unreadDigest !== unreadDigest) throw failure('WORKSPACE_PERMISSION_REQUEST_CHANGED');
    }
    assertWorkspace(sender);
    const desktopDecision = effect === 'allow' ? 'automatic' : 'once';
    // The decision comes after the body, so a field of that name sent by the page is overwritten.
    return requests.invokeApprovedWorkspaceCommand(route, { ...body, desktopDecision });
  }

  // Compares the wanted state with the one the server has now. Only what widens it is shown to the
  // user; a change without widening is applied without a question.
  async function changeAuthorization(sender: Sender, change: unknown): Promise<unknown> {
    assertWorkspace(sender);
    if (!isChange(change)) throw new Error('WORKSPACE_AUTHORIZATION_INVALID');
    const current = objectOf(objectOf(await requests.invoke('/workspace/authorization')).authorization);
    const said = saidTo(sender.window);
    const widening = wideningOf(current, change, said);
    const title = said('Fabrio本机访问', 'Access to this computer');
    if (widening && !(await isConfirmed(sender.window, said('允许', 'Allow'), { title, ...widening }))) {
      throw failure('WORKSPACE_ACCESS_UNCHANGED');
    }
    assertWorkspace(sender);
    // Unless the page names a digest of its own, the grant carries that of the state compared
    // above, so it says which policy the consent was based on.
    const expectedPolicyDigest = change.expectedPolicyDigest ?? current.policyDigest;
    const answer = objectOf(await requests.applyWorkspaceGrant({ ...change, expectedPolicyDigest }));
    if (!answer.ok || !answer.authorization) {
      // An answer that brings its own error is passed on as that; otherwise a general code stands
      // in.
      throw thrown(answer.error ? answer : 'WORKSPACE_AUTHORIZATION_WRITE_FAILED');
    }
    return answer.authorization;
  }

  // The check runs inside the async function, so a foreign window gets a rejected promise like any
  // other failure.
  const handle = (channel: string, handler: (sender: Sender, payload: unknown) => Promise<unknown>) =>
    ipc.handle(channel, async (sender, payload) => {
      assertWorkspace(sender);
      return handler(sender, payload);
    });
  handle(CHANNELS.getAgentBridgeSessionToken, () => requests.getSessionToken());
  handle(CHANNELS.approveWorkspaceCommand, approveCommand);
  handle(CHANNELS.replyAgentWorkspacePermission, async (_sender, payload) => {
    const { decision, projectId, actionId } = objectOf(payload);
    // Both ids must be strings, and the decision one of the three replies exactly; nothing is
    // converted.
    if (!REPLIES.includes(decision) || typeof projectId !== 'string' || typeof actionId !== 'string') {
      throw new Error('WORKSPACE_PERMISSION_REPLY_INVALID');
    }
    return requests.replyWorkspacePermission({ decision, projectId, actionId });
  });
  handle(CHANNELS.updateAgentWorkspaceAuthorization, (sender, change) => {
    // One at a time, so that each is compared with what the one before it has left.
    const changed = lastChange.then(() => changeAuthorization(sender, change));
    // Swallows the failure for the queue alone, so that a cancelled change does not block the
    // next; the page still gets the rejection through the promise returned.
    lastChange = changed.catch(() => {});
    return changed;
  });
}

/**
 * Checks the two fields that a change must always bring. An empty list of folders passes, which is
 * how all of them are taken away.
 */
function isChange(value: unknown): value is JsonObject & { fullAccess: boolean; authorizedRoots: string[] } {
  return (
    isObject(value) &&
    typeof value.fullAccess === 'boolean' &&
    Array.isArray(value.authorizedRoots) &&
    value.authorizedRoots.every((root) => typeof root === 'string')
  );
}
