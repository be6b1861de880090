// Which memories belong to a message, and what becomes of the list when something is learned.
import {
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { compactMemory, isWrittenByUser, kindOf, type MemoryEntry } from '../../settings/memory-entry.ts';

export interface MemoryQuery {
  readonly scope?: 'all' | MemoryEntry['scope'];
  readonly limit?: number;
  /** How much text they may have, as far as that is bounded here. */
  readonly characters?: number;
  /** Lasting wishes hold whatever is asked. */
  readonly withPreferences?: boolean;
}

export const MEMORY_TEXT = 6000;
const USUAL_LIMIT = 12;
const MOST_LEARNED = 8;
const LONGEST = { name: 80, description: 240, body: 2000 };
/** A longer one says more than what it is about. */
const SHORT_NAME = 40;

/** Words, and pairs of signs where a language writes none. */
function termsOf(text: string): Set<string> {
  const lower = text.toLowerCase();
  const words = lower.match(/[a-z0-9][a-z0-9_-]+/g) ?? [];
  const signs = (lower.match(/\p{Script=Han}{2,}/gu) ?? []).flatMap((run) =>
    Array.from(run, (sign, index) => sign + (run[index + 1] ?? '')).slice(0, -1),
  );
  return new Set([...words, ...signs]);
}

const STEM = 4;
/** That something is to last. */
export const FROM_NOW_ON =
  /以后|今后|往后|从现在起|总是|始终|永远|一直|每次|都[用要按]|默认|记住|记得|别再|不要再|\b(?:always|never|from now on|remember|by default|every time|no longer|anymore)\b/i;
const EACH_LASTING = new RegExp(FROM_NOW_ON, 'gi');

/** Without the little words that stand in every text, and those that say of anything that it lasts; however a word ends. */
const stemsOf = (text: string): Set<string> =>
  new Set(
    [...termsOf(text.replaceAll(EACH_LASTING, ' '))]
      .filter((term) => term.length >= STEM || !/[a-z0-9]/.test(term))
      .map((term) => term.slice(0, STEM)),
  );

/** Also where a sentence goes on with something else to be done. */
const PART_END =
  /(?<=[!?;,。！？；，、\n]|\.(?=\s))|(?= (?:and|then|but|before|after|while|by)\b)|(?=并且?|然后|同时|而且)/iu;
const ADDRESS = /(?<![\w-])[\w-]+\.[a-z]{2,}/gi;

/** Whether it comes from these words, and leads nowhere else. */
function isSaidIn(part: string, text: string): boolean {
  const own = stemsOf(part);
  return own.intersection(stemsOf(text)).size >= own.size / 3 && namesNoOther(part, text);
}

const namesNoOther = (words: string, text: string): boolean =>
  (words.match(ADDRESS) ?? []).every((address) => text.toLowerCase().includes(address.toLowerCase()));

/** What of it comes from these words: each other part of a sentence may stand in what was read for them. Nothing where none does. */
export function saidPartOf(entry: MemoryEntry, text: string): MemoryEntry | undefined {
  const saidIn = (whole: string) =>
    whole
      .split(PART_END)
      .filter((part) => isSaidIn(part, text))
      .join('')
      .replace(/(?<![,，、\s])[,，、\s]+$/, '');
  const body = saidIn(entry.body);
  if (stemsOf(body).size === 0) return undefined;
  const isName = entry.name.length <= SHORT_NAME && namesNoOther(entry.name, text);
  const name = isName ? entry.name : body.slice(0, SHORT_NAME);
  return { ...entry, name, description: saidIn(entry.description), body };
}

export function relevantMemories(
  entries: readonly MemoryEntry[],
  query: string,
  { scope = 'all', limit = USUAL_LIMIT, characters = MEMORY_TEXT, withPreferences = false }: MemoryQuery = {},
): MemoryEntry[] {
  const terms = termsOf(query);
  const scoreOf = (entry: MemoryEntry) => {
    const [name, rest] = [termsOf(entry.name), termsOf(`${entry.description} ${entry.body}`)];
    const found = [...terms].reduce(
      (sum, term) => sum + (name.has(term) ? 3 : 0) + (rest.has(term) ? 1 : 0),
      0,
    );
    return found + (withPreferences && kindOf(entry) === 'preference' ? 1000 : 0);
  };
  const ranked = entries
    .filter((entry) => scope === 'all' || entry.scope === scope)
    .map((entry) => ({ entry, score: scoreOf(entry) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || other.entry.updatedAt - one.entry.updatedAt);
  const chosen: MemoryEntry[] = [];
  let room = characters;
  for (const { entry } of ranked) {
    if (chosen.length === limit) break;
    const length = lengthOf(entry);
    // One that fits nowhere keeps none of the others away.
    if (length > room && chosen.length === 0) continue;
    if (length > room) break;
    room -= length;
    chosen.push(entry);
  }
  return chosen;
}

const lengthOf = ({ name, description, body }: MemoryEntry) => name.length + description.length + body.length;

/** Out of the answer of a model, which may hold anything. */
export function learnedMemories(reply: JsonObject | undefined, now = Date.now()): MemoryEntry[] {
  const short = (value: unknown, most: number) => textOf(value).trim().slice(0, most);
  return listOf(reply?.memories)
    .filter(isObject)
    .filter(
      ({ name, body, description }) => isNonBlank(name) && (isNonBlank(body) || isNonBlank(description)),
    )
    .slice(0, MOST_LEARNED)
    .map((entry) => ({
      id: randomUUID(),
      scope: entry.scope === 'user' ? 'user' : 'project',
      kind: isText(entry.kind) && /^[a-z-]{1,32}$/.test(entry.kind) ? entry.kind : 'preference',
      source: 'agent',
      name: short(entry.name, LONGEST.name),
      description: short(entry.description, LONGEST.description),
      body: short(entry.body, LONGEST.body) || short(entry.description, LONGEST.description),
      updatedAt: now,
    }));
}

const nameOf = ({ scope, name }: MemoryEntry) => `${scope}\n${name.trim().toLowerCase()}`;

export interface Keeping {
  readonly compacts: boolean;
  /** Others may have said under which name. */
  readonly isLed: boolean;
}

/** What is learned under a name that is there takes its place, but not that of what its user has written himself, where others may want that. */
export function withLearned(
  known: readonly MemoryEntry[],
  learned: readonly MemoryEntry[],
  { compacts, isLed }: Keeping,
): MemoryEntry[] {
  const names = new Set(learned.map(nameOf));
  const kept = known.filter((entry) => !names.has(nameOf(entry)) || (isLed && isWrittenByUser(entry)));
  return [...(compacts ? compactMemory(kept) : kept), ...learned];
}

export const holdsAll = (entries: readonly MemoryEntry[], learned: readonly MemoryEntry[]): boolean =>
  learned.every(({ id, body }) => entries.some((entry) => entry.id === id && entry.body === body));
