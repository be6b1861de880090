// What can be changed of a run while it is put to its user. His answer says it in words, a line each, as he might have written it
// himself: so it is shown, kept and read as any other answer.
import { isObject, isText, listOf } from '../../../config/contracts/json-values.ts';

/** Which control edits a value. */
export interface ParamHint {
  readonly type: 'enum' | 'range' | 'boolean' | 'string';
  readonly values?: readonly string[];
  readonly min?: number;
  readonly max?: number;
  readonly multiline?: boolean;
  readonly description?: string;
}

export interface QuestionSetting {
  readonly key: string;
  /** No two of a question have the same. */
  readonly label: string;
  readonly value: string;
  readonly hint?: ParamHint;
}

export type SettingEdits = Readonly<Record<string, string>>;

const isSetting = (value: unknown): value is QuestionSetting =>
  isObject(value) && [value.key, value.label, value.value].every(isText);

export const settingsOf = (value: unknown): readonly QuestionSetting[] => listOf(value).filter(isSetting);

const isOfLines = ({ hint }: QuestionSetting): boolean => hint?.multiline === true;

/** A text may have lines of its own, and comes last. */
export function answerWithSettings(
  answer: string,
  settings: readonly QuestionSetting[],
  edits: SettingEdits,
): string {
  const changed = settings.filter(({ key, value }) => edits[key] !== undefined && edits[key] !== value);
  const inOrder = [...changed.filter((each) => !isOfLines(each)), ...changed.filter(isOfLines)];
  return [answer, ...inOrder.map(({ key, label }) => `${label}：${edits[key]}`)].join('\n');
}

/** Nothing for an answer that isn't this yes, or says more with it than the settings. */
export function settingsInAnswer(
  answer: string,
  yes: string,
  settings: readonly QuestionSetting[],
): SettingEdits | undefined {
  const [first = '', ...lines] = answer.trim().split('\n');
  if (first.trim() !== yes) return undefined;
  const edits: Record<string, string> = {};
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at]!;
    const setting = settings.find(({ label }) => line.startsWith(`${label}：`));
    if (!setting) return undefined;
    const rest = isOfLines(setting) ? lines.slice(at).join('\n') : line;
    edits[setting.key] = rest.slice(setting.label.length + 1);
    if (isOfLines(setting)) break;
  }
  return edits;
}
