// When two skills claim a request, or its skill is switched off, the user decides: a similar one is never taken in its place.
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { translateText } from '../../i18n/translate.ts';
import { answeredChain } from '../answers/question-chain.ts';
import { validateQuestionParams } from '../controller/questions.ts';
import type { UserQuestions } from '../controller/user-questions.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from '../intent/tool-refusals.ts';
import { languageOf } from '../intent/words.ts';
import type { ShownTurn } from '../turns/shown-turn.ts';
import type { AgentSkillHost } from './skill-host.ts';
import { presentSkill } from './skill-presentation.ts';
import type { CreativeSkillDecision } from './skill-routes.ts';

export interface AskingHost {
  readonly questions: Pick<UserQuestions, 'ask'>;
  readonly shown: Pick<ShownTurn, 'question'>;
  readonly signal: AbortSignal;
  readonly backend: Pick<LocalBackend, 'skillToggle'> | undefined;
}

export interface SettledSkill {
  readonly decision: CreativeSkillDecision;
  /** The user has said so, and not only the words of the request. */
  readonly isNamed: boolean;
  readonly instructions: string;
}

/** Nothing for a request that is no job for a skill. */
export async function settleSkill(
  skills: AgentSkillHost,
  found: CreativeSkillDecision,
  said: string,
  host: AskingHost,
): Promise<SettledSkill | undefined> {
  const isClear = found.status === 'none' || found.status === 'selected';
  const mayAsk = !forbidsToolUse(said) && !isInspectionOnlyRequest(said);
  const skillId = isClear || !mayAsk ? found.skillId : await askForSkill(found, said, host);
  if (!skillId || host.signal.aborted) return undefined;
  return {
    decision: { ...found, status: 'selected', skillId },
    isNamed: !isClear || found.reason === 'explicit-command',
    instructions: await skills.instructions(skillId, said),
  };
}

/** Answers the skill that the user has chosen; nothing when the request goes on without one. */
async function askForSkill(
  { status, candidates }: CreativeSkillDecision,
  said: string,
  { questions, shown, signal, backend }: AskingHost,
): Promise<string | undefined> {
  const language = languageOf(said);
  const t = (text: string) => translateText(language, text);
  const offers = candidates.map((id) => {
    const { title, summary } = presentSkill(id);
    return { id, label: t(title), description: t(summary) };
  });
  const isOff = status === 'disabled';
  const question = isOff
    ? t('这次请求要用的 Skill 已停用。要启用它吗？')
    : t('这次请求适合不同的 Skill。要用哪一个？');
  const rest = { label: t('不使用 Skill') };
  const options = [...offers.map(({ label, description }) => ({ label, description })), rest];
  const callId = `skill-${randomUUID()}`;
  const asked = validateQuestionParams(callId, { question, options, allowOther: false });
  if (!asked) return undefined;
  shown.question(callId, question, 'waiting-question', { phase: 'awaiting' });
  const answer = await questions.ask(asked, signal);
  if (answer === undefined) {
    shown.question(callId, question, 'cancelled', { phase: 'interrupted', detail: question });
    return undefined;
  }
  const chain = answeredChain(asked.questions, answer);
  shown.question(callId, `${question}\n\n**${answer}**`, 'completed', chain);
  const chosen = offers.find(({ label }) => label === answer)?.id;
  if (chosen && isOff) await backend?.skillToggle?.({ name: chosen, enabled: true });
  return chosen;
}
