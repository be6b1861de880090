// After an answer the agent keeps what will still hold later, and notices when it has worked out something worth a skill. It takes
// no time of the answer, and whatever goes wrong in it changes nothing there.
import {
  MEMORY_INSTRUCTION,
  SKILL_INSTRUCTION,
} from '../../../config/contracts/agents/learning-instructions.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { isPersistencePreparing } from '../../persistence/persistence-registry.ts';
import type { ApplicationSettings } from '../../settings/application-settings.ts';
import { ofScope } from '../../settings/memory/memory-entry.ts';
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
  | { readonly about: 'memory'; readonly learned: number }
  | { readonly about: 'skill'; readonly phase: 'idle' }
  | { readonly about: 'skill'; readonly phase: 'organizing' }
  | { readonly about: 'skill'; readonly phase: 'installing' | 'installed'; readonly name: string }
  | {
      readonly about: 'skill';
      readonly phase: 'candidate';
      readonly name: string;
      accept(): void;
    }
  | { readonly about: 'memory' | 'skill'; readonly phase: 'failed'; readonly reason: Said };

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

  async function learnMemories(message: AnsweredMessage): Promise<void> {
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
    if (learned.length === 0 || isPersistencePreparing()) return;
    const compacts = memoryCompactionEnabled !== false;
    const timeoutText = `记忆保存或读回超时：${MEMORY_MS / 1000} 秒（阶段 persist）；未确认长期记忆已落盘`;
    await runBackgroundLearningTask(
      async () => {
        await persistProjectMemory(ofScope(learned, 'project'), host, compacts);
        await persistUserMemory(ofScope(learned, 'user'), host, compacts);
      },
      { ...limits, timeoutText, onExit: 'finish' },
    );
    tell({ about: 'memory', learned: learned.length });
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

  async function quietly(about: 'memory' | 'skill', work: Promise<void>): Promise<void> {
    try {
      await work;
    } catch (error) {
      if (!(error instanceof LearningCancelled)) tell({ about, phase: 'failed', reason: failureOf(error) });
      else if (about === 'skill') tell({ about, phase: 'idle' });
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
      const mayKeep = host.backend()?.agentUserMemorySave;
      if (isWorthless || !mayKeep || message.chosen.provider.endsWith('-cli')) return;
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
      if (autoMemoryFeedback !== false) await quietly('memory', learnMemories(message));
      // Without anything done there is no way of working to keep.
      const mayFind = autoSkillCrystallization !== false && message.evidence.length > 0;
      if (mayFind && !isPersistencePreparing()) await quietly('skill', findSkill(message));
    }
    isLearning = false;
  }
}
