// What a service has refused is kept as a sentence with its numbers and words in it. Each language tells it with the same ones.
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { Translate } from '../../i18n/translate.ts';

const SENTENCES = [
  '第三方 Agent API 请求失败（{status}），请检查模型与服务配置。',
  '服务拒绝原因：{reason}',
  '第三方 Agent API 请求过于频繁，请在 {seconds} 秒后重试。',
  '第三方 Agent API 在输出工具调用前中断，正在自动续连（{attempt}/{attempts}）。',
];
/** Behind whatever was said. */
const DIAGNOSES = ['（{status}；服务诊断：{words}）', '（服务诊断：{words}）', '（{status}）'];

/** None of them has a sign that means something in a pattern. */
const patternOf = (text: string, named = '.+'): string => text.replaceAll(/\{(\w+)\}/g, `(?<$1>${named})`);
const WHOLE = SENTENCES.map((text) => [new RegExp(`^${patternOf(text)}$`), text] as const);
const AT_END = DIAGNOSES.map((text) => [new RegExp(`${patternOf(text, '[\\w ./-]+')}$`), text] as const);

/** A failure with a code has its sentence in each language anyway. */
export const toldReason = (reason: Said, t: Translate): Said =>
  typeof reason === 'string' ? toldRefusal(reason, t) : reason;

export function toldRefusal(reason: string, t: Translate): string {
  const tell = (patterns: typeof WHOLE, said: string) => {
    for (const [pattern, text] of patterns) {
      const found = pattern.exec(said);
      if (found) return { at: found.index, told: t(text, { ...found.groups }) };
    }
    return undefined;
  };
  const diagnosis = tell(AT_END, reason);
  const lines = reason.slice(0, diagnosis?.at).split('\n');
  return lines.map((line) => tell(WHOLE, line)?.told ?? t(line)).join('\n') + (diagnosis?.told ?? '');
}
