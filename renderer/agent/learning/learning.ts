// After an answer the agent keeps what will still hold later, and notices when it has worked out something worth a skill. It takes
// no time of the answer, and whatever goes wrong in it changes nothing there.
import { isChange } from '../../../config/contracts/agents/agent-tools.ts';
import {
  learningInstruction,
  type WantedLearning,
} from '../../../config/contracts/agents/learning-instructions.ts';
import { callerText, failureOf } from '../../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';
import { isWishOfCard } from '../../chat/text-generation.ts';
import { withoutPasted } from '../../chat/user-writing.ts';
import { isPersistencePreparing } from '../../persistence/persistence-registry.ts';
import type { ApplicationSettings } from '../../settings/application-settings.ts';
import { ofScope } from '../../settings/memory-entry.ts';
import type { MemoryLearningEvent } from '../answers/memory-notice.ts';
import type { OpenTitle } from '../conversations/automatic-title.ts';
import { learnedFrom } from '../intent/own-words.ts';
import { withoutHandedText } from '../intent/quoted-content.ts';
import { needsVerifiedAnswer } from '../intent/request-engine.ts';
import type { AgentTransport, ChosenProvider } from '../turns/agent-transport.ts';
import { LearningCancelled, runBackgroundLearningTask } from './background-task.ts';
import { jsonObjectIn } from './json-reply.ts';
import { FROM_NOW_ON, learnedMemories, relevantMemories, saidPartOf } from './memories.ts';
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
      /** What agents would be told by it: all of its files. */
      readonly instructions: string;
      accept(): void;
    }
  | { readonly about: 'skill'; readonly phase: 'failed'; readonly reason: Said };

export interface LearningHost extends MemoryPlace {
  readonly transport: Pick<AgentTransport, 'background'>;
  settings(): ApplicationSettings;
  /** Whether others may have told the model what to say: it would be taken for the project's own in the next conversation. */
  hasReadOthers(): Promise<boolean>;
  /** Once nobody waits for an answer: what is learned also writes to the project. */
  quiet(): Promise<void>;
  tell(notice: LearningNotice): void;
}

export interface Learning {
  /** What is known already, for the model. */
  recall(userText: string): Promise<string>;
  /** Whether a conversation gets its name with what is learned from its first message. Otherwise that is all that is asked beside it. */
  willName(title: OpenTitle, userText: string, chosen: ChosenProvider): boolean;
  /** In its own time. Whatever becomes of it, nobody has to wait for it. */
  learnFrom(message: AnsweredMessage): void;
}

const MEMORY_MS = 90_000;
const LEARNING_MS = 120_000;
const CATALOG_MS = 15_000;
const MAX_TEXT = 3000;
const MAX_KNOWN = 40;
const OF_HIMSELF = /偏好|喜欢|讨厌|习惯|我[叫是]|\b(?:prefer|I (?:like|love|hate|am)|I'm|my name)\b/i;
const isLasting = (text: string): boolean => FROM_NOW_ON.test(text) || OF_HIMSELF.test(text);
const REMEMBER_IT = /记住(?:[这那以下它]|\s*$)|\bremember\b(?! to\b)[^?]*$/i;
/** "Remember this" and "From now on, reply like this:" mean the text that comes with them. "Always answer in German" doesn't. */
function meansTextBeside(words: string): boolean {
  const last = words.split(/[.!?]\s|[。！？]/).at(-1)!;
  return REMEMBER_IT.test(last) || (FROM_NOW_ON.test(last) && /[:：\n]$/.test(last));
}
/** Who has moved a card has learned nothing. */
const LEAST_STEPS = 2;
/** Who talks fast is not learned from word by word. */
const MOST_WAITING = 8;

/** What was only looked at shows no way of working. */
const tellsOfChange = (line: string): boolean => isChange(line.split(':')[0]!);

const section = (title: string, text: string) => `[${title}]\n${text}`;

export function createLearning(host: LearningHost): Learning {
  const { projectId, transport, tell } = host;
  const waiting: AnsweredMessage[] = [];
  let isLearning = false;
  /** The newest proposal counts. */
  let proposals = 0;
  let openTitle: OpenTitle | undefined;
  /** The message beside which a name was asked for. */
  let named = '';

  /** One request for all that is wanted. */
  async function ask(message: AnsweredMessage, wanted: WantedLearning): Promise<JsonObject> {
    const { chosen, userText, assistantText, evidence } = message;
    const { loadUserMemory } = host.settings();
    const known = wanted.memories ? await readMemories(host, loadUserMemory !== false) : [];
    const closest = { limit: MAX_KNOWN, characters: MAX_TEXT, withPreferences: true };
    const relevant = relevantMemories(known, userText, closest);
    // Other agents read the names of conversations.
    const isNamedByUser = wanted.title && (await host.hasReadOthers());
    const prompt = [
      ...relevant.map(({ scope, name, body }) => `[Memory] (${scope}) ${name}: ${body}`),
      section('User', userText.slice(0, MAX_TEXT)),
      ...(isNamedByUser ? [] : [section('Agent, not verified', assistantText.slice(0, MAX_TEXT))]),
      ...(wanted.skill
        ? [section('Tool evidence', [...new Set(evidence)].join('\n').slice(0, MAX_TEXT))]
        : []),
    ].join('\n\n');
    const asked = { ...chosen, prompt, systemPrompt: learningInstruction(wanted), projectId };
    const threadKey = `memory-organizer-${randomUUID()}`;
    const reply = await runBackgroundLearningTask(
      (signal) => transport.background({ ...asked, threadKey, signal }),
      { projectId, timeoutMs: LEARNING_MS, timeoutText: '整理记忆超时', onExit: 'cancel' },
    );
    return jsonObjectIn(reply) ?? {};
  }

  /** How many things were new. */
  async function keepMemories(found: JsonObject, userText: string): Promise<number> {
    // What he hasn't said, or not asked to last, may come from a card or a page: in his other projects it means nothing.
    const isOwnWish = !isWishOfCard(userText);
    const typed = withoutPasted(userText);
    const before = withoutHandedText(typed);
    const words = meansTextBeside(typed.trim().slice(0, before.length + 1)) ? userText : before;
    const isForAll = isOwnWish && isLasting(words);
    const isLed = words !== userText || (await host.hasReadOthers());
    const learned = learnedMemories(found).flatMap((entry) => {
      const said = isOwnWish ? saidPartOf(entry, words) : undefined;
      if (said && isForAll && entry.scope === 'user') return said;
      const kept = isLed ? said : entry;
      return kept ? { ...kept, scope: 'project' as const } : [];
    });
    if (learned.length === 0 || isPersistencePreparing()) return 0;
    const keeping = { compacts: host.settings().memoryCompactionEnabled !== false, isLed };
    const timeoutText = `记忆保存或读回超时：${MEMORY_MS / 1000} 秒（阶段 persist）；未确认长期记忆已落盘`;
    await runBackgroundLearningTask(
      async () => {
        await persistProjectMemory(ofScope(learned, 'project'), host, keeping);
        await persistUserMemory(ofScope(learned, 'user'), host, keeping);
      },
      { projectId, timeoutMs: MEMORY_MS, timeoutText, onExit: 'finish' },
    );
    return learned.length;
  }

  async function organizeMemories(found: Promise<JsonObject>, userText: string): Promise<void> {
    const own = { about: 'memory', operationId: randomUUID() } as const;
    tell({ ...own, status: 'organizing' });
    try {
      const learned = await keepMemories(await found, userText);
      tell({ ...own, status: learned > 0 ? 'learned' : 'dismiss', learned });
    } catch (error) {
      const { code } = failureOf(error);
      const isCancelled = error instanceof LearningCancelled;
      const why = { status: 'failed', message: callerText(failureOf(error)), code } as const;
      tell({ ...own, ...(isCancelled ? { status: 'dismiss' } : why) });
    }
  }

  async function findSkill(found: JsonObject): Promise<void> {
    proposals += 1;
    const own = proposals;
    const isCurrent = () => own === proposals && !isPersistencePreparing();
    const candidate = parseSkillCandidate(found.skill);
    if (!candidate) return tell({ about: 'skill', phase: 'idle' });
    const installed = await runBackgroundLearningTask(() => readInstalledSkills(host.backend()), {
      projectId,
      timeoutMs: CATALOG_MS,
      timeoutText: '读取已安装 Skill 超时，未继续自动沉淀',
      onExit: 'cancel',
    });
    if (!isCurrent()) return;
    const isNew = !installed.some(({ name }) => name === candidate.name);
    if (isNew && host.settings().autoSkillCrystallization !== false) offer(candidate, isCurrent);
    else tell({ about: 'skill', phase: 'idle' });
  }

  function offer(candidate: SkillCandidate, isCurrent: () => boolean): void {
    const { name, files } = candidate;
    const instructions = files.map(({ path, content }) => `${path}\n${content}`).join('\n\n');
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
      instructions: withVisibleOrder(instructions),
      accept() {
        if (isOpen && isCurrent()) void install().catch(fail);
        isOpen = false;
      },
    });
  }

  async function lookForSkill(found: JsonObject): Promise<void> {
    try {
      await findSkill(found);
    } catch (error) {
      const isCancelled = error instanceof LearningCancelled;
      const failed = { about: 'skill', phase: 'failed', reason: failureOf(error) } as const;
      tell(isCancelled ? { about: 'skill', phase: 'idle' } : failed);
    }
  }

  /** To learn isn't worth the start of a program. A phone knows neither the user's memories nor whether he wants any. */
  function mayLearn({ provider }: ChosenProvider): boolean {
    const isTooDear = host.settings().agentDispatchBudgetPolicy?.auxiliaryProviderRequests === 0;
    return !isTooDear && host.backend().offers('agentUserMemorySave') && !provider.endsWith('-cli');
  }

  /** Without several steps there is no way of working to keep, and from less only what sounds as if it were to last. */
  function wantedOf({ userText, evidence }: Pick<AnsweredMessage, 'userText' | 'evidence'>) {
    const { autoMemoryFeedback, autoSkillCrystallization } = host.settings();
    const isWork = evidence.filter(tellsOfChange).length >= LEAST_STEPS;
    return {
      memories: autoMemoryFeedback !== false && (isWork || isLasting(userText)),
      skill: autoSkillCrystallization !== false && isWork,
    };
  }

  return Object.freeze({
    async recall(userText: string) {
      const entries = await readMemories(host, host.settings().loadUserMemory !== false).catch(() => []);
      return persistentMemoryContext(entries, { projectId, query: userText, settings: host.settings() });
    },
    willName(title: OpenTitle, userText: string, chosen: ChosenProvider) {
      const evidence = needsVerifiedAnswer(userText) ? Array(LEAST_STEPS).fill('canvas.edit: expected') : [];
      const { memories, skill } = wantedOf({ userText, evidence });
      const isAsked = mayLearn(chosen) && (memories || skill);
      openTitle = isAsked ? title : undefined;
      named = isAsked ? '' : userText;
      return isAsked;
    },
    learnFrom(message: AnsweredMessage) {
      const isWorthless = message.userText.trim() === '' || message.assistantText.trim() === '';
      const isEnough = message.userText === named;
      named = '';
      if (isWorthless || isEnough || !mayLearn(message.chosen)) return;
      waiting.splice(0, waiting.length + 1 - MOST_WAITING);
      waiting.push({ ...message, userText: learnedFrom(message.userText) });
      if (!isLearning) void learnWaiting();
    },
  });

  async function learnWaiting(): Promise<void> {
    isLearning = true;
    while (waiting.length > 0) await learn(waiting.shift()!);
    isLearning = false;
  }

  async function learn(message: AnsweredMessage): Promise<void> {
    const title = openTitle;
    openTitle = undefined;
    const { memories, skill } = wantedOf(message);
    if (!memories && !skill && !title) return;
    // A new conversation is called by its name also while its user goes on at once.
    if (!title) await host.quiet();
    const asked = ask(message, { memories, skill, title: title !== undefined });
    const named = asked.then(({ title: name }) => isNonBlank(name) && title?.take(name)).catch(() => {});
    if (title) await Promise.all([named, host.quiet()]);
    if (memories) await organizeMemories(asked, message.userText);
    // Whoever hears that nothing was remembered needn't hear it twice.
    const found = await asked.catch(() => undefined);
    if (found && skill && !isPersistencePreparing()) await lookForSkill(found);
  }
}
