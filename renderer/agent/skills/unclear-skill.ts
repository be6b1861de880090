// When two skills claim a request, or its skill is switched off, the user decides: a similar one is never taken in its place.
import { translateText } from '../../i18n/translate.ts';
import {
  type ControllerQuestionRequest,
  type HostQuestionKind,
  validateQuestionParams,
} from '../controller/questions.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from '../intent/tool-refusals.ts';
import type { AgentSkillHost } from './skill-host.ts';
import { presentSkill } from './skill-presentation.ts';
import type { CreativeSkillDecision } from './skill-routes.ts';

export interface SettledSkill {
  readonly decision: CreativeSkillDecision;
  /** The user has said so, or will be asked, and not only the words of the request. */
  readonly isNamed: boolean;
  readonly instructions: string;
}

type Language = 'zh-CN' | 'en';

const KINDS: Partial<Record<CreativeSkillDecision['status'], HostQuestionKind>> = {
  conflict: 'creative-skill-conflict',
  disabled: 'creative-skill-disabled',
};
const WITHOUT = '不使用 Skill';

/** Nothing for a request whose skill is clear. */
export const skillQuestionKind = ({ status }: CreativeSkillDecision): HostQuestionKind | undefined =>
  KINDS[status];

export const isSkillQuestion = (kind: HostQuestionKind): boolean => Object.values(KINDS).includes(kind);

/** Nothing for a request that is no job for a skill. */
export async function settleSkill(
  skills: AgentSkillHost,
  found: CreativeSkillDecision,
  said: string,
): Promise<SettledSkill | undefined> {
  if (skillQuestionKind(found)) {
    const mayAsk = !forbidsToolUse(said) && !isInspectionOnlyRequest(said);
    return mayAsk ? { decision: found, isNamed: true, instructions: '' } : undefined;
  }
  if (!found.skillId) return undefined;
  return {
    decision: { ...found, status: 'selected' },
    isNamed: found.reason === 'explicit-command',
    instructions: await skills.instructions(found.skillId, said),
  };
}

const textIn = (language: Language) => (text: string) => translateText(language === 'en' ? 'en' : 'zh', text);

export function skillQuestion(
  callId: string,
  { status, candidates }: CreativeSkillDecision,
  language: Language,
): ControllerQuestionRequest | undefined {
  const t = textIn(language);
  const question =
    status === 'disabled'
      ? t('这次请求要用的 Skill 已停用。要启用它吗？')
      : t('这次请求适合不同的 Skill。要用哪一个？');
  const offers = candidates.map((id) => {
    const { title, summary } = presentSkill(id);
    return { label: t(title), description: t(summary) };
  });
  return validateQuestionParams(callId, {
    question,
    options: [...offers, { label: t(WITHOUT) }],
    allowOther: false,
  });
}

/** Nothing when the request goes on without one. */
export const skillNamedBy = (
  answer: string,
  { candidates }: CreativeSkillDecision,
  language: Language,
): string | undefined => candidates.find((id) => textIn(language)(presentSkill(id).title) === answer);
