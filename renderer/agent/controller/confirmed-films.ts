// Before a film is ordered its user sees with what it will be made, and says yes, or what is to be different. One yes is for one
// film, and for these very settings.

import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';
import { type Translate, translateText } from '../../i18n/translate.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import type { ReceiptError, ToolReceipt } from '../actions/tool-receipt.ts';
import { agrees, declinesGeneration, explicitSavedVideoRequest } from '../intent/generation-wishes.ts';
import type { ReadConfirmation } from '../methods/media/planned-card.ts';
import type { NormalizedToolCall } from '../turns/tool-calls.ts';
import type { Asking } from './asking.ts';
import type { ReadFilm } from './controller-host.ts';
import { GENERATION_QUESTION } from './next-step.ts';
import { settingsInAnswer } from './question-settings.ts';
import { type ControllerQuestionRequest, validateQuestionParams } from './questions.ts';
import type { OwnCall } from './readbacks.ts';
import type { RequestEnd } from './request-end.ts';
import type { RunLog } from './run-log.ts';
import { appended, faultOf, resultOf } from './tool-results.ts';

export interface ConfirmedFilmsHost {
  readonly log: RunLog;
  readonly asking: Asking;
  /** Absent where no user stands behind the request: then each call is put to him by itself. */
  readonly readFilm?: ReadFilm;
  lookUp(call: Parameters<OwnCall>[0]): Promise<ToolReceipt>;
  isWanted(): boolean;
  readonly actions: Pick<RequestActions, 'changedNodeIds' | 'hasWrittenOn'>;
  readonly ends: Pick<RequestEnd, 'end' | 'fail'>;
}

/** With which settings the call may be made, or why it may not. */
export type FilmWord =
  { readonly agreedTo?: string; readonly call?: NormalizedToolCall } | { readonly refused: ReceiptError };

const QUESTION_ID = 'video-generation-config';
const FILM = 'video.generate';
const UNREADABLE = 'GENERATION_CONFIGURATION_READ_FAILED';
const CONFIRMED = 'generation.configuration.confirmed';
const ADJUSTED = 'generation.configuration.adjustment.requested';
/** Of a confirmation that the request itself gave. */
const EXPLICIT = ['explicit-user-request', 'explicit-saved-node-request'];
const STOPPED: ReceiptError = {
  code: 'AGENT_REQUEST_CANCELLED',
  message: 'The request was stopped before the user had answered. Nothing was made.',
};

/** His yes to all films of the same reply that are made with the very same. */
const FOR_ALL = { label: '全部这样生成', description: '这次还有 {count} 个视频；配置相同的不再逐个询问' };

const DECLINED = {
  'zh-CN': '好的，没有生成视频，也没有下单。',
  en: 'All right: no video was made, and nothing was ordered.',
};

interface Heard {
  readonly answer: string;
  /** Of what he was asked about. */
  readonly digest: string;
  /** By their calls, what he has seen of the other films of the reply. */
  readonly others: JsonObject;
}

/** What goes along with it, and what its model is told. */
const shownOf = ({ sent, wholeText }: ReadConfirmation): string =>
  sha256Hex(JSON.stringify([wholeText, ...sent.map(({ assetId }) => assetId)]));

/** Whatever else is written while this waits is about it. */
export const isGenerationQuestion = ({ questions }: ControllerQuestionRequest): boolean =>
  questions[0]?.id === QUESTION_ID;

export function createConfirmedFilms(host: ConfirmedFilmsHost) {
  const { log, asking, readFilm, lookUp, isWanted, actions, ends } = host;
  const wasAdjusted = () => log.run().events.some(({ type }) => type === ADJUSTED);
  const wasExplicit = () =>
    log
      .run()
      .events.some(({ type, detail }) => type === CONFIRMED && EXPLICIT.includes(textOf(detail?.source)));

  /** Of the reply whose calls are carried out now: those whose film wasn't asked about yet. */
  let ahead: readonly Pick<NormalizedToolCall, 'callId' | 'params'>[] = [];
  const language = () => log.run().workingLanguage ?? 'zh-CN';
  const t: Translate = (text, values) => translateText(language() === 'en' ? 'en' : 'zh', text, values);
  /** He has heard how many there were, and seen each of them. */
  function isAgreedForAll(film: ReadConfirmation, callId: string): boolean {
    const { events } = log.run();
    // Some models count their calls anew in each reply.
    const reply = events.findLastIndex(({ type }) => type === 'provider.turn.completed') + 1;
    return events
      .slice(reply)
      .some(
        ({ type, detail }) =>
          type === CONFIRMED &&
          detail?.forAll === film.terms &&
          objectOf(detail.others)[callId] === shownOf(film),
      );
  }

  async function confirmed(
    { kind, summary, terms, digest }: ReadConfirmation,
    source: string,
    call: NormalizedToolCall,
    others?: JsonObject,
  ): Promise<FilmWord> {
    const detail = {
      source,
      kind,
      summary,
      parameters: call.params,
      ...(others && { forAll: terms, others }),
    };
    await log.event(CONFIRMED, detail, ({ route }) => ({
      route: { ...route, generationConfigurationConfirmed: true },
    }));
    return { agreedTo: digest, call };
  }

  async function adjusted(callId: string, answer: string): Promise<FilmWord> {
    if (declinesGeneration(answer)) {
      const text = DECLINED[language()];
      await ends.end('cancelled', 'run.cancelled', { callId, answer }, text);
      return { refused: STOPPED };
    }
    await log.event(ADJUSTED, { callId, answer });
    const message = `The user hasn't agreed yet, and nothing was made. He was shown the settings, and answered: ${answer}\nMake the call anew with that. Where he has only named what he wants to change, ask him for the value first.`;
    return { refused: { code: 'GENERATION_CONFIGURATION_ADJUSTMENT_REQUESTED', message } };
  }

  /** Nothing when nobody waits for the answer any more. */
  async function ask(
    { callId, method }: NormalizedToolCall,
    params: JsonObject,
    found: ReadConfirmation,
    waits?: AbortSignal,
  ): Promise<Heard | undefined> {
    const { kind, header, question: text, options, sources, digest, settings } = found;
    // What can't be read is told by its own call.
    const next = await Promise.all(
      ahead.map((film) => readFilm?.(objectOf(film.params), false).catch(() => undefined)),
    );
    const together = [found, ...next].flatMap((film) => film?.sent ?? []);
    const sent = [...new Map(together.map((medium) => [medium.assetId, medium])).values()];
    const told = [found.sentText, ...next.map((film) => film?.wholeText)];
    const sentText = told.filter(Boolean).join('\n\n');
    const others = Object.fromEntries(
      next.flatMap((film, at) => (film ? [[ahead[at]!.callId, shownOf(film)]] : [])),
    );
    const { requestId, sequence } = log.run();
    const id = `${requestId}:${GENERATION_QUESTION}:${sequence}`.slice(-120);
    const [yes, ...further] = options;
    const forAll = { label: t(FOR_ALL.label), description: t(FOR_ALL.description, { count: ahead.length }) };
    const offered = ahead.length > 0 ? [yes, forAll, ...further] : options;
    const asked = validateQuestionParams(id, {
      questions: [
        { id: QUESTION_ID, header, question: text, options: offered, allowOther: true, required: true },
      ],
    });
    if (!asked) {
      await ends.fail('GENERATION_CONFIGURATION_QUESTION_INVALID');
      return undefined;
    }
    const members = {
      kind: GENERATION_QUESTION,
      configurationSummary: text,
      configurationDigest: digest,
      settings,
      ...(sentText && { sentText: withVisibleOrder(sentText) }),
      ...(!found.takesWrittenYes && { wantsPress: true }),
      sent: sent.map((medium) => ({ ...medium, title: withVisibleOrder(medium.title) })),
      generationEnvelope: { callId, method, params },
      others,
    } as const;
    const event = { type: 'generation.configuration.requested', detail: { kind, summary: text, sources } };
    const answer = await asking.ask(asked, members, { event, ...(waits && { waits }) });
    return isNonEmptyText(answer) ? { answer, digest, others } : undefined;
  }

  /** What was answered before the window closed in which it was asked. */
  function answeredBefore(callId: string): Heard | undefined {
    const { events } = log.run();
    const last = events.findLast(({ type }) => [CONFIRMED, ADJUSTED, 'question.answered'].includes(type));
    const question = objectOf(last?.detail?.question);
    if (objectOf(question.generationEnvelope).callId !== callId) return undefined;
    const { configurationDigest, others } = question;
    return {
      answer: textOf(last?.detail?.answer),
      digest: textOf(configurationDigest),
      others: objectOf(others),
    };
  }

  /** Whoever looks at the record later sees on what the question rested. */
  async function canRead(what: 'config' | 'product', method: string): Promise<boolean> {
    const { requestId, sequence } = log.run();
    const callId = `${requestId}:generation-${what}-read:${sequence}`.slice(-120);
    const receipt = await lookUp({ callId, method, params: {} });
    if (!isWanted() || (receipt.status === 'succeeded' && isObject(receipt.data))) return true;
    await log.event('tool.result', { ...resultOf(receipt) }, appended(receipt));
    return false;
  }

  /** As it would be made now. */
  async function readNow(read: ReadFilm, params: JsonObject, first: boolean): Promise<ReadConfirmation> {
    if (!(await canRead('config', 'canvas.get'))) throw failure(UNREADABLE);
    const found = await read(params, first);
    const isOfProduct = found.kind === 'model-product' && isWanted();
    if (isOfProduct && !(await canRead('product', 'model.product_configuration'))) throw failure(UNREADABLE);
    return found;
  }

  async function confirmVideoConfiguration(
    read: ReadFilm,
    asked: NormalizedToolCall,
    waits?: AbortSignal,
  ): Promise<FilmWord> {
    ahead = ahead.filter(({ callId }) => callId !== asked.callId);
    let call = asked;
    let heard = answeredBefore(call.callId);
    for (let first = !wasAdjusted() && !heard; ; first = false) {
      const params = objectOf(call.params);
      const found = await readNow(read, params, first).catch(faultOf);
      if (!isWanted()) return { refused: STOPPED };
      if (!('digest' in found)) {
        if (found.code === UNREADABLE) await ends.fail(UNREADABLE);
        return { refused: found };
      }
      // His request itself may say so, and counts once. What was written since isn't what he has seen on the card.
      const isChanged = actions.changedNodeIds().includes(textOf(params.sourceNodeId));
      const isAsSeen = !isChanged && !actions.hasWrittenOn(found.wordsFrom);
      if (first && found.isAskedFor && isAsSeen && !wasExplicit()) {
        const isOfCard = explicitSavedVideoRequest(log.run().userText) !== undefined;
        return confirmed(found, EXPLICIT[isOfCard ? 1 : 0]!, call);
      }
      if (isAgreedForAll(found, call.callId)) return confirmed(found, 'user-confirmation', call);
      if (heard) {
        const isForAll = heard.answer.startsWith(t(FOR_ALL.label));
        const yes = isForAll ? t(FOR_ALL.label) : found.options[0]!.label;
        const isYes = found.takesWrittenYes && agrees(heard.answer);
        const edits = isYes ? {} : settingsInAnswer(heard.answer, yes, found.settings);
        const changed = edits && found.changed(edits);
        if (!changed) return adjusted(call.callId, heard.answer);
        if (heard.digest === found.digest) {
          const isSame = Object.keys(edits).length === 0;
          if (!isSame) call = { ...call, params: changed };
          const now = isSame ? found : await readNow(read, changed, false).catch(faultOf);
          if (!('digest' in now)) return { refused: now };
          return confirmed(now, 'user-confirmation', call, isForAll ? heard.others : undefined);
        }
      }
      // Another model by now: he has agreed to what he saw, and to nothing else.
      heard = await ask(call, params, found, waits);
      if (!heard || !isWanted()) return { refused: STOPPED };
    }
  }

  return Object.freeze({
    /** `settled` are those that another window has carried out. */
    expect(
      calls: readonly Pick<NormalizedToolCall, 'callId' | 'method' | 'params'>[],
      settled: readonly Pick<ToolReceipt, 'callId'>[] = [],
    ): void {
      const isSettled = (callId: string) => settled.some((receipt) => receipt.callId === callId);
      ahead = calls.filter(({ method, callId }) => method === FILM && !isSettled(callId));
    },
    /** `waits` ends with whoever waits for the result of the call. */
    async wordFor(call: NormalizedToolCall, waits?: AbortSignal): Promise<FilmWord> {
      const { method, params, validation } = call;
      const isAsked = readFilm && method === FILM && params && validation.ok;
      return isAsked ? confirmVideoConfiguration(readFilm, call, waits) : {};
    },
  });
}

export type ConfirmedFilms = ReturnType<typeof createConfirmedFilms>;
