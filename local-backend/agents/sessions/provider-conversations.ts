// Which conversation a provider goes on with for one of ours. The binding outlives the server.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { AgentContextUsage } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, isObject } from '../../../config/contracts/json-values.ts';
import { replaceCacheFileSync } from '../../files/atomic-file.ts';
import { openOwnValues } from '../../files/own-marks.ts';
import { readSettingsFile } from '../../files/settings-file.ts';

export interface NativeConversationBinding {
  readonly provider: string;
  readonly providerScope: string;
  readonly conversationId: string;
  readonly updatedAt: number;
  readonly contextUsage?: AgentContextUsage;
  /** Of the tools that the provider was told of when the conversation began; it hears of no others. */
  readonly toolFingerprint?: string;
  /** Of a program that keeps away from the data. Those of earlier versions were begun beside it, and may be looked for there. */
  readonly isApart?: true;
  /** Something was said in it on a phone. */
  readonly onPhone?: true;
}

type RememberedFacts = Pick<NativeConversationBinding, 'contextUsage' | 'toolFingerprint' | 'isApart'>;

export interface BoundThread {
  provider: string;
  /** Under which name the provider's conversations are kept. */
  scope: string;
  threadKey: string;
  /** A copy of a project, which may come back from somebody, has conversations of the same names. */
  projectId?: string;
  /** A phone speaks in it now. */
  onPhone?: true;
}

export interface ProviderConversations {
  find(thread: BoundThread): NativeConversationBinding | undefined;
  /** What isn't given stays as long as the conversation does. */
  remember(thread: BoundThread, conversationId: string, facts?: RememberedFacts): void;
  /** Answers those of the providers that belonged to it. */
  forget(deleted: Deleted): string[];
  /** In which anything was said on a phone. */
  spokenOnPhones(): Deleted[];
}

/** One of ours, or all those of a project. */
export interface Deleted {
  threadKey?: string;
  projectId?: string;
}

export const wasDeleted = (thread: Deleted, { threadKey, projectId }: Deleted): boolean =>
  (Boolean(threadKey) && thread.threadKey === threadKey) ||
  (Boolean(projectId) && thread.projectId === projectId);

const begunAs = ({ conversationId, isApart }: Partial<NativeConversationBinding>) =>
  isApart ? [conversationId, isApart] : conversationId;

const MAX_BINDINGS = 500;
const THREAD_KEY = /^[A-Za-z0-9_-]{3,120}$/;

export function createProviderConversations(file: string): ProviderConversations {
  /** A binding that is lost costs a new transcript, seeded from the conversation. */
  const read = () => (readSettingsFile(file) ?? {}) as Record<string, NativeConversationBinding>;
  /**
   * In one that came with somebody else's projects, a model would have heard anything as its user's words. Nor does a program that kept
   * away from them go on among them.
   */
  const begunHere = openOwnValues('own-provider-conversations', file, () =>
    Object.values(read()).filter(isObject).map(begunAs),
  );

  function find(thread: BoundThread): NativeConversationBinding | undefined {
    const bindings = read();
    const key = keysOf(thread).find((each) => Object.hasOwn(bindings, each));
    const entry = key === undefined ? undefined : bindings[key];
    const counts =
      isObject(entry) &&
      entry.providerScope === thread.scope &&
      isNonEmptyText(entry.conversationId) &&
      begunHere.has(begunAs(entry));
    return counts ? entry : undefined;
  }

  function write(bindings: readonly (readonly [string, NativeConversationBinding])[]): void {
    mkdirSync(dirname(file), { recursive: true });
    replaceCacheFileSync(file, [Buffer.from(JSON.stringify(Object.fromEntries(bindings)))]);
  }

  return Object.freeze({
    find,
    forget(deleted: Deleted) {
      const all = Object.entries(read());
      const own = all.filter(([key]) => {
        const [threadKey = '', projectId = ''] = key.split(':').reverse();
        return wasDeleted({ threadKey, projectId }, deleted);
      });
      if (own.length > 0) write(all.filter((entry) => !own.includes(entry)));
      return own.map(([, { conversationId }]) => conversationId);
    },
    spokenOnPhones: () =>
      Object.entries(read())
        .filter(([, { onPhone }]) => onPhone)
        .map(([key]) => ({ threadKey: key.slice(key.lastIndexOf(':') + 1) })),
    remember(thread: BoundThread, conversationId: string, facts: RememberedFacts = {}) {
      const known = find(thread);
      const kept = known?.conversationId === conversationId ? known : undefined;
      const contextUsage = facts.contextUsage ?? kept?.contextUsage;
      const toolFingerprint = facts.toolFingerprint ?? kept?.toolFingerprint;
      const isApart = facts.isApart ?? kept?.isApart;
      const onPhone = thread.onPhone ?? kept?.onPhone;
      const { provider, scope } = thread;
      const entry: NativeConversationBinding = {
        provider,
        providerScope: scope,
        conversationId,
        updatedAt: Date.now(),
        ...(contextUsage && { contextUsage }),
        ...(toolFingerprint && { toolFingerprint }),
        ...(isApart && { isApart }),
        ...(onPhone && { onPhone }),
      };
      begunHere.add(begunAs(entry));
      const keys = keysOf(thread);
      const newest = Object.entries(read())
        .filter(([key]) => !keys.includes(key))
        .sort(([, one], [, other]) => other.updatedAt - one.updatedAt);
      write([[keys[0]!, entry], ...newest.slice(0, MAX_BINDINGS - 1)]);
    },
  });
}

/** Earlier versions named no project: whoever goes on first with such a conversation has it. */
function keysOf({ scope, threadKey, projectId }: BoundThread): string[] {
  const key = threadKey.trim();
  if (!THREAD_KEY.test(key)) throw failure('AGENT_THREAD_KEY_INVALID', { text: '逻辑对话标识无效' });
  return [...(projectId ? [`${scope}:${projectId}:${key}`] : []), `${scope}:${key}`];
}
