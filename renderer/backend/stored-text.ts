// What the page keeps in the browser. Storage may be full, or switched off so that even naming it fails; what it would
// hold then lasts as long as the page.

type Place = () => Storage;

const forGood: Place = () => localStorage;

export function recall(key: string, place = forGood): string | null {
  try {
    return place().getItem(key);
  } catch {
    return null;
  }
}

export function remember(key: string, text: string, place = forGood): void {
  try {
    place().setItem(key, text);
  } catch {}
}

export function forget(key: string, place = forGood): void {
  try {
    place().removeItem(key);
  } catch {}
}
