// A question that a request hangs on: what of it can be understood, and the form in which it is asked and kept.
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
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
  textOf,
} from '../../../config/contracts/json-values.ts';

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

export interface ControllerQuestionRequest {
  readonly callId: string;
  readonly question: string;
  readonly options: readonly string[];
  readonly questions: readonly ControllerQuestion[];
}

export const QUESTION_METHOD = 'agent.question';
const CALL_ID = /^[a-zA-Z0-9][a-zA-Z0-9:_-]{0,119}$/;
const MAX_QUESTIONS = 6;
const MAX_OPTIONS = 8;
const FLAGS = ['multiple', 'multiSelect', 'allowOther', 'required'];
const MEMBERS = ['question', 'header', 'options', ...FLAGS];

const isShort = (most: number) => (value: unknown) => isNonBlank(value) && isTextUpTo(value, most);

/** Nothing for one that can't be asked as it is. */
export function validateQuestionParams(
  callId: string,
  params: unknown,
): ControllerQuestionRequest | undefined {
  if (!CALL_ID.test(callId) || !isObject(params)) return undefined;
  const isList = 'questions' in params;
  if (isList && !hasOnly(params, ['questions'])) return undefined;
  const given = isList ? listOf(params.questions) : [params];
  const isSound =
    given.length >= 1 &&
    given.length <= MAX_QUESTIONS &&
    given.every((question) => isQuestion(question, isList ? [...MEMBERS, 'id'] : MEMBERS));
  if (!isSound) return undefined;
  const questions = (given as JsonObject[]).map(normalized);
  const [first] = questions;
  const isDistinct =
    areDistinct(questions.map(({ id }) => id)) &&
    questions.every(({ options }) => areDistinct(options.map(({ label }) => label)));
  if (!first || !isDistinct) return undefined;
  return { callId, question: first.question, options: first.options.map(({ label }) => label), questions };
}

const areDistinct = (texts: readonly string[]) => new Set(texts).size === texts.length;

function isQuestion(value: unknown, members: readonly string[]): boolean {
  if (!isObject(value) || !hasOnly(value, members)) return false;
  const { question, header, id, options } = value;
  return (
    isShort(1000)(question) &&
    isAbsentOr(header, isShort(80)) &&
    isAbsentOr(id, isShort(80)) &&
    FLAGS.every((name) => isAbsentOr(value[name], isBoolean)) &&
    (options === undefined ||
      (Array.isArray(options) && options.length <= MAX_OPTIONS && options.every(isOption)))
  );
}

const isOption = (value: unknown): boolean =>
  isShort(160)(value) ||
  (isObject(value) &&
    hasOnly(value, ['label', 'description', 'recommended']) &&
    isShort(160)(value.label) &&
    isAbsentOr(value.description, isShort(280)) &&
    isAbsentOr(value.recommended, isBoolean));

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

export type QuestionReading =
  | { readonly question: ControllerQuestionRequest }
  | { readonly error: 'AGENT_QUESTION_BATCH_REQUIRED_SINGLE' | 'AGENT_QUESTION_PARAMS_INVALID' };

/** Nothing when the reply asks nothing. A question stands alone: what is decided may change all the rest. */
export function questionIn(calls: readonly Partial<ProviderToolCall>[]): QuestionReading | undefined {
  const asked = calls.find(({ method }) => method === QUESTION_METHOD);
  if (!asked) return undefined;
  if (calls.length > 1) return { error: 'AGENT_QUESTION_BATCH_REQUIRED_SINGLE' };
  const isValid = asked.validation?.ok !== false;
  const question = isValid ? validateQuestionParams(asked.callId ?? '', asked.params) : undefined;
  return question ? { question } : { error: 'AGENT_QUESTION_PARAMS_INVALID' };
}
