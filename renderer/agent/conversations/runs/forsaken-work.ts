// What a window had under way in a conversation when it closed: nobody sends or does it again. Unless another window is at work
// there: then it is neither forsaken nor ours.
import { ADAPTATION_RUN_PREFIX } from '../../../../config/contracts/agents/adaptation-identity.ts';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { settleForsakenActions } from '../../actions/forsaken-actions.ts';
import { lostOutcomes } from '../../actions/lost-outcomes.ts';
import type { ToolReceipt } from '../../actions/tool-receipt.ts';
import { createRunLog } from '../../controller/run-log.ts';
import { isPausedGoal, wasStopped } from '../../controller/ways-on.ts';
import type { CheckpointController } from '../../journal/controller-checkpoints.ts';
import type { ProviderRequestLedger } from '../../journal/provider-request-ledger.ts';
import type { ConversationLock } from '../conversation-lock.ts';
import type { AgentConversationStore } from '../conversation-store.ts';
import { isBegunHere } from './begun-here.ts';
import { collapseDuplicatedStreamedAnswers } from './final-answers.ts';
import { givenUp, isUnderWay, settledMessage } from './forsaken-messages.ts';
import { isBehind, projectControllerRun } from './run-messages.ts';
import { projectAgentControllerRunPreview } from './run-preview.ts';

export interface ForsakenWorkHost {
  projectId: string;
  conversation: AgentConversationStore;
  lock: ConversationLock;
  ledger: ProviderRequestLedger;
  backend(): LocalBackend;
  readonly checkpointController: CheckpointController;
  /** Ends what its provider may still be at. */
  cancelProvider(requestId: string, projectId: string): Promise<unknown>;
}

/** A request that can go on where it was left. */
export interface UnfinishedRequest {
  readonly run: AgentControllerRun;
  /** How its actions ended that were under way. */
  readonly receipts: readonly ToolReceipt[];
}

export interface ForsakenWork {
  hasUnfinished(): boolean;
  /** One that wasn't begun here: it came along with the project, or from a phone, and waits for a word of the user. */
  held(): AgentControllerRun | undefined;
  /** Whoever takes it has it alone. */
  takeUnfinished(): UnfinishedRequest | undefined;
  /** The user has something else to say, and nobody has taken it up. */
  giveUpUnfinished(): Promise<void>;
  /** Whether the conversation is ours to work on. */
  settle(): Promise<boolean>;
  /** For who holds the conversation already. What couldn't be read or written before is tried again. */
  settleRest(): Promise<void>;
}

const INTERRUPTED = 'AGENT_ANSWER_INTERRUPTED';
const RESTORED = 'controller restored while provider request was still unsettled';

export function createForsakenWork(host: ForsakenWorkHost): ForsakenWork {
  const { projectId, conversation, lock, ledger, backend } = host;
  let isSettled = false;
  let unfinished: UnfinishedRequest | undefined;
  let isHeld = false;

  const messagesNow = () => conversation.state.getState().conversation?.messages ?? [];
  const readRecords = () =>
    ledger
      .underWay(projectId, conversation.id, (run) => isBehind(messagesNow(), run))
      .then(
        // A goal that pauses is neither left nor at work.
        (records) => ({ ...records, controllers: records.controllers.filter((run) => !isPausedGoal(run)) }),
        () => undefined,
      );

  /** The oldest first. */
  function untold(records: Awaited<ReturnType<typeof readRecords>>): AgentControllerRun[] {
    const runs = [...(records?.controllers ?? []), ...(records?.ended ?? [])];
    const continued = new Set(runs.map(({ continuedFrom }) => continuedFrom?.requestId));
    return runs
      .filter((run) => !continued.has(run.requestId) && isBehind(messagesNow(), run))
      .sort((one, other) => (one.events[0]?.at ?? 0) - (other.events[0]?.at ?? 0));
  }

  async function settleNow(): Promise<void> {
    const records = await readRecords();
    // Work that the workspace has begun is never taken up by itself.
    const [run] = (records?.controllers ?? []).filter(
      ({ requestId }) => !requestId.startsWith(ADAPTATION_RUN_PREFIX),
    );
    const isOwn = run && (await isBegunHere(backend(), projectId, run.requestId).catch(() => false));
    isHeld = run !== undefined && !isOwn;
    // What the project has kept of a request is shown, whatever its window could still write down.
    for (const kept of untold(records)) {
      const preview = projectAgentControllerRunPreview(kept);
      conversation.mutateMessages((messages) => projectControllerRun(messages, preview));
    }
    const isLeft = ({ requestId }: { requestId?: string }) =>
      run !== undefined && requestId === run.requestId;
    const said = messagesNow().flatMap(
      (message) => (isUnderWay(message) && !isLeft(message) && message.requestId) || [],
    );
    // A request that goes on asks anew: nobody would hear the answer to what it had asked before.
    for (const requestId of run ? (records?.requestIds ?? []) : [])
      await host.cancelProvider(requestId, projectId).catch(() => {});
    for (const requestId of new Set([...said, ...(records?.requestIds ?? [])])) {
      const reason = run ? RESTORED : INTERRUPTED;
      await ledger.markUnknownIfUnsettled(requestId, reason, projectId).catch(() => {});
    }
    const outcomes =
      records && (await settleForsakenActions(ledger, backend(), records.actions).catch(() => undefined));
    // Some had ended, and only their request never heard of it.
    const untoldOnes = run && (await lostOutcomes(ledger, backend(), run).catch(() => undefined));
    const left = outcomes?.filter(isLeft) ?? [];
    // The window may have closed between an order and the word in its record that it was begun.
    const ordered = left.filter(
      ({ isUnderWay, actionId }) => isUnderWay && !untoldOnes?.some((known) => known.actionId === actionId),
    );
    if (run) unfinished = { run, receipts: untoldOnes ? [...untoldOnes, ...ordered] : left };
    for (const message of messagesNow()) {
      // What belongs to a request that goes on is settled with it.
      const isOfRun = message.kind !== 'tool' && message.status !== 'accepting';
      if (run && !isHeld && isOfRun && (isLeft(message) || message.kind === 'question')) continue;
      const settled = settledMessage(message, outcomes ?? []);
      if (settled !== message) conversation.change(message.id, () => settled);
    }
    isSettled = outcomes !== undefined;
    if (run && wasStopped(run)) await giveUpUnfinished();
  }

  function takeUnfinished(): UnfinishedRequest | undefined {
    const taken = unfinished;
    unfinished = undefined;
    return taken;
  }

  async function giveUpUnfinished(): Promise<void> {
    const left = takeUnfinished();
    if (!left) return;
    await createRunLog(left.run, host.checkpointController).event('run.cancelled', undefined, {
      status: 'cancelled',
    });
    const { requestId } = left.run;
    const own = messagesNow().filter((message) => isUnderWay(message) || message.requestId === requestId);
    for (const { id } of own) conversation.change(id, givenUp);
  }

  return Object.freeze({
    hasUnfinished: () => unfinished !== undefined && !isHeld,
    held: () => (isHeld ? unfinished?.run : undefined),
    takeUnfinished,
    giveUpUnfinished,
    async settle() {
      const records = await readRecords();
      const completed = new Set(records?.completedIds);
      conversation.mutateMessages((messages) => collapseDuplicatedStreamedAnswers(messages, completed));
      isSettled =
        records !== undefined &&
        records.requestIds.length + records.actions.length + records.controllers.length === 0 &&
        untold(records).length === 0;
      if (isSettled && !messagesNow().some(isUnderWay)) return true;
      const release = await lock.take();
      await (release && settleNow().finally(release));
      return release !== undefined;
    },
    async settleRest() {
      const last = messagesNow().findLastIndex(({ role, parentId }) => role === 'user' && !parentId);
      const isOpen = messagesNow()
        .slice(last + 1)
        .some(({ status }) => status === 'outcome-unknown');
      if (!isSettled || isOpen) await settleNow();
    },
  });
}
