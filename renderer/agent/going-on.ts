// A request that was left when its window closed, or has stopped, is taken up again: with all that it has done, from its last step on.

import type { AgentControllerRun } from '../../config/contracts/agents/controller-runs.ts';
import { isText, objectOf } from '../../config/contracts/json-values.ts';
import { registerExitGuard } from '../persistence/persistence-registry.ts';
import type { AgentPlace } from './agent-place.ts';
import { continuedWith } from './controller/other-provider.ts';
import { wasTakenUp } from './controller/ways-on.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { awaitOrders } from './conversations/runs/awaited-orders.ts';
import { isBegunHere, withoutForeignWords } from './conversations/runs/begun-here.ts';
import { givenUp } from './conversations/runs/forsaken-messages.ts';
import type { UnfinishedRequest } from './conversations/runs/forsaken-work.ts';
import { projectToolAuditRecoveries } from './conversations/runs/tool-audit-recovery.ts';
import { newestAnswer } from './learning/answered-message.ts';
import type { RunningAnswer } from './one-at-a-time.ts';
import { checkpointController } from './page-tools.ts';
import type { RequestValues, VerifiedTurn } from './request-values.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';
import { pageLedger as ledger } from './turns/page-transport.ts';
import { showAgain } from './turns/shown-turn.ts';
import type { Workroom } from './workroom.ts';

/**
 * `verify` carries the restored run further; all else here prepares the run for it and tidies up
 * afterwards.
 */
export interface GoingOnHost {
  readonly place: Pick<AgentPlace, 'showNodes'>;
  readonly room: Workroom;
  readonly conversation: AgentConversationStore;
  readonly values: Pick<RequestValues, 'at' | 'goalPauseReason'>;
  verify(own: RunningAnswer, run: AgentControllerRun, turn: VerifiedTurn): Promise<void>;
}

const GOING_ON = '对话恢复仍在进行，请完成后重试退出。';

export function createGoingOn({ place, room, conversation, values, verify }: GoingOnHost) {
  const { state, backend, forsaken, stoppedRequests, skills, learning, turnOf, wordsOfOthers } = room;
  const { atWork, now } = room.turns;
  const { goalPauseReason } = values;
  const { projectId } = values.at;

  /** What was left when a window closed. */
  async function resume(chosen: ChosenProvider): Promise<void> {
    // Nothing is taken while a request is at work, because taking hands the unfinished one over to
    // this call.
    const left = now() || !forsaken.hasUnfinished() ? undefined : forsaken.takeUnfinished();
    if (!left) return;
    await atWork((work) => workOn(work, left, chosen));
    // Read after the work has ended, so that it finds the answer as it now stands.
    const answered = newestAnswer(conversation.state.getState().conversation?.messages ?? []);
    // It goes on by itself only where its user has begun it: these are his words, unless it had come along and was taken up by him.
    if (answered && !wasTakenUp(left.run))
      learning.learnFrom({ chosen, userText: left.run.userText, ...answered });
  }

  /** What has stopped, since the user says so. */
  async function goOn(chosen: ChosenProvider): Promise<void> {
    // A goal that has a reason to pause stays stopped and can be taken up later; nothing has been
    // taken yet at this point.
    const { stopped } = state.getState();
    // Whatever comes before its next round comes before this one, too.
    if (!stopped || now() || (stopped.way === 'goal' && goalPauseReason())) return;
    // Registered before the first wait, so the window can't be left unnoticed between taking the
    // request and working on it.
    const release = registerExitGuard(GOING_ON);
    try {
      await atWork(async (work) => {
        // Its first step makes it this computer's own.
        const isOwn = await isBegunHere(backend(), projectId, stopped.requestId).catch(() => false);
        // A lookup that failed counts as not begun here. The words are then treated as those of
        // others, which is the stricter case, and this happens before the work starts.
        if (!isOwn) wordsOfOthers.hearRequest();
        // Gives false for another way of stopping, and may give nothing even for this one. In both
        // cases the request is taken from the stopped ones instead.
        const held = stopped.way === 'at-once' && forsaken.takeUnfinished();
        const taken = held
          ? { run: await withoutForeignWords(held.run, checkpointController), receipts: [] }
          : await stoppedRequests.take(stopped, chosen);
        // Passed as taken up, whatever the run itself says, since the user has just asked for it.
        // Nothing happens if there was nothing to take.
        if (taken) await workOn(work, taken, chosen, true);
      });
    } finally {
      // Also reached when the work throws; otherwise the guard would go on holding back the exit.
      release();
    }
  }

  /** With all that it has done, from its last step on. */
  async function workOn(
    work: RunningAnswer,
    { run: left, receipts }: UnfinishedRequest,
    chosen: ChosenProvider,
    isTakenUp = wasTakenUp(left),
  ): Promise<void> {
    const { userText, executionContext = '', requestId } = left;
    const providerPrompt = [userText, executionContext].filter(Boolean).join('\n\n');
    const said = { userText, providerPrompt, isTakenUp };
    // Shown first, because orders still awaited and a failure further down are both written into
    // this answer.
    const shown = showAgain(conversation, requestId, userText);
    state.setState({ isPreparing: false });
    // From here on `run` counts and no longer `left`: it may have been rewritten for the provider
    // now chosen.
    const run = await continuedWith(chosen.provider, left, backend(), checkpointController);
    // The user's full choice, with its settings, fits just its own provider. If the run stayed
    // with another one, that name alone is passed on.
    const own = chosen.provider === run.provider ? chosen : { provider: run.provider };
    const records = { projectId, conversation, ledger, backend };
    // Orders still under way are settled before the run goes on, so it starts with their receipts.
    // The stop signal can end this wait.
    const heard = await awaitOrders(records, receipts, shown, work.stop.signal);
    const turn = await turnOf(work, said, own);
    // The run's own skill comes first, then the one noted in its route. `objectOf` and `isText`
    // are needed because the stored route may hold no usable id.
    const { skillId } = run.creativeSkill ?? objectOf(run.route?.creativeSkill);
    const skill = isText(skillId) ? await skills.instructions(skillId, userText) : '';
    // The old prompt is not reused: the system prompt is built anew for this turn, with the
    // skill's instructions at its end.
    const whole = { ...turn, systemPrompt: turn.systemPrompt + skill, shown, receipts: heard };
    // A failure is shown in the answer and does not go further, so the audit below still runs.
    await verify(work, run, whole).catch((error: unknown) => shown.fail(error, requestId));
    await projectToolAuditRecoveries(conversation, backend().projectAgentRuns);
    // After a stop the canvas is left as the user sees it, even if nodes were changed before.
    if (!work.stop.signal.aborted) place.showNodes(turn.actions.changedNodeIds());
  }

  async function giveUp(): Promise<void> {
    const { stopped } = state.getState();
    if (!stopped) return;
    // `stopped` was read beforehand, as giving up may clear it from the state. If this throws, the
    // messages keep their state.
    await atWork(() => stoppedRequests.giveUp(stopped));
    // One request can have several messages, so all with its id are marked.
    const left = (conversation.state.getState().conversation?.messages ?? []).filter(
      (message) => message.requestId === stopped.requestId,
    );
    for (const { id } of left) conversation.change(id, givenUp);
  }

  return Object.freeze({ resume, goOn, giveUp });
}
