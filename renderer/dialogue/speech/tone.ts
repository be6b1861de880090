// How a line is to sound, in the form in which its model takes it: as directions within the text, or as one instruction.
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import {
  type AudioDialogueLine,
  dialogueSentenceRanges,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { isPlainText } from '../../../config/contracts/models/declared-controls.ts';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';

type ToneOfLine = Pick<AudioDialogueLine, 'text' | 'direction' | 'cues' | 'cueRanges'>;

export const STYLE_CONTROL = 'styleInstruction';

const BETWEEN = '；';
const BREAKS_DIRECTION = /[[\]\r\n]/;
/** A speech model would take it for a mark of its own. */
const MODEL_MARK = '<|';

export const takesInlineDirections = ({ capabilities }: VoiceCatalogView): boolean =>
  capabilities?.inlineDirections === true;

export const takesStyleInstruction = ({ capabilities }: VoiceCatalogView): boolean =>
  capabilities?.controls?.some(({ key, type }) => key === STYLE_CONTROL && type === 'text') ?? false;

interface Cue {
  readonly label: string;
  /** Before the first word that it is about. */
  readonly at: number;
}

function cuesOf({ text, cues = {}, cueRanges = {} }: ToneOfLine): Cue[] {
  return dialogueSentenceRanges(text).flatMap(({ start }, index) => {
    const label = cues[index]?.trim();
    return label ? { label, at: start + (cueRanges[index]?.start ?? 0) } : [];
  });
}

const labelsOf = (line: ToneOfLine): string[] =>
  [line.direction.trim(), ...cuesOf(line).map(({ label }) => label)].filter(isNonBlank);

/** Empty for a line that is spoken plainly. */
export const toneText = (line: ToneOfLine): string => labelsOf(line).join(BETWEEN);

/** Whether a model could take the tone for something else than a tone. */
export function isUnsafeTone(line: ToneOfLine, isInline: boolean): boolean {
  const tone = toneText(line);
  return (
    !isPlainText(tone, Number.MAX_SAFE_INTEGER) ||
    tone.includes(MODEL_MARK) ||
    (isInline && labelsOf(line).some((label) => BREAKS_DIRECTION.test(label)))
  );
}

/** The text with its directions in square brackets, each before the words it is about. */
export function directedText(line: ToneOfLine): string {
  const direction = line.direction.trim();
  let directed = '';
  let from = 0;
  for (const { label, at } of cuesOf(line)) {
    directed += `${line.text.slice(from, at)}[${label}] `;
    from = at;
  }
  directed = (directed + line.text.slice(from)).trim();
  return direction ? `[${direction}] ${directed}` : directed;
}
