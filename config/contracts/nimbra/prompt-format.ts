// The form in which the maker's video model takes its prompts: fields in a fixed order, described in English, with what is spoken
// and written in the picture left in its own language.
import { failure } from '../failure.ts';
import { textOf } from '../json-values.ts';
import { NIMBRA_MESSAGES } from '../messages/nimbra.ts';

/** "ref": the subjects come from pictures. "base": from words, or from the first and last frame. */
export type NimbraPromptMode = 'base' | 'ref';

export const NIMBRA_PROMPT_FIELDS: Readonly<Record<NimbraPromptMode, readonly string[]>> = {
  base: ['integrated_multimodal_description', 'overall_soundscape', 'non_diegetic_music'],
  ref: [
    'subject_definitions',
    'summary',
    'retention_analysis',
    'detailed_description',
    'overall_soundscape',
    'non_diegetic_music',
  ],
};

const FORMS = { base: 'NIMBRA_PROMPT_BASE_FORM', ref: 'NIMBRA_PROMPT_REF_FORM' } as const;
const FIELD_LINE = new RegExp(
  `^[ \\t]*(${[...new Set(Object.values(NIMBRA_PROMPT_FIELDS).flat())].join('|')})[ \\t]*:`,
  'gm',
);
/** With which the guide has a prompt begin that goes with given frames. */
const ALIGNMENT = /^Keyframe alignment: (?:first frame|last frame|first and last frame)\.?$/i;
const DIALOGUE_TAG = /<(\/?)d>/gi;
const SPEAKER = /\(S\d+(?:,S\d+)*\)/;
const HAN = /[\u3400-\u9fff]/;
const MARKED_AS_CHINESE = /^\s*\[Chinese\]/i;
const NOT_ENGLISH = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/;
const WRITTEN = /"[^"\r\n]*"/g;
const VOICE_OVER = 'says in an off-screen voiceover';

/** The first thing that is wrong with it, in a sentence; nothing when it may be sent. */
export function nimbraPromptFormatIssue(text: string, mode: NimbraPromptMode): string | undefined {
  const code = nimbraPromptFault(text, mode);
  return code && NIMBRA_MESSAGES[code]?.[0];
}

/** The same as the code of its sentence. */
export function nimbraPromptFault(text: string, mode: NimbraPromptMode): string | undefined {
  if (!hasFields(text, mode, NIMBRA_PROMPT_FIELDS[mode])) return FORMS[mode];
  const { spoken, rest } = withoutDialogue(text);
  if (spoken.length > 0 && !SPEAKER.test(text)) return 'NIMBRA_PROMPT_SPEAKER';
  if (spoken.some((line) => HAN.test(line) && !MARKED_AS_CHINESE.test(line))) {
    return 'NIMBRA_PROMPT_CHINESE_LINE';
  }
  if (NOT_ENGLISH.test(rest.replace(WRITTEN, ''))) return 'NIMBRA_PROMPT_ENGLISH';
  return hasOpenLips(text) ? 'NIMBRA_PROMPT_LIPS' : undefined;
}

export function assertNimbraPromptFormat(text: unknown, mode: NimbraPromptMode): asserts text is string {
  const code = nimbraPromptFault(textOf(text), mode);
  if (code) throw failure(code);
}

function hasFields(text: string, mode: NimbraPromptMode, fields: readonly string[]): boolean {
  const lines = [...text.matchAll(FIELD_LINE)];
  const preamble = text.slice(0, lines[0]?.index).trim();
  const isLedIn = preamble === '' || (mode === 'base' && ALIGNMENT.test(preamble));
  return (
    isLedIn &&
    lines.length === fields.length &&
    lines.every(({ 0: line, 1: name, index }, position) => {
      const body = text.slice(index + line.length, lines[position + 1]?.index);
      return name === fields[position] && body.trim() !== '';
    })
  );
}

/** Read in one pass: a text full of opened tags must not slow it down. */
function withoutDialogue(text: string): { spoken: string[]; rest: string } {
  const spoken: string[] = [];
  let rest = '';
  let read = 0;
  let opened: RegExpExecArray | undefined;
  for (const tag of text.matchAll(DIALOGUE_TAG)) {
    if (!tag[1]) opened ??= tag;
    else if (opened) {
      spoken.push(text.slice(opened.index + opened[0].length, tag.index));
      rest += text.slice(read, opened.index);
      read = tag.index + tag[0].length;
      opened = undefined;
    }
  }
  return { spoken, rest: rest + text.slice(read) };
}

/** Whoever is in the picture would otherwise seem to say what a voice beside it says. */
function hasOpenLips(text: string): boolean {
  const lower = text.toLowerCase();
  if (!lower.includes(VOICE_OVER)) return false;
  return !lower.split(/[.\r\n]/).some((sentence) => {
    const lips = sentence.indexOf('lips remain');
    return lips >= 0 && sentence.includes('closed', lips);
  });
}
