// What the page keeps in the browser. Storage may be full, or switched off so that even naming it fails; what it would
// hold then lasts as long as the page.

import { isText, listOf, parsedJson } from '../../config/contracts/json-values.ts';

type Place<Use extends keyof Storage> = () => Pick<Storage, Use>;

const forGood = () => localStorage;

export function recall(key: string, place: Place<'getItem'> = forGood): string | null {
  try {
    return place().getItem(key);
  } catch {
    return null;
  }
}

/** Of a list that was stored as one text. */
export const recallTexts = (key: string): string[] => listOf(parsedJson(recall(key) ?? '')).filter(isText);

export function remember(key: string, text: string, place: Place<'setItem'> = forGood): void {
  try {
    place().setItem(key, text);
  } catch {}
}

export function forget(key: string, place: Place<'removeItem'> = forGood): void {
  try {
    place().removeItem(key);
  } catch {}
}
