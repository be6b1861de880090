// One turn of a request with its provider. What the workspace says in it is written down first, and the server lets nothing else
// through.

import {
  controllerContextDigest,
  controllerContextHumanMessages,
  controllerContextPrompt,
  FORMAT,
} from '../../../config/contracts/agents/controller-context.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { AGENT_FINAL_OUTPUT_SCHEMA } from '../../../config/contracts/agents/final-verdict.ts';
import type { DeclaredTool, ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { effectiveControllerUserText } from '../../../config/contracts/agents/steering.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { TurnAnswer, TurnRequest } from '../turns/agent-transport.ts';
import { refusesRequest } from '../turns/refused-pictures.ts';
import {
  hasPictures,
  unseenInWords,
  withinPictureBounds,
  withoutPictures,
} from '../turns/result-pictures.ts';
import { normalizeProviderToolCalls } from '../turns/tool-calls.ts';
import { writtenCalls } from '../turns/written-replies.ts';
import type { ControllerHost } from './controller-host.ts';
import { executionScopeBlock } from './evidence/execution-scope.ts';
import { planningExecutionContext } from './evidence/planning-texts.ts';
import { namedMediaFor } from './named-media.ts';
import type { Call, ModelReply } from './next-step.ts';
import {
  fittingSkills,
  type LoadedSkill,
  onDemandContext,
  selectKnowledgeProfiles,
} from './on-demand-context.ts';
import { planningSection, stageReferences, stageWork } from './planning.ts';
import { parseProviderQuestion } from './questions.ts';
import {
  type ControllerRole,
  type ControllerRolePolicy,
  controllerRoleForStage,
  isOnlyChecked,
  ownedToolAllowed,
} from './roles.ts';

/**
 * The same object is handed on when a turn is taken again after refused pictures, so the first
 * attempt must not change anything in it.
 */
export interface ControllerTurn {
  readonly instruction: string;
  /** How the prompts of a model are written that the request may have films made with. */
  readonly guide: readonly LoadedSkill[];
  /**
   * Put after the media that the request names. Left unread once `seen` is given, since they
   * already stand in it.
   */
  readonly toolResults: readonly ProviderToolResult[];
  readonly policy: ControllerRolePolicy;
  readonly answerCall: NonNullable<TurnRequest['answerCall']>;
  /**
   * Ends the stream of this turn alone: its signal is joined with that of the host, which ends
   * more than the turn.
   */
  readonly ending: AbortController;
}

const CHECKING = '正在核验结果…';
const PLANNING = '正在规划…';

/** What they are told stands in the system text. */
const AMONG_RULES: readonly ControllerRole[] = ['executor', 'verifier'];

/**
 * Kept as an event of the run and not in a variable, so that each later turn that finds it there
 * leaves the pictures out from the start.
 */
const BLIND = 'provider.pictures.refused';

/** Nothing when the role has no steps left. `seen` is what there is to see, where that was looked at already. */
export async function takeTurn(
  host: ControllerHost,
  turn: ControllerTurn,
  seen?: readonly ProviderToolResult[],
): Promise<ModelReply | undefined> {
  const { log, tools, shown, chosen, signal, systemPrompt, atOnce } = host;
  const run = log.run();
  const { stage, route, roleStepCounts = {}, providerTurnCount = 0, threadKey, projectId } = run;
  const { requestId, dispatchBudgetPolicy: policy } = run;
  const role = controllerRoleForStage(stage, route);
  // Counted for each role by itself. With a limit of 5 and 4 steps taken, this is 5 and the turn
  // goes on; with 5 taken it is 6, and the turn ends before anything is logged.
  const steps = (roleStepCounts[role] ?? 0) + 1;
  if (steps > turn.policy.maxSteps) return undefined;
  tools.noteRequest(effectiveControllerUserText(run));
  const offered = offeredNow(run, tools);
  // The step is counted before the provider is asked, so a failed attempt has used one up too.
  // `run` still holds the old counts after this, which is why preparedContext reads the run from
  // the log again.
  await log.event(
    'stage.prompt.selected',
    { stage, toolWhitelist: offered.map(({ method }) => method) },
    {
      roleStepCounts: { ...roleStepCounts, [role]: steps },
      providerTurnCount: providerTurnCount + 1,
      ...(stage === 'executor' && { providerToolNames: offered.map(({ method }) => method) }),
    },
  );
  const turnId = `provider-turn-${stage}-${Date.now()}-${Math.random().toString(36).slice(2, 7)}`;
  // What was found is kept whole here, and the pictures are taken out of a second list below. The
  // next attempt needs the whole one to say in words what can't be seen, and must not look up the
  // named media twice.
  const found = seen ?? [...(await namedMediaFor(turnId, log, host.media)), ...turn.toolResults];
  const isBlind = run.events.some(({ type }) => type === BLIND);
  const toolResults = isBlind ? withoutPictures(found) : withinPictureBounds(found);
  const unseen = isBlind ? unseenInWords(found) : '';
  // At once, only the instruction and the words for unseen pictures are sent, with no controller
  // context and no event for it. Empty parts are dropped, so no blank lines are left at the end.
  const prepared = atOnce
    ? { prompt: [turn.instruction, unseen].filter(Boolean).join('\n\n') }
    : await preparedContext(host, role, turn, unseen);
  // The user may have stopped while the context was being prepared. An empty reply is given, as
  // undefined already means that no steps are left.
  if (signal.aborted) return { text: '', calls: [] };

  const isCheck = stage === 'verifier';
  const isWork = stage === 'executor';
  // The words of these stages aren't streamed to the user, so a notice stands where nothing would
  // be seen to happen.
  if (!isWork) shown.change({ data: { notice: isCheck ? CHECKING : PLANNING } });
  // `chosen` and `prepared` are spread first, so neither can override the members named after
  // them. Tools stay listed even where toolChoice is 'none'.
  const request: TurnRequest = {
    ...chosen,
    ...prepared,
    systemPrompt,
    projectId,
    threadKey,
    seedBeforeMessageId: shown.messageId,
    tools: offered,
    toolResults,
    toolChoice: isOnlyChecked(run) || !tools.allowsTools ? 'none' : 'auto',
    ...(policy && { budget: { rootRequestId: requestId, rootThreadKey: threadKey, policy } }),
    ...(isCheck && { outputSchema: AGENT_FINAL_OUTPUT_SCHEMA }),
    signal: AbortSignal.any([signal, turn.ending.signal]),
    onRequestId: host.onRequestId,
    // Neither a plan nor a verdict is a word for the user.
    ...(isWork && { onEvent: shown.onEvent }),
    answerCall: turn.answerCall,
  };
  shown.forgetWords();
  // A refusal becomes undefined only if pictures were really sent. Any other error goes on to the
  // caller, so a request isn't repeated for a reason that leaving out pictures can't mend.
  const answer = await host.transport.stream(atOnce?.asked(request) ?? request).catch((error) => {
    if (!hasPictures(toolResults) || !refusesRequest(error)) throw error;
  });
  if (!answer) {
    // Must be written before the turn is taken again: that attempt learns from the log alone that
    // it has to go without pictures, and would otherwise send the same ones.
    await log.event(BLIND);
    // This counts as a further step of the role. If the refused attempt was step 5 of 5, the next
    // one comes to 6 and gives undefined.
    return takeTurn(host, turn, found);
  }
  // Thrown before the text is read, so that calls in half an answer are never taken up.
  if (answer.cancelled) throw new DOMException('The user has stopped the answer.', 'AbortError');
  const reply = replyOf(answer, tools, isWork && !atOnce);
  // What a program reads isn't shown as its words.
  if (reply.written) shown.forgetWords();
  // After the forgetting above, as a reply with calls written in its text passes through both.
  if (reply.calls.length > 0) shown.keepWords();
  return reply;
}

/** Where they can't be changed, what the role lacks is refused when it is called. */
const offeredNow = (run: AgentControllerRun, tools: RequestTools): readonly DeclaredTool[] =>
  tools
    .offered(run, stageWork(run))
    .filter(({ method }) => tools.keepsTools || ownedToolAllowed(run, method, tools));

/** With the calls that stand in its text, unless that asks something. */
export function replyOf({ text, toolCalls }: TurnAnswer, tools: RequestTools, mayAsk = false): ModelReply {
  // The text is searched for calls only when the provider gave none. A malformed question counts
  // as asking too, because its reading is an error and not undefined; its text is then left as it
  // is.
  const isInWords = toolCalls.length === 0 && !(mayAsk && parseProviderQuestion({ text }));
  const written = isInWords ? writtenCalls(text, tools) : undefined;
  const given = written?.calls ?? toolCalls;
  // Each normalized call is laid over the given one at the same index, so members that normalizing
  // leaves out survive. This holds only while normalizing keeps the number and order of the calls.
  const calls = normalizeProviderToolCalls({ text, toolCalls: given }).map(
    (call, at) => ({ ...given[at], ...call }) as Call,
  );
  return { text, calls, ...(written && { written: written.form }) };
}

/**
 * Gathers the sections, makes the prompt from them and logs a digest before anything is sent. The
 * sections travel twice, as the prompt and within the snapshot, and both must come from the same
 * object to agree.
 */
async function preparedContext(
  { log, texts, systemPrompt, recall }: ControllerHost,
  role: ControllerRole,
  { instruction, guide, policy }: ControllerTurn,
  unseen: string,
): Promise<{ prompt: string; controllerContext: JsonObject }> {
  const run = log.run();
  const { stage, requestId, projectId, threadKey, providerTurnCount = 1 } = run;
  const request = effectiveControllerUserText(run);
  const humanMessages = controllerContextHumanMessages(run);
  // Whoever checks a medium knows what proves it, whatever the user has called it.
  const subject = role === 'verifier' ? `${request} ${textOf(run.route?.artifact)}` : request;
  // Chosen by the subject first, then thinned out below by comparing whole contents with the
  // contract prompt: a profile that differs from it by one letter is still sent.
  const known = selectKnowledgeProfiles(role, subject, texts);
  // What its role is told anyway isn't told twice.
  const { creativeSkill } = run;
  const reading = onDemandContext(
    {
      knowledge: known.filter(({ content }) => !policy.contractPrompt.includes(content)),
      skills: [...fittingSkills(creativeSkill), ...guide],
      references: stageReferences(run, texts.documents),
      creativeSkill: creativeSkill?.skillId,
    },
    role,
  );
  // Without an instruction, the request itself is what to go on with. The last human message is
  // read only when there is a recall, and then there has to be at least one.
  const sections = {
    request,
    continuation: [instruction || request, unseen].filter(Boolean).join('\n\n'),
    stage: AMONG_RULES.includes(role)
      ? ''
      : [texts.roles[role].trim(), policy.contractPrompt].filter(Boolean).join('\n\n'),
    evidence: executionScopeBlock(run),
    planning: [reading, planningSection(run)].filter(Boolean).join('\n\n'),
    execution: planningExecutionContext(run) ?? '',
    memory: (await recall?.(humanMessages.at(-1)!.text)) ?? '',
  };
  const snapshot = {
    format: FORMAT,
    rootRequestId: requestId,
    projectId,
    threadKey,
    stage,
    startedAt: String(run.events[0]?.at),
    providerTurnCount,
    humanMessages,
    sections,
  };
  const prompt = controllerContextPrompt(sections);
  // Covers the system text and the prompt beside the snapshot, so none of the three may change
  // between here and the sending.
  const digest = await controllerContextDigest(snapshot, systemPrompt, prompt);
  const { sequence } = await log.event('provider.context.prepared', { digest, providerTurnCount });
  // The sequence is known only once the event is written, so it is added to a copy and isn't part
  // of what was digested.
  return { prompt, controllerContext: { ...snapshot, sequence } };
}
