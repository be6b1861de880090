// A message that is answered at once: talk, and what is only looked up. Nobody judges its answer, and its record lasts as long as that
// takes. Where its model would change something, it is handed over before that is done: work has a record that outlives its window.

import { isChange } from '../../../config/contracts/agents/agent-tools.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type {
  DispatchBudgetPolicy,
  ProviderToolResult,
} from '../../../config/contracts/agents/run-request.ts';
import { agentSteeringAuthoredText } from '../../../config/contracts/agents/steering.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { finalAnswerDisplayText } from '../answers/answer-text.ts';
import { appendMediaResultLinks, mediaResultLinks } from '../answers/media-result-links.ts';
import { mediaNamedIn } from '../conversations/message-preparation.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { AnsweredMessage } from '../learning/learning.ts';
import type { AgentSkillHost } from '../skills/skill-host.ts';
import type { TurnRequest } from '../turns/agent-transport.ts';
import { type AgentController, createAgentController } from './controller.ts';
import type { AddedContext, AnsweredAtOnce, ControllerHost } from './controller-host.ts';
import { type NewRequest, newControllerRun } from './new-request.ts';
import type { Call } from './next-step.ts';
import { NO_TEXT } from './request-end.ts';
import { createRunLog } from './run-log.ts';
import { shownEnd } from './shown-end.ts';
import type { ControllerSteeringInput, SteeringTarget } from './steering.ts';

type OfEngine =
  | 'chosen'
  | 'systemPrompt'
  | 'texts'
  | 'transport'
  | 'actions'
  | 'tools'
  | 'shown'
  | 'questions'
  | 'signal'
  | 'onRequestId';

/** Whoever has no conversation of his own to answer in needs no more than this. */
export interface PlainWork extends Pick<ControllerHost, OfEngine> {
  /** As its model reads the message. */
  readonly prompt: string;
  readonly place: NewRequest['place'];
  readonly userText: string;
  /** What it may cost at most. */
  readonly policy?: DispatchBudgetPolicy;
  /** The request that has begun it, and pays for it. */
  readonly paidBy?: { readonly rootRequestId: string; readonly rootThreadKey: string };
  readonly ledger: Pick<ProviderRequestLedger, 'beginNativeInlineAction'>;
  /** What there is to see of the media that the message names. */
  seen?(): Promise<readonly ProviderToolResult[]>;
  belongingTo: AnsweredAtOnce['belongingTo'];
  readonly isWork?: AnsweredAtOnce['isWork'];
  /** What was said is in the project. */
  saved(): Promise<unknown>;
}

export interface PlainHost extends Omit<PlainWork, 'belongingTo' | 'isWork'> {
  /** The skill that it is a job for. */
  readonly skillId: string | undefined;
  readonly skills: Pick<AgentSkillHost, 'skillFor'>;
  backend(): LocalBackend;
  learn(message: AnsweredMessage): void;
}

export interface PlainRequest extends SteeringTarget {
  /** Settles when it has ended, and reads so; with its record where it is work, and nothing of that is done yet. */
  readonly ended: Promise<AgentControllerRun | undefined>;
}

const NO_TEXT_AFTER_FAILURE =
  '工具执行未全部完成，并且模型没有返回正文说明。请展开上方执行结果查看失败原因。';

export function createPlainController(host: PlainWork): AgentController {
  const { place, userText, policy, saved, belongingTo, isWork, paidBy, prompt } = host;
  const { chosen, systemPrompt, texts, transport, actions, tools, shown, questions, signal } = host;
  const { provider, model } = chosen;
  const { projectId, threadKey } = place;
  const keep: CheckpointController = async ({ sequence, events }) => {
    // It has no record in the project: what was added is kept where it was said.
    if (events.at(-1)?.type.startsWith('user.steering.')) await saved();
    return { ok: true, projectId, sequence };
  };
  const begun = newControllerRun({ place, text: userText, context: '' }, provider, texts, policy);
  const log = createRunLog({ ...begun, requestId: shown.answerId, stage: 'executor' }, keep);
  /** Of the provider, which has one for each turn; the first one is what all others are counted with. */
  let requestId = '';
  let rootRequestId = paidBy?.rootRequestId;

  function asked(request: TurnRequest): TurnRequest {
    const { tools: offered = [], budget, onEvent, answerCall } = request;
    shown.offer({ provider, ...(model && { model }), methods: offered.map(({ method }) => method) });
    const { rootRequestId: _, ...uncounted } = budget ?? {};
    const counted = rootRequestId === undefined ? uncounted : { ...uncounted, ...paidBy, rootRequestId };
    return {
      ...request,
      ...(budget && { budget: { ...counted, policy: budget.policy } }),
      onRequestId(id) {
        requestId = id;
        rootRequestId ??= id;
        shown.change({ requestId: id });
        host.onRequestId(id);
      },
      onEvent(event) {
        if (event.requestId === requestId) onEvent?.(event);
      },
      async answerCall(call, stillWaits) {
        const { callId, method } = call;
        const inline = { projectId, requestId, callId, threadKey, provider, method };
        // Its request still runs, and may act all the same.
        const letGo = host.ledger.beginNativeInlineAction(inline);
        return answerCall!(call, stillWaits).finally(letGo);
      },
    };
  }

  let seen = host.seen;
  /** With its first words; what is named later comes with the words that name it. */
  async function media() {
    const results = (await seen?.()) ?? [];
    seen = undefined;
    return { results, receipts: [] };
  }

  return createAgentController({
    ...{ chosen, systemPrompt, texts, transport, actions, tools, shown, questions, signal, log, media },
    atOnce: { prompt, belongingTo, ...(isWork && { isWork }), asked, requestId: () => requestId },
    onRequestId: host.onRequestId,
    goalPauseReason: () => undefined,
    isUnchangedSince: async () => false,
    onHeard: shown.heard,
  });
}

export function answerAtOnce(host: PlainHost): PlainRequest {
  const { place, userText, chosen, actions, tools, shown, signal, skills, saved } = host;
  const { projectId, canvasId } = place;

  /** The media that it names, and how its skill is used where that is another one. */
  async function belongingTo(added: readonly ControllerSteeringInput[]): Promise<AddedContext> {
    // To look at a medium takes a tool, too.
    const backend = tools.allowsTools ? host.backend() : undefined;
    const context = added.map(({ executionContext = '' }) => executionContext).join('\n\n');
    const [media, skill] = await Promise.all([
      backend && mediaNamedIn(context, `attachment:${added[0]?.id}`, { projectId, canvasId, backend }),
      skills.skillFor(added.map(agentSteeringAuthoredText).join('\n\n')),
    ]);
    return {
      instructions: skill.decision.skillId === host.skillId ? '' : skill.instructions,
      media: media?.results ?? [],
    };
  }

  /** What was added to it has no place in a record that begins with its first words. */
  const isWork = (calls: readonly Call[]) =>
    controller.run().steering === undefined && calls.some(({ method }) => isChange(method));

  const controller: AgentController = createPlainController({ ...host, belongingTo, isWork });
  const { run } = controller;

  async function work(): Promise<AgentControllerRun | undefined> {
    try {
      const left = await controller.work();
      signal.throwIfAborted();
      if (left.status === 'running') return left;
      showEnd();
    } catch (error) {
      if (signal.aborted || (error as Error).name === 'AbortError') {
        await controller.stop().catch(() => {});
        shown.change({ text: shown.words(), status: 'cancelled', data: undefined });
      } else {
        await controller.fail('AGENT_SEND_FAILED').catch(() => {});
        shown.fail(error);
      }
    }
    shown.unheard((run().steering?.pending ?? []).map(({ id }) => id));
    return undefined;
  }

  function showEnd(): void {
    const { finalText = '', status, toolResults = [], events } = run();
    const hasFailed = toolResults.some((receipt) => receipt.status !== 'succeeded');
    const isUntold = finalText.trim() === '' || status === 'outcome-unknown';
    const told = isUntold ? shownEnd(run(), actions, shown.words()) : undefined;
    if (told) {
      shown.change(told);
      return;
    }
    const isSilent = finalText.trim() === '';
    if (isSilent && status === 'failed') {
      shown.fail(failure(String(events.at(-1)?.detail?.code)));
      return;
    }
    const isFailure = status === 'failed' || (isSilent && hasFailed);
    const links = toolResults.flatMap(mediaResultLinks);
    const said = appendMediaResultLinks(finalAnswerDisplayText(finalText), links, projectId);
    const text = isSilent ? (hasFailed ? NO_TEXT_AFTER_FAILURE : NO_TEXT) : said;
    const failed = isFailure && ({ kind: 'failure', error: true } as const);
    shown.change({ text, status: 'completed', data: undefined, ...failed });
    if (isSilent || isFailure) return;
    shown.settle(text);
    const evidence = toolResults
      .filter((receipt) => receipt.status === 'succeeded')
      .map(({ method }) => `${method}: succeeded`);
    // Nobody waits for whoever learns from it.
    void saved().then(
      () => host.learn({ chosen, userText, assistantText: finalText, evidence }),
      () => {},
    );
  }

  return { run, answerId: shown.answerId, steer: controller.steer, ended: work() };
}
