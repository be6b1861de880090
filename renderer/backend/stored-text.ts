// What the page keeps in the browser. Storage may be full, or switched off so that even naming it fails; what it would
// hold then lasts as long as the page.

type Place<Use extends keyof Storage> = () => Pick<Storage, Use>;

const forGood = () => localStorage;

export function recall(key: string, place: Place<'getItem'> = forGood): string | null {
  try {
    return place().getItem(key);
  } catch {
    return null;
  }
}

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
