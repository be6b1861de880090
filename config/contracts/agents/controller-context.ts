// What the workspace itself says in one turn of a request: the user's words, the stage, and the blocks of its prompt. Only the
// mark that a stored message carries tells that it comes from here, never its text.
import { isNonEmptyText, isObject, isPositiveWhole, isText, type JsonObject } from '../json-values.ts';
import { sha256Hex } from '../values/sha256.ts';
import type { AgentControllerRun } from './controller-runs.ts';
import {
  agentAuthoredUserText,
  agentSteeringAuthoredText,
  appliedSteeringInputs,
  currentUserRequestContinuation,
} from './steering.ts';

export const FORMAT = 'agent-controller-context.v1';
export const SECTION_IDS = [
  'request',
  'continuation',
  'stage',
  'evidence',
  'planning',
  'execution',
  'memory',
] as const;
/** What a turn is told that only brings the results of its calls. */
export const GO_ON = 'Go on with the request.';
/** Under which a message of a transcript carries its mark. No provider gets to see it. */
export const PRIVATE_MESSAGE_FIELD = '__controllerContext';

export type ControllerContextSections = Readonly<Record<(typeof SECTION_IDS)[number], string>>;

export interface ControllerHumanMessage {
  readonly id: string;
  readonly text: string;
}

export interface ControllerContextSnapshot {
  readonly format: typeof FORMAT;
  readonly rootRequestId: string;
  readonly projectId: string;
  readonly threadKey: string;
  readonly stage: string;
  readonly startedAt: string;
  readonly providerTurnCount: number;
  readonly humanMessages: readonly ControllerHumanMessage[];
  readonly sections: ControllerContextSections;
}

export interface ControllerMessageSource {
  readonly format: typeof FORMAT;
  readonly rootRequestId: string;
  readonly startedAt: string;
  readonly kind: 'human' | 'context';
  readonly id: string;
  readonly sequence: number;
  readonly removed?: true;
}

const TEXTS = ['rootRequestId', 'projectId', 'threadKey', 'stage', 'startedAt'] as const;
const MAX_KEY = 120;

const invalid = () => new Error('AGENT_CONTROLLER_CONTEXT_INVALID');
const isSection = (id: unknown) => (SECTION_IDS as readonly unknown[]).includes(id);

/** With the members that belong to it, in their order: its text is what gets digested. */
export function controllerContextSnapshot(value: unknown): ControllerContextSnapshot {
  if (!isObject(value) || value.format !== FORMAT) throw invalid();
  const { providerTurnCount, humanMessages, sections } = value;
  const isSound =
    TEXTS.every((name) => isNonEmptyText(value[name])) &&
    isPositiveWhole(providerTurnCount) &&
    isObject(sections) &&
    Object.keys(sections).every(isSection) &&
    SECTION_IDS.every((id) => isText(sections[id]));
  if (!isSound) throw invalid();
  return {
    format: FORMAT,
    ...(Object.fromEntries(TEXTS.map((name) => [name, value[name]])) as Record<
      (typeof TEXTS)[number],
      string
    >),
    providerTurnCount,
    humanMessages: humanMessagesIn(humanMessages),
    sections: Object.fromEntries(SECTION_IDS.map((id) => [id, sections[id]])) as ControllerContextSections,
  };
}

function humanMessagesIn(given: unknown): ControllerHumanMessage[] {
  if (!Array.isArray(given)) throw invalid();
  const known = new Set<string>();
  const messages = given.map((message: unknown) => {
    const isSound = isObject(message) && isNonEmptyText(message.id) && isText(message.text);
    if (!isSound || known.has(String(message.id))) throw invalid();
    const { id, text } = message as unknown as ControllerHumanMessage;
    known.add(id);
    return { id, text };
  });
  if (messages[0]?.id !== 'initial') throw invalid();
  return messages;
}

export function controllerContextPrompt(sections: ControllerContextSections): string {
  const { request, continuation, stage, evidence, planning, execution, memory } = sections;
  const parts = [
    currentUserRequestContinuation(request, continuation),
    stage,
    evidence,
    planning,
    execution && `[Host execution context]\n${execution}`,
  ];
  const prompt = parts.filter((part) => part !== '').join('\n\n');
  return memory ? `${prompt}\n\n${memory}` : prompt;
}

/** What a turn was prepared with, as one text: whoever checks it must get the same. */
export function controllerContextBindingText(value: unknown, systemPrompt: unknown, prompt: unknown): string {
  const snapshot = controllerContextSnapshot(value);
  const isWhole =
    isText(systemPrompt) &&
    isText(prompt) &&
    prompt.trim() === controllerContextPrompt(snapshot.sections).trim();
  if (!isWhole) throw invalid();
  return JSON.stringify({ snapshot, systemPrompt: systemPrompt.trim(), prompt: prompt.trim() });
}

export async function controllerContextDigest(
  value: unknown,
  systemPrompt: unknown,
  prompt: unknown,
): Promise<string> {
  return sha256Hex(controllerContextBindingText(value, systemPrompt, prompt));
}

export function controllerContextHumanMessages({
  userText,
  events,
}: Pick<AgentControllerRun, 'userText' | 'events'>): ControllerHumanMessage[] {
  const added = appliedSteeringInputs(events).map((input) => ({
    id: `steering:${input.id}`,
    text: agentSteeringAuthoredText(input),
  }));
  return [{ id: 'initial', text: agentAuthoredUserText(userText) }, ...added];
}

/** As providers may name a conversation. */
export const controllerContextThreadKey = (threadKey: string): string =>
  threadKey.replace(/[^A-Za-z0-9_-]/g, '_').slice(-MAX_KEY);

/** From where a message comes that the workspace wrote. */
export function controllerMessageSource(message: JsonObject): ControllerMessageSource | undefined {
  const mark = message[PRIVATE_MESSAGE_FIELD];
  if (message.role !== 'user' || !isObject(mark)) return undefined;
  const { format, rootRequestId, startedAt, kind, id, sequence } = mark;
  const isMark =
    format === FORMAT &&
    isNonEmptyText(rootRequestId) &&
    isText(startedAt) &&
    (kind === 'human' || (kind === 'context' && isSection(id))) &&
    isNonEmptyText(id) &&
    isPositiveWhole(sequence);
  return isMark ? (mark as unknown as ControllerMessageSource) : undefined;
}
