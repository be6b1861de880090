// The Codex tools that stay open, one for each conversation and model. A conversation has one turn at a time; one that is being
// stopped is waited for, since two tools must never write on one thread.
import type { AgentContextUsage } from '../../../config/contracts/agents/turn-events.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import type { ProcessTurnPlan } from '../drivers/provider-driver.ts';
import { environmentFor } from '../providers/cli-command.ts';
import type { CliProviderDiscovery } from '../providers/cli-discovery.ts';
import {
  type BoundThread,
  type Deleted,
  type ProviderConversations,
  wasDeleted,
} from '../sessions/provider-conversations.ts';
import {
  type CodexAppServerSession,
  type CodexSessionOptions,
  createCodexAppServerSession,
} from './app-server-session.ts';
import { toolFingerprint } from './tool-broker.ts';
import type { HostToolDeclaration } from './turn-projections.ts';

export interface CodexSessionsOptions {
  conversations: ProviderConversations;
  /** The folder that the tools work in. They go by the settings that lie there. */
  cwd: string;
  mediaDiagnostic?: CodexSessionOptions['mediaDiagnostic'];
  discovery: Pick<CliProviderDiscovery, 'bindNativeSession'>;
  createSession?: (options: CodexSessionOptions) => CodexAppServerSession;
}

export interface CodexLease {
  readonly session: CodexAppServerSession;
  /** The session stays for the next turn. */
  release(): void;
  /** Ends the turn, and the tool with all that it has started. */
  stop(): Promise<void>;
}

export interface CodexSessions {
  /** For one turn with these tools; nothing while another turn runs. */
  lease(
    thread: BoundThread,
    plan: ProcessTurnPlan,
    tools: readonly HostToolDeclaration[],
  ): Promise<CodexLease | undefined>;
  /** Without a turn. Nothing is told of a conversation that Codex doesn't know. */
  readNativeContextUsage(thread: BoundThread, plan: ProcessTurnPlan): Promise<AgentContextUsage | undefined>;
  /** Or only those of conversations that were deleted. */
  closeAll(deleted?: Deleted): Promise<void>;
  /** Whether none is open. */
  isIdle(): boolean;
}

interface LiveSession {
  readonly thread: BoundThread;
  readonly session: CodexAppServerSession;
  /** None, while the session was only opened to look at the conversation. */
  tools?: string;
}

interface Holder {
  isStopping: boolean;
  readonly over: PromiseWithResolvers<void>;
}

export function createCodexSessions({
  conversations,
  cwd,
  discovery,
  mediaDiagnostic,
  createSession = createCodexAppServerSession,
}: CodexSessionsOptions): CodexSessions {
  const live = new Map<string, LiveSession>();
  const holders = new Map<string, Holder>();
  const reading = new Map<string, Promise<AgentContextUsage | undefined>>();

  function open(
    thread: BoundThread,
    plan: ProcessTurnPlan,
    more: Pick<CodexSessionOptions, 'conversationId' | 'dynamicTools' | 'onConversation'>,
  ): CodexAppServerSession {
    const key = keyOf(thread, plan);
    const { command, model, reasoningEffort, reasoningSummary } = plan;
    const environment = environmentFor(plan);
    const session = createSession({
      command,
      model,
      ...(reasoningEffort && { reasoningEffort }),
      ...(reasoningSummary !== undefined && { reasoningSummary }),
      cwd,
      env: environment,
      ...(mediaDiagnostic && { mediaDiagnostic }),
      onExit() {
        if (live.get(key)?.session === session) live.delete(key);
      },
      ...more,
    });
    discovery.bindNativeSession({ command, env: environment }, session);
    return session;
  }

  async function end(key: string): Promise<void> {
    const known = live.get(key);
    live.delete(key);
    await known?.session.close();
  }

  function sessionFor(
    thread: BoundThread,
    plan: ProcessTurnPlan,
    tools: readonly HostToolDeclaration[],
    fingerprint: string,
  ): CodexAppServerSession {
    const binding = conversations.find(thread);
    // Codex hears of tools only when a thread begins.
    const isSameSurface = !binding?.toolFingerprint || binding.toolFingerprint === fingerprint;
    const session = open(thread, plan, {
      ...(binding && isSameSurface && { conversationId: binding.conversationId }),
      dynamicTools: tools,
      onConversation: (id) =>
        conversations.remember(thread, id, { toolFingerprint: fingerprint, isApart: true }),
    });
    live.set(keyOf(thread, plan), { thread, session, tools: fingerprint });
    return session;
  }

  /** Takes the conversation up without a turn, so that its next message is answered at once. */
  async function visibleSession(
    thread: BoundThread,
    plan: ProcessTurnPlan,
    conversationId: string,
  ): Promise<CodexAppServerSession | undefined> {
    const key = keyOf(thread, plan);
    const known = live.get(key)?.session;
    if (known && (known.threadId || known.requestedThreadId) === conversationId) return known;
    if (known?.busy || holders.has(key)) return undefined;
    if (known) {
      await end(key);
      // Somebody else may have opened it meanwhile.
      return visibleSession(thread, plan, conversationId);
    }
    const onConversation = (id: string) => {
      if (conversations.find(thread)?.conversationId === conversationId) conversations.remember(thread, id);
    };
    const session = open(thread, plan, { conversationId, onConversation });
    live.set(key, { thread, session });
    return session;
  }

  async function askForUsage(thread: BoundThread, session: CodexAppServerSession, conversationId: string) {
    const usage = await session.readContextUsage();
    if (!usage || conversations.find(thread)?.conversationId !== conversationId) return undefined;
    conversations.remember(thread, conversationId, { contextUsage: usage });
    return usage;
  }

  return Object.freeze({
    async readNativeContextUsage(thread, plan) {
      const { conversationId, contextUsage } = conversations.find(thread) ?? {};
      if (plan.protocol !== 'codex-app-server.v2' || !conversationId) return undefined;
      const session = await visibleSession(thread, plan, conversationId);
      if (isFiniteNumber(contextUsage?.providerInputTokens)) return contextUsage;
      if (!session) return undefined;
      const key = keyOf(thread, plan);
      const asked =
        reading.get(key) ?? askForUsage(thread, session, conversationId).finally(() => reading.delete(key));
      reading.set(key, asked);
      return asked;
    },
    async lease(thread, plan, tools) {
      const key = keyOf(thread, plan);
      for (let holder = holders.get(key); holder; holder = holders.get(key)) {
        if (!holder.isStopping) return undefined;
        await holder.over.promise;
      }
      const own: Holder = { isStopping: false, over: Promise.withResolvers() };
      holders.set(key, own);
      const release = () => {
        if (holders.get(key) === own) holders.delete(key);
        own.over.resolve();
      };
      try {
        const fingerprint = toolFingerprint(tools);
        const known = live.get(key);
        // A thread that was only looked at goes on, if it knows these tools.
        const isUnbound = known && known.tools === undefined;
        if (isUnbound && conversations.find(thread)?.toolFingerprint === fingerprint) {
          known.session.bindDynamicTools(tools);
          known.tools = fingerprint;
        }
        const isBound = known?.tools === fingerprint;
        if (known && !isBound) await end(key);
        const session = known && isBound ? known.session : sessionFor(thread, plan, tools, fingerprint);
        return {
          session,
          release,
          async stop() {
            own.isStopping = true;
            try {
              await session.interrupt();
            } finally {
              if (live.get(key)?.session === session) live.delete(key);
              await session.close().finally(release);
            }
          },
        };
      } catch (error) {
        release();
        throw error;
      }
    },
    isIdle: () => live.size === 0,
    async closeAll(deleted) {
      const closing = [...live].filter(([, { thread }]) => !deleted || wasDeleted(thread, deleted));
      await Promise.all(closing.map(([key]) => end(key)));
    },
  } satisfies CodexSessions);
}

const keyOf = ({ provider, projectId, threadKey }: BoundThread, { model }: ProcessTurnPlan): string =>
  JSON.stringify([provider, model, projectId, threadKey]);
