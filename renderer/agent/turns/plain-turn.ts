// One message of the user, answered: words as they come, actions as they happen, and one end.
import type { ChatMessageStatus } from '../../../config/contracts/agents/chat-message.ts';
import type {
  DispatchBudgetPolicy,
  ProviderToolResult,
} from '../../../config/contracts/agents/run-request.ts';
import type { HostToolRequest, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { finalAnswerDisplayText } from '../answers/answer-text.ts';
import {
  appendMediaResultLinks,
  type MediaResultLink,
  mediaResultLinks,
} from '../answers/media-result-links.ts';
import type { DirectTurnSteering } from '../controller/direct-turn-steering.ts';
import type { ControllerSteeringInput } from '../controller/steering.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { Place } from '../methods/agent-method.ts';
import type { AgentTransport, ChosenProvider, TurnAnswer, TurnRequest } from './agent-transport.ts';
import { refusesRequest } from './refused-pictures.ts';
import type { ShownTurn } from './shown-turn.ts';
import { type NormalizedToolCall, runToolLoop, type ToolResultEntry } from './tool-loop.ts';
import {
  answerFor,
  createTurnCalls,
  hasPictures,
  picturesOf,
  resultFor,
  STEERED,
  withinPictureBounds,
  withoutPictures,
} from './turn-calls.ts';
import { createTurnCompletion, type TurnCompletionPorts } from './turn-completion.ts';
import { createWrittenReplies, promptOfResults, STALE } from './written-replies.ts';

export interface PlainTurn {
  readonly chosen: ChosenProvider;
  /** As the provider reads it. */
  readonly prompt: string;
  /**
   * The two fields left out are filled in by `place()` in runPlainTurn: the provider comes from
   * `chosen`, and the request id is known only once the transport has reported it.
   */
  readonly place: Omit<Place, 'requestId' | 'provider'>;
  readonly shown: ShownTurn;
  readonly transport: Pick<AgentTransport, 'stream'>;
  readonly actions: RequestActions;
  readonly tools: RequestTools;
  readonly systemPrompt: string;
  readonly ledger: Pick<ProviderRequestLedger, 'beginNativeInlineAction'>;
  readonly signal: AbortSignal;
  /** What it may cost at most. */
  readonly policy?: DispatchBudgetPolicy;
  /** What the user adds meanwhile. */
  readonly steering: DirectTurnSteering;
  /** What belongs to it. */
  belongingTo(added: readonly ControllerSteeringInput[]): Promise<AddedContext>;
  readonly completion: TurnCompletionPorts & { readonly userText: string };
  /** What there is to see of the media that the message names. */
  media?(): Promise<readonly ProviderToolResult[]>;
  /** So that it can be stopped at the provider. */
  onRequestId(requestId: string): void;
}

export interface AddedContext {
  /** For the model to follow. */
  readonly instructions: string;
  /** What there is to see of the media that it names. */
  readonly media: readonly ProviderToolResult[];
}

/**
 * Shown when the turn ends without words, no action failed and `batchEnd` has no text of its own
 * to offer.
 */
export const NO_TEXT = '操作已经执行完成，但模型没有返回正文说明。';
const NO_TEXT_AFTER_FAILURE =
  '工具执行未全部完成，并且模型没有返回正文说明。请展开上方执行结果查看失败原因。';
const STOPPED_TEXTS = {
  approval: '工具操作未完成，本次执行已停止。',
  repetition: 'Agent 一直重复同一个操作，本次执行已停止。',
} as const;
/**
 * Keyed by the error code of a receipt. stoppedText looks here first, so a known code tells the
 * user the real cause instead of the general text for `approval` or `repetition`.
 */
const CHANGED_MEANWHILE: Readonly<Record<string, string>> = {
  STALE_PROJECT_AUTHORITY: STALE,
  GENERATION_SETTINGS_CHANGED: '生成设置在确认期间已变化，没有生成。请重新提出要求。',
};

/** Nobody asks the model for a word about it: it hears of it with the next message. */
export const stoppedText = (stopped: keyof typeof STOPPED_TEXTS, code = ''): string =>
  CHANGED_MEANWHILE[code] ?? STOPPED_TEXTS[stopped];

/**
 * Sends the message, runs the calls that come back and asks again until runToolLoop is done, then
 * writes one final state to `shown`. The nested functions share the variables below: providerTurn
 * makes one request, answerCall serves calls while that request still runs, and execute serves
 * calls that were returned with a finished reply. An error from the loop ends in the shown message
 * and isn't passed on to the caller.
 */
export async function runPlainTurn(turn: PlainTurn): Promise<void> {
  const { prompt, shown, chosen, actions, tools, policy, steering } = turn;
  const { provider } = chosen;
  // A second way to stop, used when the model repeats itself. It is kept apart from the user's
  // signal so that the catch below can tell the two endings apart, while the joined signal stops
  // the running request in either case.
  const ending = new AbortController();
  const signal = AbortSignal.any([turn.signal, ending.signal]);
  const { projectId, threadKey } = turn.place;
  let requestId = '';
  /** The first one, which all others are counted with. */
  let rootRequestId: string | undefined;
  // A function and not a value, because `requestId` changes with each request and an action must
  // be booked under the one that runs now.
  const place = (): Place => ({ ...turn.place, requestId, provider });
  const turnCalls = createTurnCalls({ shown, actions, tools, place });

  // Calls of finished replies by their id, as the provider described them. The loop hands execute
  // a normalized call, and what that one lacks is taken from here.
  const described = new Map<string, Partial<ProviderToolCall>>();
  const written = createWrittenReplies(tools);
  // How many of the loop's messages the model has already been sent. The loop passes the whole
  // list each time: with 2 delivered and 3 in the list, `slice(2)` sends just the third.
  let delivered = 0;
  let last: TurnAnswer | undefined;
  /** To what was made on the way. */
  const links: MediaResultLink[] = [];
  const completion = createTurnCompletion<{ callId: string }>(
    {
      projectId,
      threadKey,
      userText: turn.completion.userText,
      ...(policy && { dispatchBudgetPolicy: policy }),
    },
    () => ({ cancelled: signal.aborted, requestId: steering.currentProviderRequestId() }),
    turn.completion,
  );

  /** What was added since the model was asked last; nothing when nothing was. */
  async function added() {
    const inputs: ControllerSteeringInput[] = [];
    // The callback collects the inputs themselves, as their ids, contexts and media are needed
    // further down; the returned text is only what the model is told.
    const told = await steering.apply((applied) => void inputs.push(...applied));
    if (told === undefined) return undefined;
    shown.heard(inputs.map(({ id }) => id));
    // What was said until then was an answer, too.
    shown.keepWords();
    // Must come before providerTurn asks for `tools.offered()`, so that the offer is made with the
    // added words already noted.
    tools.noteRequest(steering.authoredText());
    const { instructions, media } = await turn.belongingTo(inputs);
    // A stop while the context was being gathered ends the turn here, before another request goes
    // out.
    signal.throwIfAborted();
    const context = inputs.map(({ executionContext }) => executionContext);
    return { text: [told, ...context, instructions].filter(Boolean).join('\n\n'), media };
  }

  async function providerTurn(modelMessages: readonly ToolResultEntry[], isFirst: boolean) {
    // Comes first, since it may add to what the tools are offered for and decides whether a
    // request is needed at all.
    const steered = await added();
    const results = modelMessages.slice(delivered);
    // What was to be added wasn't taken after all: the answer stands.
    if (!isFirst && !steered && results.length === 0 && last?.text.trim()) return last;
    // Media named by the message itself go out with the first request only; media of an added
    // message go with the request that carries its words.
    const media = [...((isFirst && (await turn.media?.())) || []), ...(steered?.media ?? [])];
    // Results of calls that the model wrote as text go back as text in the prompt. The others go
    // back as tool results, and so do the pictures of the written ones, which the prompt can't
    // hold.
    const read = results.filter(written.isWritten);
    const called = results.filter((entry) => !written.isWritten(entry));
    const own = [...called.map(resultFor), ...picturesOf(read)];
    shown.forgetWords();
    const offered = tools.offered();
    const methods = offered.map(({ method }) => method);
    shown.offer({ provider, ...(chosen.model && { model: chosen.model }), methods });
    // Empty when there are only tool results to hand back: these travel in `toolResults`, and the
    // original prompt isn't said a second time.
    const said = isFirst ? prompt : read.length > 0 ? promptOfResults(read) : '';
    const request: TurnRequest = {
      ...chosen,
      prompt: [said, steered?.text].filter(Boolean).join('\n\n'),
      systemPrompt: turn.systemPrompt,
      projectId,
      threadKey,
      seedBeforeMessageId: shown.messageId,
      tools: offered,
      toolResults: withinPictureBounds([...media, ...own]),
      toolChoice: tools.allowsTools ? 'auto' : 'none',
      ...(policy && {
        budget: { ...(rootRequestId && { rootRequestId }), rootThreadKey: threadKey, policy },
      }),
      signal,
      onRequestId(id) {
        requestId = id;
        // Keeps the first id for the whole turn. With requests r1, r2 and r3, the budgets of the
        // second and third both name r1 as their root, so the cost is counted for the turn and not
        // per request.
        rootRequestId ??= id;
        steering.bindProviderRequestId(id);
        shown.change({ requestId: id });
        turn.onRequestId(id);
      },
      onEvent(event) {
        // Events of a request that the steering doesn't own are dropped, so a late one can't write
        // into the words of its successor.
        if (steering.ownsTransport(event.requestId)) shown.onEvent(event);
      },
      answerCall,
    };
    // A second try is made only if pictures were sent and the error is one that refusesRequest
    // knows. It carries `own` without its pictures and leaves out `media`. An error of the second
    // try isn't caught here.
    const answered = await turn.transport.stream(request).catch((error) => {
      if (!hasPictures(request.toolResults) || !refusesRequest(error)) throw error;
      return turn.transport.stream({ ...request, toolResults: withoutPictures(own) });
    });
    // Set only after an answer has come, so results of a request that failed don't count as
    // delivered.
    delivered = modelMessages.length;
    const reply = written.withCalls(answered);
    // What a program reads isn't shown as its words.
    if (reply !== answered) {
      shown.forgetWords();
      shown.change({ text: '' });
    }
    // Given the name that the catch below reads as a stop, because the provider can report a
    // cancelled answer without any signal here being aborted.
    if (reply.cancelled) throw new DOMException('The user has stopped the answer.', 'AbortError');
    for (const call of reply.toolCalls) if (call.callId) described.set(call.callId, call);
    if (reply.toolCalls.length > 0) shown.keepWords();
    last = reply;
    return reply;
  }

  /** The provider waits meanwhile, and its request still runs. */
  async function answerCall(call: HostToolRequest, stillWaits: AbortSignal) {
    // Refused without running it: the user has said something new, and the model should hear that
    // first.
    if (steering.hasPending()) return { success: false, content: STEERED.message };
    const { callId, method } = call;
    const inline = { projectId, requestId, callId, threadKey, provider, method };
    // Opens an entry for the time the action runs. It has to be let go in the finally, or a
    // failing action would leave it open.
    const letGo = turn.ledger.beginNativeInlineAction(inline);
    try {
      const receipt = await turnCalls.answer(call, stillWaits);
      // The provider's request is still open here, so the loop can't end it between two turns.
      // Aborting breaks it off, and the catch then closes the message as completed.
      if (actions.stopped() === 'repetition') ending.abort();
      links.push(...mediaResultLinks(receipt));
      completion.remember(receipt, call);
      return answerFor(receipt);
    } finally {
      letGo();
    }
  }

  /** What was asked for before the user's last word may be wrong by now. */
  async function execute(call: NormalizedToolCall): Promise<ToolReceipt> {
    if (steering.hasPending()) return refusalOf(call, STEERED);
    // The order of the spreads matters: the normalized call wins wherever both have a field.
    return turnCalls.execute({ ...described.get(call.callId), ...call }, { signal });
  }

  try {
    const { outcomes, text, cancelled } = await runToolLoop({
      providerTurn: ({ modelMessages, turn: index }) => providerTurn(modelMessages, index === 0),
      execute,
      // Steering is asked to complete only when a batch of written calls exists; otherwise the
      // loop goes on to the model's next answer.
      isOver: () => actions.stopped() !== undefined || (written.hasBatch() && steering.tryComplete()),
      allowEmptyFinalRetry: policy?.automaticRetries !== 0,
      userInputBoundary: { pending: steering.hasPending, complete: steering.tryComplete },
      signal,
    });
    // Those of calls answered during a request are already in the list, so these come after them.
    links.push(...outcomes.flatMap(({ receipt }) => mediaResultLinks(receipt)));
    const stopped = actions.stopped();
    // Without words, the code of the last receipt with an error picks the text:
    // GENERATION_SETTINGS_CHANGED gives its own sentence, an unknown code the one for the kind of
    // stop. This path returns before `completion.settle`. If the model did write something, the
    // normal ending below shows it.
    if (stopped && !cancelled && text.trim() === '') {
      const code = outcomes.findLast(({ receipt }) => receipt.error)?.receipt.error?.code;
      shown.change({ text: stoppedText(stopped, code), status: 'completed', data: undefined });
      return;
    }
    const hasFailed = outcomes.some(({ receipt }) => receipt.status !== 'succeeded');
    const isSilent = text.trim() === '';
    const batch = written.batchEnd(outcomes.map(({ receipt }) => receipt));
    const silence = batch?.text ?? (hasFailed ? NO_TEXT_AFTER_FAILURE : NO_TEXT);
    // A failed action alone doesn't make the message a failure; with words from the model it is a
    // normal answer that can explain what went wrong.
    const isFailure = isSilent && hasFailed;
    const status: ChatMessageStatus = cancelled ? 'cancelled' : 'completed';
    const answer = appendMediaResultLinks(finalAnswerDisplayText(text), links, projectId);
    shown.change({
      text: cancelled ? shown.words() : isSilent ? silence : answer,
      status,
      data: undefined,
      ...(isFailure && { kind: 'failure', error: true }),
    });
    if (!cancelled && !isSilent) shown.settle(answer);
    const receipts = outcomes.map(({ receipt }) => receipt);
    // Nobody waits for whoever learns from it.
    void completion.settle(text, receipts, cancelled || isFailure);
  } catch (error) {
    // Has to be asked first: when `ending` is aborted the joined `signal` is too, and the next
    // branch would show a repetition as cancelled by the user.
    if (ending.signal.aborted) {
      const text = shown.words() || stoppedText('repetition');
      shown.change({ text, status: 'completed', data: undefined });
    } else if (signal.aborted || (error as Error).name === 'AbortError') {
      shown.change({ text: shown.words(), status: 'cancelled', data: undefined });
    } else shown.fail(error, requestId);
  } finally {
    // Looks at the user's own signal and not at the joined one, so a turn ended for repetition
    // closes as completed.
    steering.close(turn.signal.aborted ? 'cancelled' : 'completed');
    // What is still pending after closing reached no request of this turn, and its messages are
    // marked so.
    shown.unheard((steering.snapshot().steering?.pending ?? []).map(({ id }) => id));
  }
}
