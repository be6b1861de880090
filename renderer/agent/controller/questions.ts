// A question that a request hangs on: what of it can be understood, and the form in which it is asked and kept.
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { parseWholeJsonValue } from '../../../config/contracts/agents/whole-json.ts';
import {
  hasOnly,
  isAbsentOr,
  isBoolean,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isText,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { agrees } from '../intent/generation-wishes.ts';
import type { SentMedium } from '../methods/agent-method.ts';
import { type QuestionSetting, settingsOf } from './question-settings.ts';

export interface ControllerQuestionOption {
  readonly label: string;
  readonly description?: string;
  readonly recommended?: true;
}

export interface ControllerQuestion {
  readonly id: string;
  readonly header?: string;
  readonly question: string;
  readonly options: readonly ControllerQuestionOption[];
  readonly multiple: boolean;
  readonly allowOther: boolean;
  readonly required: boolean;
}

/** What the workspace itself asks. A question of the model has no kind. */
const HOST_KINDS = [
  'stage-confirmation',
  'creative-skill-conflict',
  'creative-skill-disabled',
  'creative-intake',
  'bare-video-route',
  'short-video-plan',
  'generation-config-confirmation',
] as const;
export type HostQuestionKind = (typeof HOST_KINDS)[number];

/** How the answer gets back to a model: within its turn, as the result of its call, or in words. */
export type QuestionTransport = 'native-live-slot' | 'native-returned-call' | 'compatibility';

export interface ControllerQuestionRequest {
  readonly callId: string;
  readonly question: string;
  readonly options: readonly string[];
  readonly questions: readonly ControllerQuestion[];
  readonly kind?: HostQuestionKind;
  readonly settings?: readonly QuestionSetting[];
  /** Goes along to a paid service. */
  readonly sent?: readonly SentMedium[];
  readonly sentText?: string;
  /** What is written in the chat may answer something else that the agent was led to ask: only a press here is a yes. */
  readonly wantsPress?: boolean;
}

export const QUESTION_METHOD = 'agent.question';
const CALL_ID = /^[a-zA-Z0-9][a-zA-Z0-9:_-]{0,119}$/;
const HOST_CALL_ID = /^[a-zA-Z0-9:_-]{1,120}$/;
const MAX_QUESTIONS = 6;
const MAX_OPTIONS = 8;
const FLAGS = ['multiple', 'multiSelect', 'allowOther', 'required'];
const MEMBERS = ['question', 'header', 'options', ...FLAGS];

const isSent = (value: unknown): value is SentMedium =>
  isObject(value) && [value.assetId, value.kind, value.title].every(isText);
const isShort = (most: number) => (value: unknown) => isNonBlank(value) && isTextUpTo(value, most);

/** A question of the workspace's own, or one that was stored. Nothing for what can't be asked. */
export function normalizeQuestionRequest(
  value: unknown,
  defaultCallId = 'question',
): ControllerQuestionRequest | undefined {
  if (!isObject(value)) return undefined;
  const { question, header, options, multiple, multiSelect, allowOther, required } = value;
  const callId = isShort(120)(value.callId) ? String(value.callId) : defaultCallId;
  const given = listOf(
    value.questions ?? [
      withoutAbsent({ question, header, options, multiple, multiSelect, allowOther, required }),
    ],
  );
  const isSound =
    HOST_CALL_ID.test(callId) &&
    given.length >= 1 &&
    given.length <= MAX_QUESTIONS &&
    given.every((each) => isQuestionText(each));
  if (!isSound) return undefined;
  const questions = (given as JsonObject[]).map(normalized);
  const [first] = questions;
  const kind = HOST_KINDS.find((known) => known === value.kind);
  const settings = kind ? settingsOf(value.settings) : [];
  const sent = kind ? listOf(value.sent).filter(isSent) : [];
  return {
    callId,
    question: first!.question,
    options: first!.options.map(({ label }) => label),
    questions,
    ...(kind && { kind }),
    ...(settings.length > 0 && { settings }),
    ...(sent.length > 0 && { sent }),
    ...(kind && isNonEmptyText(value.sentText) && { sentText: value.sentText }),
    ...(kind && value.wantsPress === true && { wantsPress: true }),
  };
}

/** As a model has to ask it: nothing for a call that says more or less than a question. */
export function validateQuestionParams(
  callId: string,
  params: unknown,
): ControllerQuestionRequest | undefined {
  if (!CALL_ID.test(callId) || !isObject(params)) return undefined;
  const isList = 'questions' in params;
  if (isList && (!hasOnly(params, ['questions']) || !Array.isArray(params.questions))) return undefined;
  const given = isList ? listOf(params.questions) : [params];
  if (!given.every((question) => isQuestion(question, isList ? [...MEMBERS, 'id'] : MEMBERS))) {
    return undefined;
  }
  const request = normalizeQuestionRequest({ ...params, callId });
  const isDistinct =
    request &&
    areDistinct(request.questions.map(({ id }) => id)) &&
    request.questions.every(({ options }) => areDistinct(options.map(({ label }) => label)));
  return isDistinct ? request : undefined;
}

const areDistinct = (texts: readonly string[]) => new Set(texts).size === texts.length;

/** What is too long can't be shown, and isn't cut: its end may be what matters. */
function isQuestionText(value: unknown): value is JsonObject {
  if (!isObject(value)) return false;
  const { question, header, id, options } = value;
  return (
    isShort(1000)(question) &&
    isAbsentOr(header, isShort(80)) &&
    isAbsentOr(id, isShort(80)) &&
    (options === undefined ||
      (Array.isArray(options) && options.length <= MAX_OPTIONS && options.every(isOptionText)))
  );
}

const isOptionText = (value: unknown): boolean =>
  isShort(160)(value) ||
  (isObject(value) &&
    isShort(160)(value.label) &&
    isAbsentOr(value.description, isShort(280)) &&
    isAbsentOr(value.recommended, isBoolean));

const isQuestion = (value: unknown, members: readonly string[]): boolean =>
  isQuestionText(value) &&
  hasOnly(value, members) &&
  FLAGS.every((name) => isAbsentOr(value[name], isBoolean)) &&
  listOf(value.options).every(
    (option) => isText(option) || hasOnly(objectOf(option), ['label', 'description', 'recommended']),
  );

function normalized(given: JsonObject, index: number): ControllerQuestion {
  const { id, header, question, options, multiple, multiSelect, allowOther, required } = given;
  return {
    id: textOf(id) || `question-${index + 1}`,
    ...(isNonEmptyText(header) && { header }),
    question: textOf(question),
    options: listOf(options).map((option) => {
      if (isText(option)) return { label: option };
      const { label, description, recommended } = option as JsonObject;
      return {
        label: textOf(label),
        ...(isNonEmptyText(description) && { description }),
        ...(recommended === true && { recommended: true as const }),
      };
    }),
    multiple: multiple === true || multiSelect === true,
    allowOther: allowOther !== false,
    required: required !== false,
  };
}

/** Where nothing but the options is allowed, one of them has to be in it. */
export const isAnswerTo = ({ questions }: ControllerQuestionRequest, answer: string): boolean =>
  questions.every(
    ({ options, allowOther, required }) =>
      allowOther || !required || options.length === 0 || options.some(({ label }) => answer.includes(label)),
  );

/** Whether it may be meant as a yes: an agent can ask for the words that stand on the buttons, too. */
export const soundsLikeYes = ({ options }: ControllerQuestionRequest, said: string): boolean =>
  agrees(said) || options.some((label) => said.toLowerCase().startsWith(label.toLowerCase()));

export type QuestionFault = 'AGENT_QUESTION_BATCH_REQUIRED_SINGLE' | 'AGENT_QUESTION_PARAMS_INVALID';
export type QuestionReading =
  | { readonly question: ControllerQuestionRequest; readonly native: boolean }
  | { readonly error: QuestionFault };

export interface ProviderReplyCalls {
  readonly text?: string;
  readonly toolCalls?: readonly Partial<ProviderToolCall>[];
}

const INVALID = { error: 'AGENT_QUESTION_PARAMS_INVALID' } as const;

/** Nothing when the reply asks nothing. A question stands alone: what is decided may change all the rest. */
export function parseProviderQuestion({
  text = '',
  toolCalls = [],
}: ProviderReplyCalls): QuestionReading | undefined {
  const native = toolCalls.length > 0;
  const value = native ? toolCalls : parseWholeJsonValue(text);
  const envelope = objectOf(value);
  const isEnvelope = Array.isArray(envelope.tool_calls);
  const calls: JsonObject[] = (
    Array.isArray(value) ? value : isEnvelope ? listOf(envelope.tool_calls) : [value]
  ).map(objectOf);
  const asked = calls.find(({ method }) => method === QUESTION_METHOD);
  if (!asked) return undefined;
  if (isEnvelope && !hasOnly(envelope, ['tool_calls'])) return INVALID;
  if (calls.length > 1) return { error: 'AGENT_QUESTION_BATCH_REQUIRED_SINGLE' };
  const isWhole = native
    ? objectOf(asked.validation).ok === true
    : hasOnly(asked, ['callId', 'method', 'params']);
  const question = isWhole ? validateQuestionParams(textOf(asked.callId), asked.params) : undefined;
  return question ? { question, native } : INVALID;
}

const CORRECTIONS: Readonly<Record<QuestionFault, string>> = {
  AGENT_QUESTION_BATCH_REQUIRED_SINGLE: 'Ask one question by itself. Nothing was run.',
  AGENT_QUESTION_PARAMS_INVALID:
    'Ask it in its plain form, with the members that its description names and no others. Nothing was asked.',
};

export const questionFault = (code: QuestionFault) => ({ code, message: CORRECTIONS[code] });

/** For a model that has asked in words. */
export const answerInWords = (callId: string, answer: string): string =>
  `The user has answered your question ${callId}: ${JSON.stringify(answer)}. Keep to it, and go on with the request.`;
