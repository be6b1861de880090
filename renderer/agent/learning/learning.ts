// After an answer the agent keeps what will still hold later, and notices when it has worked out something worth a skill. It takes
// no time of the answer, and whatever goes wrong in it changes nothing there.
import {
  MEMORY_INSTRUCTION,
  SKILL_INSTRUCTION,
} from '../../../config/contracts/agents/learning-instructions.ts';
import { callerText, failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { isPersistencePreparing } from '../../persistence/persistence-registry.ts';
import type { ApplicationSettings } from '../../settings/application-settings.ts';
import { ofScope } from '../../settings/memory-entry.ts';
import type { MemoryLearningEvent } from '../answers/memory-notice.ts';
import type { AgentTransport, ChosenProvider } from '../turns/agent-transport.ts';
import { LearningCancelled, runBackgroundLearningTask } from './background-task.ts';
import { jsonObjectIn } from './json-reply.ts';
import { learnedMemories, relevantMemories } from './memories.ts';
import { persistentMemoryContext } from './memory-context.ts';
import {
  installSkillCandidate,
  parseSkillCandidate,
  readInstalledSkills,
  type SkillCandidate,
} from './skill-candidate.ts';
import {
  type MemoryPlace,
  persistProjectMemory,
  persistUserMemory,
  readMemories,
} from './stored-memories.ts';

export interface AnsweredMessage {
  readonly chosen: ChosenProvider;
  readonly userText: string;
  readonly assistantText: string;
  /** What was done for it, and has been proved. */
  readonly evidence: readonly string[];
}

/** Each replaces what was told of the same subject before. */
export type LearningNotice =
  | ({ readonly about: 'memory' } & MemoryLearningEvent)
  | { readonly about: 'skill'; readonly phase: 'idle' }
  | { readonly about: 'skill'; readonly phase: 'organizing' }
  | { readonly about: 'skill'; readonly phase: 'installing' | 'installed'; readonly name: string }
  | {
      readonly about: 'skill';
      readonly phase: 'candidate';
      readonly name: string;
      accept(): void;
    }
  | { readonly about: 'skill'; readonly phase: 'failed'; readonly reason: Said };

export interface LearningHost extends MemoryPlace {
  readonly transport: Pick<AgentTransport, 'background'>;
  settings(): ApplicationSettings;
  /** Once nobody waits for an answer: what is learned also writes to the project. */
  quiet(): Promise<void>;
  tell(notice: LearningNotice): void;
}

export interface Learning {
  /** What is known already, for the model. */
  recall(userText: string): Promise<string>;
  /** In its own time. Whatever becomes of it, nobody has to wait for it. */
  learnFrom(message: AnsweredMessage): void;
}

const MEMORY_MS = 90_000;
const SKILL_MS = 120_000;
const CATALOG_MS = 15_000;
const MAX_TEXT = 6000;
const MAX_EVIDENCE = 12_000;
const MAX_KNOWN = 40;
/** Who talks fast is not learned from word by word. */
const MOST_WAITING = 8;

const section = (title: string, text: string) => `[${title}]\n${text}`;

export function createLearning(host: LearningHost): Learning {
  const { projectId, transport, tell } = host;
  const waiting: AnsweredMessage[] = [];
  let isLearning = false;
  /** The newest proposal counts. */
  let proposals = 0;

  const ask = (systemPrompt: string, prompt: string, of: string, { chosen }: AnsweredMessage) => {
    const thread = `${of}-${randomUUID()}`;
    return (signal: AbortSignal) =>
      transport.background({ ...chosen, prompt, systemPrompt, projectId, threadKey: thread, signal });
  };

  /** How many things were new. */
  async function learnMemories(message: AnsweredMessage): Promise<number> {
    const { loadUserMemory, memoryCompactionEnabled } = host.settings();
    const known = await readMemories(host, loadUserMemory !== false);
    const relevant = relevantMemories(known, message.userText, { limit: MAX_KNOWN, withPreferences: true });
    const prompt = [
      section(
        'Memories',
        relevant.map(({ scope, name, body }) => `- (${scope}) ${name}: ${body}`).join('\n') || '-',
      ),
      section('User', message.userText.slice(0, MAX_TEXT)),
      section('Agent', message.assistantText.slice(0, MAX_TEXT)),
    ].join('\n\n');
    const limits = { projectId, timeoutMs: MEMORY_MS };
    const reply = await runBackgroundLearningTask(
      ask(MEMORY_INSTRUCTION, prompt, 'memory-organizer', message),
      { ...limits, timeoutText: '整理记忆超时', onExit: 'cancel' },
    );
    const learned = learnedMemories(jsonObjectIn(reply));
    if (learned.length === 0 || isPersistencePreparing()) return 0;
    const compacts = memoryCompactionEnabled !== false;
    const timeoutText = `记忆保存或读回超时：${MEMORY_MS / 1000} 秒（阶段 persist）；未确认长期记忆已落盘`;
    await runBackgroundLearningTask(
      async () => {
        await persistProjectMemory(ofScope(learned, 'project'), host, compacts);
        await persistUserMemory(ofScope(learned, 'user'), host, compacts);
      },
      { ...limits, timeoutText, onExit: 'finish' },
    );
    return learned.length;
  }

  async function organizeMemories(message: AnsweredMessage): Promise<void> {
    const own = { about: 'memory', operationId: randomUUID() } as const;
    tell({ ...own, status: 'organizing' });
    try {
      const learned = await learnMemories(message);
      tell({ ...own, status: learned > 0 ? 'learned' : 'dismiss', learned });
    } catch (error) {
      const { code } = failureOf(error);
      const isCancelled = error instanceof LearningCancelled;
      const why = { status: 'failed', message: callerText(failureOf(error)), code } as const;
      tell({ ...own, ...(isCancelled ? { status: 'dismiss' } : why) });
    }
  }

  async function findSkill(message: AnsweredMessage): Promise<void> {
    proposals += 1;
    const own = proposals;
    const isCurrent = () => own === proposals && !isPersistencePreparing();
    tell({ about: 'skill', phase: 'organizing' });
    const installed = await runBackgroundLearningTask(() => readInstalledSkills(host.backend()), {
      projectId,
      timeoutMs: CATALOG_MS,
      timeoutText: '读取已安装 Skill 超时，未继续自动沉淀',
      onExit: 'cancel',
    });
    const prompt = [
      section(
        '已安装的 Skill',
        installed.map(({ name, description }) => `- ${name}: ${description}`).join('\n') || '（无）',
      ),
      section('本轮用户请求', message.userText.slice(0, MAX_TEXT)),
      section('本轮Agent最终回复（待核实声明）', message.assistantText.slice(0, MAX_TEXT)),
      section(
        '宿主工具证据',
        (message.evidence.join('\n') || '无已验证工具回执；不得声明运行成功').slice(0, MAX_EVIDENCE),
      ),
    ].join('\n\n');
    const reply = await runBackgroundLearningTask(
      ask(SKILL_INSTRUCTION, prompt, 'skill-organizer', message),
      {
        projectId,
        timeoutMs: SKILL_MS,
        timeoutText: '沉淀 Skill 超时',
        onExit: 'cancel',
      },
    );
    const candidate = parseSkillCandidate(reply);
    if (!isCurrent()) return;
    const isNew = candidate && !installed.some(({ name }) => name === candidate.name);
    if (isNew && host.settings().autoSkillCrystallization !== false) offer(candidate, isCurrent);
    else tell({ about: 'skill', phase: 'idle' });
  }

  function offer(candidate: SkillCandidate, isCurrent: () => boolean): void {
    const { name } = candidate;
    let isOpen = true;
    async function install(): Promise<void> {
      tell({ about: 'skill', phase: 'installing', name });
      const answer = await installSkillCandidate(candidate, host.backend());
      if (!isCurrent()) return;
      if (answer.ok) tell({ about: 'skill', phase: 'installed', name });
      else tell({ about: 'skill', phase: 'failed', reason: answer.message });
    }
    const fail = (error: unknown) => tell({ about: 'skill', phase: 'failed', reason: failureOf(error) });
    tell({
      about: 'skill',
      phase: 'candidate',
      name,
      accept() {
        if (isOpen && isCurrent()) void install().catch(fail);
        isOpen = false;
      },
    });
  }

  async function lookForSkill(message: AnsweredMessage): Promise<void> {
    try {
      await findSkill(message);
    } catch (error) {
      const isCancelled = error instanceof LearningCancelled;
      const failed = { about: 'skill', phase: 'failed', reason: failureOf(error) } as const;
      tell(isCancelled ? { about: 'skill', phase: 'idle' } : failed);
    }
  }

  return Object.freeze({
    async recall(userText: string) {
      const entries = await readMemories(host, host.settings().loadUserMemory !== false).catch(() => []);
      return persistentMemoryContext(entries, { projectId, query: userText, settings: host.settings() });
    },
    learnFrom(message: AnsweredMessage) {
      const isWorthless = message.userText.trim() === '' || message.assistantText.trim() === '';
      // To learn isn't worth the start of a program. A phone knows neither the user's memories nor whether he wants any.
      const mayKeep = host.backend().offers('agentUserMemorySave');
      const isTooDear = host.settings().agentDispatchBudgetPolicy?.auxiliaryProviderRequests === 0;
      if (isWorthless || isTooDear || !mayKeep || message.chosen.provider.endsWith('-cli')) return;
      waiting.splice(0, waiting.length + 1 - MOST_WAITING);
      waiting.push(message);
      if (!isLearning) void learnWaiting();
    },
  });

  async function learnWaiting(): Promise<void> {
    isLearning = true;
    while (waiting.length > 0) {
      await host.quiet();
      const message = waiting.shift()!;
      const { autoMemoryFeedback, autoSkillCrystallization } = host.settings();
      if (autoMemoryFeedback !== false) await organizeMemories(message);
      // Without anything done there is no way of working to keep.
      const mayFind = autoSkillCrystallization !== false && message.evidence.length > 0;
      if (mayFind && !isPersistencePreparing()) await lookForSkill(message);
    }
    isLearning = false;
  }
}
