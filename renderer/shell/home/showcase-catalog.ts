// Ideas to begin with. The list may come from outside, so each entry is taken only as far as it makes sense.
import { isObject, isTextUpTo, listOf, objectOf } from '../../../config/contracts/json-values.ts';

export interface ShowcaseItem {
  readonly id: string;
  readonly title: string;
  readonly prompt: string;
  readonly coverUrl?: string;
  readonly videoUrl?: string;
  readonly category?: string;
}

const VERSION = 1;
const MAX_ITEMS = 64;
const ID = /^[a-z0-9][a-z0-9._-]*$/i;
const MAX = { id: 128, title: 120, prompt: 1000, category: 40, url: 2000 } as const;

const textUpTo = (value: unknown, most: number): string | undefined =>
  isTextUpTo(value, most) && value.trim() !== '' ? value : undefined;

/** Of the application itself, or safely from elsewhere. */
function urlIn(value: unknown): string | undefined {
  const url = textUpTo(value, MAX.url);
  return url && /^(?:https:\/\/|data:(?:image|video)\/|\.?\/(?!\/))/i.test(url) ? url : undefined;
}

export function parseShowcaseCatalog(value: unknown): ShowcaseItem[] {
  const { schemaVersion, showcase } = objectOf(value);
  if (schemaVersion !== VERSION) return [];
  const items = new Map<string, ShowcaseItem>();
  for (const entry of listOf(showcase).slice(0, MAX_ITEMS)) {
    if (!isObject(entry)) continue;
    const id = textUpTo(entry.id, MAX.id);
    const title = textUpTo(entry.title, MAX.title);
    const prompt = textUpTo(entry.prompt, MAX.prompt);
    if (!id || !ID.test(id) || !title || !prompt || items.has(id)) continue;
    const coverUrl = urlIn(entry.coverUrl);
    const videoUrl = urlIn(entry.videoUrl);
    const category = textUpTo(entry.category, MAX.category);
    items.set(id, {
      id,
      title,
      prompt,
      ...(coverUrl && { coverUrl }),
      ...(videoUrl && { videoUrl }),
      ...(category && { category }),
    });
  }
  return [...items.values()];
}

/** In another order for each seed, and in the same one for the same. */
export function seededOrder<Item extends { readonly id: string }>(
  items: readonly Item[],
  seed: number,
): Item[] {
  const rankOf = (id: string) =>
    [...id].reduce((rank, letter) => Math.imul(rank ^ letter.charCodeAt(0), 16_777_619), seed) >>> 0;
  const ranks = new Map(items.map(({ id }) => [id, rankOf(id)]));
  return items.toSorted((one, other) => ranks.get(one.id)! - ranks.get(other.id)!);
}
