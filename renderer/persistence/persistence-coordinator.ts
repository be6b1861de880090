// The window's side of closing: save everything until nothing changes any more, then say so to the host.
import { failureOf } from '../../config/contracts/failure.ts';
import { humanMessage } from '../../config/contracts/messages/human-message.ts';
import { messageFor } from '../../config/contracts/messages/message-for.ts';
import type {
  WorkspacePersistenceComplete,
  WorkspacePersistencePrepare,
  WorkspacePersistenceReply,
} from '../../config/contracts/window-persistence.ts';
import {
  checkpointDrafts,
  currentPersistenceToken,
  hasExitGuard,
  participantGeneration,
  persistenceParticipants,
  requireUnblocked,
  setPreparationToken,
  yieldToPage,
} from './persistence-registry.ts';

interface Drained {
  /**
   * Above 0 in one of a pass's drains, it makes `settle` save once more.
   */
  waitedFor: number;
  /**
   * Compared between the last two drains of a pass: a difference means that calls were accepted
   * after the second save.
   */
  acceptedRevision: number;
}

export interface WorkspacePersistenceHost {
  reply(reply: WorkspacePersistenceReply): Promise<unknown> | unknown;
  /**
   * Gets the label of the step under way. A failed delivery is logged and does not stop the
   * saving.
   */
  progress?(reply: WorkspacePersistenceReply): Promise<unknown> | unknown;
  flush(): Promise<void>;
  notify(message: string): void;
  /**
   * When true, `notify` is left alone and the host tells the user from the error in the reply.
   */
  hostHandlesFailure: boolean;
  pendingInvocations?(): number;
  /**
   * Its presence changes the pass: with it everything is saved twice between drains, without it
   * once.
   */
  drainAcceptedInvocations?(token: string): Promise<Drained>;
  cancelAcceptedInvocations?(token: string): unknown;
}

const SETTLE_LIMIT = 8000;
const STORING_MS = 1200;
/**
 * The fallback for errors without a text of their own. The first entry also serves where a single
 * string is needed.
 */
const UNCONFIRMED = ['未能确认工作区更改已保存。', 'It is not certain that your changes are saved.'] as const;
const QUEUE = '工作区保存队列';

export function createWorkspacePersistenceCoordinator(host: WorkspacePersistenceHost) {
  // Kept after the run has ended, so `prepare` compares it with the current token before it joins
  // the work.
  let running: { token: string; work: Promise<void> } | null = null;

  async function prepare(message: WorkspacePersistencePrepare): Promise<void> {
    // A malformed message gets no reply at all.
    if (!isPrepareMessage(message)) return;
    const { token } = message;
    if (message.phase === 'inspect') {
      // What can be stored is stored without a question: only the rest could get lost.
      if (isWindowDirty()) await storeWaiting();
      // Asked again after storing, so edits that were written in time no longer count. An
      // inspection sets no token: the input stays open and no participant is cancelled.
      await host.reply({ token, ok: true, dirty: isWindowDirty() });
      return;
    }
    const active = currentPersistenceToken();
    // The same request sent twice shares one run and one reply.
    if (active === token && running?.token === token) return running.work;
    // Another token is refused instead of taking over. This also holds after a successful reply,
    // until `complete` or `dispose` clears the token.
    if (active !== null) {
      await host.reply({ token, ok: false, error: messageFor('window_saving_already', 'zh') });
      return;
    }
    // `run` sets the token before its first await, so a second message already finds this
    // preparation active.
    const work = run(token);
    running = { token, work };
    return work;
  }

  async function run(token: string): Promise<void> {
    setPreparationToken(token);
    try {
      const steps = createSteps(host, token);
      await steps.settle();
      // Marked as awaiting a receipt, because from here on the window waits for the host's
      // `complete`.
      steps.progress('窗口保存回执', true);
      steps.check();
      // The token stays set after this reply, which keeps the input blocked and new exit guards
      // refused until the host decides.
      await host.reply({ token, ok: true });
    } catch (error) {
      // A run that was ended from outside throws as well, in `check`; by then the token is cleared
      // and there is nobody left to answer.
      if (currentPersistenceToken() === token) await fail(token, error);
    }
  }

  async function fail(token: string, error: unknown): Promise<void> {
    console.error('[workspace-persistence] preparation failed', error);
    const text = humanMessage(messageFor(error, 'zh', UNCONFIRMED), UNCONFIRMED[0]);
    // Not awaited: the window takes input again whether or not the host answers.
    void abandonDrain(token);
    // Lifts the input block and calls `cancel` on the participants, before the reply, which may
    // take long or fail.
    setPreparationToken(null);
    if (!host.hostHandlesFailure) host.notify(text);
    try {
      await host.reply({ token, ok: false, error: text, reason: failureOf(error) });
    } catch (undelivered) {
      console.error('[workspace-persistence] reply failed', undelivered);
      if (!host.hostHandlesFailure) host.notify(UNCONFIRMED[0]);
    }
  }

  // Catches everything itself, since its callers do not await it and a rejection would go
  // unhandled.
  async function abandonDrain(token: string): Promise<void> {
    try {
      await host.cancelAcceptedInvocations?.(token);
    } catch (error) {
      console.error('[workspace-persistence] accepted wait cancellation failed', error);
    }
  }

  function end(): void {
    const token = currentPersistenceToken();
    if (token === null) return;
    void abandonDrain(token);
    setPreparationToken(null);
  }

  return Object.freeze({
    prepare,
    complete(message: WorkspacePersistenceComplete): void {
      // A committed close leaves the token in place, so no new work starts in a window that is
      // about to go. A late message for an older token changes nothing.
      if (message.token !== currentPersistenceToken() || message.committed) return;
      end();
      if (!host.hostHandlesFailure && message.error) host.notify(humanMessage(message.error, UNCONFIRMED[0]));
    },
    dispose: end,
  });
}

/** The steps of one preparation; each stops the run when another has taken its place. */
function createSteps(host: WorkspacePersistenceHost, token: string) {
  let lastLabel = '';

  function check(): void {
    // Called after awaits: by then `complete` or `dispose` may have cleared the token, and a run
    // that went on would answer for a preparation that is over.
    if (currentPersistenceToken() !== token) throw new Error('preparation ended');
  }

  function progress(label: string, awaitingReceipt = false): void {
    // Compares the label as it was given, so consecutive participants with the same label cause
    // one message.
    if (!host.progress || label === lastLabel) return;
    lastLabel = label;
    // A label that the host may not show would count as no answer.
    const waitingFor = humanMessage(label, QUEUE);
    const reply = { token, waitingFor, ...(awaitingReceipt && { awaitingReceipt: true as const }) };
    Promise.resolve(host.progress(reply)).catch((error) =>
      console.error('[workspace-persistence] progress delivery failed', error),
    );
  }

  async function saveOnce(): Promise<void> {
    const participants = persistenceParticipants();
    progress('界面草稿提交');
    // Drafts go to their queues first, then the page gets a turn, and the flushes below write what
    // the queues hold by then.
    checkpointDrafts(participants);
    await pause();
    for (const participant of participants) {
      if (!participant.flush) continue;
      progress(participant.label ?? QUEUE);
      // One after the other; a rejection ends the whole preparation and becomes the failure reply.
      await participant.flush();
      check();
    }
    progress('对话和记忆写入');
    // Conversations and memory come last, after the participants have written.
    await host.flush();
    check();
  }

  async function pause(): Promise<void> {
    await yieldToPage();
    check();
    // Asked after each yield, because a blocker may have appeared while other tasks ran.
    requireUnblocked(persistenceParticipants());
  }

  async function drain(): Promise<Drained> {
    progress('已接收的工作区操作');
    const drained = (await host.drainAcceptedInvocations?.(token)) ?? { waitedFor: 0, acceptedRevision: 0 };
    check();
    return drained;
  }

  /** Answers whether anything was still moving while everything was saved. */
  async function savePass(): Promise<boolean> {
    requireUnblocked(persistenceParticipants());
    // Taken before saving: an editor that opens or closes during the pass changes the number, and
    // the pass is repeated.
    const generation = participantGeneration();
    await saveOnce();
    let changed = false;
    if (host.drainAcceptedInvocations) {
      const first = await drain();
      await pause();
      // What the first drain waited for may have produced new edits, so everything is saved again
      // before the next two drains look for more.
      await saveOnce();
      const second = await drain();
      await pause();
      const third = await drain();
      // Waits of 0, 0 and 0 with revisions 4, 5 and 5 count as settled; with 4, 5 and 6 they do
      // not, since a call came in after the second drain.
      changed =
        first.waitedFor + second.waitedFor + third.waitedFor > 0 ||
        second.acceptedRevision !== third.acceptedRevision;
    } else {
      await pause();
    }
    return changed || generation !== participantGeneration();
  }

  async function settle(): Promise<void> {
    // Runs once per preparation, before the clock starts; the passes repeat checkpoints and
    // flushes but not this.
    for (const participant of persistenceParticipants()) {
      if (!participant.prepare) continue;
      progress(participant.label ?? '工作区草稿处理');
      await participant.prepare();
      check();
    }
    const deadline = performance.now() + SETTLE_LIMIT;
    while (await savePass()) {
      const left = deadline - performance.now();
      // Tested between passes: a pass that is under way is not cut short by the limit.
      if (left <= 0) throw new Error('window_save_unsettled');
      // With 30 ms left it waits 30 instead of 80, so the pause itself does not overrun the
      // deadline.
      await new Promise((resolve) => setTimeout(resolve, Math.min(80, left)));
      check();
    }
    // The last look, after a pass in which nothing moved: a call still pending turns the result
    // into a refusal.
    if (host.pendingInvocations?.()) throw new Error('window_calls_pending');
  }

  return { settle, progress, check };
}

/** Within the time that the host gives a page to answer. */
async function storeWaiting(): Promise<void> {
  const work = async () => {
    // Participants without `dirty` are passed over here, even when their blocker makes the window
    // count as dirty.
    for (const { dirty, flush } of persistenceParticipants()) if (dirty?.()) await flush?.();
  };
  const late = new Promise((resolve) => setTimeout(resolve, STORING_MS));
  // Neither a failure nor the timeout is reported; the check for dirt that follows speaks for
  // both. Work that is late goes on in the background.
  await Promise.race([work().catch(() => {}), late]);
}

function isWindowDirty(): boolean {
  if (hasExitGuard()) return true;
  return persistenceParticipants().some((participant) => {
    try {
      // The blocker stands in for `dirty` where a participant has none.
      return participant.dirty ? participant.dirty() : Boolean(participant.blocker?.());
    } catch {
      // Who can't answer counts as unsaved, so the host does not take the window for saved by
      // mistake.
      return true;
    }
  });
}

function isPrepareMessage(message: WorkspacePersistencePrepare): boolean {
  return (
    typeof message?.token === 'string' &&
    message.token !== '' &&
    Number.isInteger(message.windowId) &&
    (message.reason === 'window-close' || message.reason === 'app-quit')
  );
}
