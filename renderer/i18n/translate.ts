import { composedInEnglish } from './english/composed.ts';
import { ENGLISH_DICTIONARY } from './english-dictionary.ts';

export type Language = 'zh' | 'en';
export type Translate = (text: string) => string;

/** User texts are written in Chinese everywhere; English is looked up by the whole text. */
export function translateText(language: Language, text: string): string {
  return (language === 'en' && ENGLISH_DICTIONARY.get(text)) || text;
}

/** The same for what is shown, which may also be a sentence with a name or a reason in it. */
export function translateShown(language: Language, text: string): string {
  const translated = translateText(language, text);
  if (language !== 'en' || translated !== text) return translated;
  return composedInEnglish(text, (part) => translateShown('en', part)) ?? text;
}

export const AVAILABILITY_REASON_LABELS: ReadonlyMap<string, string> = new Map([
  ['disabled', '已停用'],
  ['driver-unavailable', '运行驱动不可用'],
  ['not-configured', '尚未配置'],
  ['credential-unavailable', '缺少密钥'],
  ['runtime-unavailable', '运行环境不可用'],
]);

/** Why a service, driver or model can't be used, in Chinese; translate it where it is shown. */
export function availabilityReasonLabel(reason: unknown, fallback = '当前不可用'): string {
  const code = typeof reason === 'string' ? reason.trim() : '';
  return AVAILABILITY_REASON_LABELS.get(code) ?? fallback;
}
