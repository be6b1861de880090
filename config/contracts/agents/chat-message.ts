// One entry of a conversation with the agent: what a person said, what the agent answered, and each thing it did.
import { isFiniteNumber, isObject, isText, type JsonObject } from '../json-values.ts';

export type ChatMessageKind =
  | 'message'
  | 'production-plan'
  | 'todo'
  | 'tool'
  | 'thinking'
  | 'question'
  | 'approval'
  | 'media'
  | 'failure'
  | 'retry'
  | 'verification'
  | 'unknown-outcome'
  | 'child-agent'
  | 'progress';

export type ChatMessageStatus =
  | 'running'
  | 'pending'
  | 'blocked'
  | 'completed'
  | 'succeeded'
  | 'failed'
  | 'cancelled'
  | 'waiting-question'
  | 'waiting-approval'
  | 'outcome-unknown'
  | 'accepting'
  | 'accepted'
  | 'applied'
  | 'rejected';

export interface AgentChatMessage {
  readonly id: string;
  readonly role: 'user' | 'assistant';
  /** A plain message where it is absent. */
  readonly kind?: ChatMessageKind;
  readonly text: string;
  readonly status?: ChatMessageStatus;
  readonly error?: boolean;
  readonly requestId?: string;
  /** The answer that it belongs to. */
  readonly parentId?: string;
  readonly createdAt: number;
  readonly data?: JsonObject;
  /** Its user has pasted a text into it that somebody else may have written. */
  readonly ofOthers?: true;
  readonly [member: string]: unknown;
}

export interface AgentConversation {
  readonly id: string;
  readonly projectId: string;
  readonly canvasId?: string;
  readonly title: string;
  /** An agent has given it a name that had read what others wrote: they may have told it which. */
  readonly ofOthers?: true;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly providerSessions: JsonObject;
  readonly status?: 'open' | 'closed';
  readonly messages: readonly AgentChatMessage[];
  readonly [member: string]: unknown;
}

/** Members that change while a person reads and types, without a change of the conversation itself. */
export const VIEW_KEYS: readonly string[] = Object.freeze([
  'draft',
  'composerReferences',
  'composerTokens',
  'selectedSkillId',
  'automaticPaused',
  'scrollTop',
  'scrollIndex',
  'reasoningIntents',
  'updatedAt',
]);

type IsSound = (value: unknown) => boolean;
const isList: IsSound = (value) => Array.isArray(value);
/** Who reads at the end has no place in the list, for one. */
const orNone =
  (isSound: IsSound): IsSound =>
  (value) =>
    value === null || isSound(value);
const [text, list, number] = [isText, isList, isFiniteNumber].map(orNone) as [IsSound, IsSound, IsSound];
const FORMS: Readonly<Record<string, IsSound>> = {
  ...{ title: isText, messages: isList, providerSessions: isObject },
  ...{ status: text, draft: text, selectedSkillId: text, canvasId: text },
  ...{ createdAt: number, updatedAt: number, scrollTop: number, scrollIndex: number },
  ...{ queue: list, branchedFrom: list, composerTokens: list, composerReferences: list },
};

/** Those that no page could show: with one of them, the whole chat would be gone. */
export const misshapenMembers = (conversation: JsonObject): string[] =>
  Object.entries(FORMS).flatMap(([name, isSound]) =>
    conversation[name] === undefined || isSound(conversation[name]) ? [] : name,
  );
