// Which tools of services far away may be told texts of a project for good. Who lets one go on that was only asked for the weather in
// Rome has said nothing of his diary: he is asked again once a longer text is to go there.
import { type JsonObject, textsIn } from '../../../config/contracts/json-values.ts';
import { recallTexts, remember } from '../../backend/stored-text.ts';

const KEY = 'fabrio.tools-told-texts';
/** Questions are shorter, and so is what can be told in one. */
const LEAST = 100;

export const mayHearTexts = (tool: string): boolean => recallTexts(KEY).includes(tool);

/** Its user has seen what it was given, and lets it go on for good. He may have let it do so before, with a longer text. */
export function noteAllowed(tool: string, seen: JsonObject, wasAllowed: boolean): void {
  const isTold = (wasAllowed && mayHearTexts(tool)) || textsIn(seen).join('').length >= LEAST;
  const others = recallTexts(KEY).filter((each) => each !== tool);
  remember(KEY, JSON.stringify([...others, ...(isTold ? [tool] : [])]));
}
