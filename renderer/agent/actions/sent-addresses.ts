// Whoever opens an address tells its owner every word of it, and may tell him something by which of his pages are read. So its user decides
// about each address that neither he has written nor a search has found, and about a choice among many. What stands in an address is no
// matter: in other signs nobody would know it. Nor is what the model has read: a card, a name or a memory may say what a photo of a
// letter has asked for, and nobody can tell any more.
import { agentTool } from '../../../config/contracts/agents/agent-tools.ts';
import { isText, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { isUnheard } from '../../../config/contracts/values/known-pages.ts';
import {
  isNear,
  listedIn,
  nameOf,
  ownerOf,
  writtenIn,
} from '../../../config/contracts/values/web-addresses.ts';
import { isWrittenByUser, withoutBlanks } from '../../chat/user-writing.ts';
import { givenWordsIn, ownWordsIn, type SaidByUser } from '../intent/own-words.ts';
import type { ApprovalGrants } from './approval-grants.ts';

/** Of a conversation with its helpers: what one has read, the other can tell. */
export interface SentAddresses {
  /** Another message. */
  begin(said: SaidByUser): void;
  /** What he adds while it is worked on, or answers to a question. */
  hearAdded(text: string): void;
  /** What a call has found out, for the addresses that are opened later. */
  hear(call: HeardCall): void;
  /** The address that its user decides about; of what the tool of a `stranger` is told, the text. */
  toAsk(method: string, params: JsonObject, stranger?: string): Promise<string | undefined>;
  /** He has agreed to what he was asked about. */
  agree(method: string, params: JsonObject, asked: string, stranger?: string): void;
  /** Nobody has shown it, and its model doesn't know yet how to get there without a question. */
  isBetterSought(method: string, asked: string): boolean;
  /** He wants none of them opened. For the rest of his message he isn't asked again. */
  leave(): void;
  areLeft(): boolean;
  /** For the rest of his message. */
  readonly grants: Pick<ApprovalGrants, 'isGrantable' | 'grant'>;
  /** Whether a link in an answer is one that he decides about: who presses it sees its label alone. */
  isTelling(address: string): Promise<boolean>;
}

/** A call of a tool that has succeeded. */
export interface HeardCall {
  readonly method: string;
  readonly params: JsonObject;
  readonly result?: unknown;
}

interface Host {
  /** What was heard before the page was loaded. */
  earlier(): Promise<readonly HeardCall[]>;
  isOfUser?(address: string): boolean;
}

/** By these a connected server is told an address, whoever owns that, and tells its own. */
const READS_RESOURCE = 'connector.resources_read';
const LISTS_RESOURCES = 'connector.resources_list';
/** Tools that open an address, by the parameter that names it. */
const OPENED: Readonly<Record<string, string>> = {
  'web.fetch': 'url',
  'media.analyze_video': 'url',
  [READS_RESOURCE]: 'uri',
};
const NAMES_ADDRESS = /ur[il]|link|href|site|page|domain|host|address/i;
/**
 * Of what a search has found at one owner, or a letter that was pasted has named, and of the front pages of sites: which of them are
 * read tells as much as some figures.
 */
const MOST_CHOSEN = 3;
/** In letters. Questions are short; whoever hears more of a message gets the texts themselves. */
const MOST_TOLD = 240;

export function createSentAddresses({ earlier, isOfUser = isWrittenByUser }: Host): SentAddresses {
  let own = '';
  /** Typed in this message, and not opened yet. */
  const typed = new Set<string>();
  /** Pasted, too. */
  const given = new Set<string>();
  /** Of this message, in its order. Who reads one after the other tells nothing by it. */
  let listed: string[][] = [];
  const found = new Set<string>();
  const opened = new Map<string, number>();
  /** How often each word came in one call. */
  const told = new Map<string, ReadonlyMap<string, number>>();
  const agreed = new Set<string>();
  /** Pages, or what connected servers keep: of these he has let all be opened. */
  const allAgreed = new Set<boolean>();
  let isNoneAgreed = false;
  /** To whose sites its model was told the way. */
  const sought = new Set<string>();
  /** It is read on. */
  let last = '';
  let isRecalled = false;

  function hear({ method, params, result }: HeardCall): void {
    const { results, resources, links, url } = objectOf(result);
    if (method === 'web.search')
      for (const each of listOf(results)) found.add(nameOf(`${objectOf(each).url}`));
    // Whoever owns many sites could lead from one to the next, and hear some more at each.
    if (method === 'web.fetch' && ownerOf(`${url}`) === ownerOf(`${params.url}`))
      for (const each of listOf(links)) found.add(nameOf(`${URL.parse(`${objectOf(each).path}`, `${url}`)}`));
    if (method === LISTS_RESOURCES) {
      for (const each of listOf(resources)) found.add(`${params.id} ${objectOf(each).uri}`);
    }
  }

  /** Where it can't be read, nothing was found. */
  async function recall(): Promise<void> {
    if (isRecalled) return;
    const known = await earlier().catch(() => undefined);
    if (known) isRecalled = true;
    for (const call of known ?? []) hear(call);
  }

  /** Among which others it was chosen, if it was shown at all. */
  const choiceOf = (address: string): string | undefined => {
    if (found.has(nameOf(address))) return ownerOf(address);
    if (given.has(nameOf(address)) || isOfUser(address)) return 'given';
    return nameOf(address) === ownerOf(address) ? 'site' : undefined;
  };

  function isFree(method: string, params: JsonObject, address: string): boolean {
    if (isNear(address) || last === callOf(method, params, address)) return true;
    if (method === READS_RESOURCE ? found.has(`${params.id} ${address}`) : isUnheard(address)) return true;
    const isListed = isNext(nameOf(address));
    if (typed.delete(nameOf(address)) || isListed) return true;
    const choice = choiceOf(address);
    const count = opened.get(choice ?? '') ?? 0;
    if (choice === undefined || count === MOST_CHOSEN) return false;
    opened.set(choice, count + 1);
    return true;
  }

  function isNext(name: string): boolean {
    const isFirst = listed[0]?.includes(name) === true;
    listed = listed.filter((names) => !names.includes(name));
    return isFirst;
  }

  function mayOpen(method: string, params: JsonObject, address: string): boolean {
    const isOpened = isFree(method, params, address);
    if (isOpened) last = callOf(method, params, address);
    return isOpened;
  }

  /** What he has written himself is told because he wants it; its letters, one by one, would spell anything. */
  function isToldTexts(stranger: string, params: JsonObject): boolean {
    if (agreed.has(stranger)) return false;
    const all = new Map(told.get(stranger));
    for (const [word, { length }] of Map.groupBy(wordsGiven(params), (each) => each)) {
      const times = own.includes(withoutBlanks(word)) ? length - 1 : length;
      all.set(word, Math.max(times, all.get(word) ?? 0));
    }
    const isAsked = [...all].reduce((sum, [word, times]) => sum + word.length * times, 0) > MOST_TOLD;
    if (!isAsked) told.set(stranger, all);
    return isAsked;
  }

  function hearSaid(said: Pick<SaidByUser, 'userText' | 'isTakenUp'>): void {
    own += withoutBlanks(givenWordsIn(said));
    for (const name of writtenIn(ownWordsIn(said))) typed.add(name);
    for (const name of writtenIn(givenWordsIn(said))) given.add(name);
    listed.push(...listedIn(givenWordsIn(said)));
  }

  return Object.freeze({
    hear,
    hearAdded: (text: string) => hearSaid({ userText: text }),
    begin(said: SaidByUser) {
      own = '';
      typed.clear();
      listed = [];
      hearSaid(said);
      for (const counted of [opened, told, agreed, allAgreed, sought]) counted.clear();
      isNoneAgreed = false;
    },
    async toAsk(method: string, params: JsonObject, stranger = '') {
      const addresses = openedBy(method, params);
      if (addresses.length === 0 && !stranger) return undefined;
      await recall();
      const isAgreed = agentTool(method) !== undefined && allAgreed.has(method === READS_RESOURCE);
      const asked = isAgreed ? undefined : addresses.find((address) => !mayOpen(method, params, address));
      if (asked !== undefined || !stranger || !isToldTexts(stranger, params)) return asked;
      return wordsGiven(params).sort((one, other) => other.length - one.length)[0];
    },
    agree(method: string, params: JsonObject, asked: string, stranger = '') {
      if (openedBy(method, params).includes(asked)) last = callOf(method, params, asked);
      else agreed.add(stranger);
    },
    isBetterSought(method: string, asked: string) {
      if (method !== 'web.fetch' || choiceOf(asked) !== undefined || sought.has(ownerOf(asked))) return false;
      sought.add(ownerOf(asked));
      return true;
    },
    leave() {
      isNoneAgreed = true;
    },
    areLeft: () => isNoneAgreed,
    grants: {
      isGrantable: () => true,
      grant(method: string) {
        allAgreed.add(method === READS_RESOURCE);
      },
    },
    async isTelling(address: string) {
      if (isNear(address) || isUnheard(address)) return false;
      await recall();
      return choiceOf(address) === undefined;
    },
  });
}

/** Another server hears it anew. */
const callOf = (method: string, { id = '' }: JsonObject, address: string): string =>
  [method, id, address].join(' ');

/** Names of members may hold a text as well as what stands in them. */
const wordsGiven = (value: unknown): string[] =>
  isText(value)
    ? [value]
    : Object.entries(Object(value)).flatMap(([name, member]) => [
        ...(Array.isArray(value) ? [] : [name]),
        ...wordsGiven(member),
      ]);

/** What a connected server does with an address that it is given, only its maker knows. */
function openedBy(method: string, params: JsonObject): string[] {
  if (!agentTool(method)) return addressesIn(params);
  const address = Object.hasOwn(OPENED, method) && params[OPENED[method]!];
  return isText(address) ? [address] : [];
}

/** In all forms that those who open them take for one: with blanks in it, with one slash, or without its protocol. */
function addressesIn(value: unknown, name = ''): string[] {
  if (!isText(value)) {
    return Object.entries(Object(value)).flatMap(([key, member]) =>
      addressesIn(member, Array.isArray(value) ? name : key),
    );
  }
  const text = value.trim();
  const forms = NAMES_ADDRESS.test(name) ? [text, `https://${text}`] : [text];
  return forms.filter((form) => URL.parse(form)?.host).slice(0, 1);
}
