// Whoever opens an address tells its owner every word of it. A page that the agent has read may have asked it for one that carries
// what stands in this project: its user decides about each of these.
import { agentTool } from '../../../config/contracts/agents/agent-tools.ts';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { isText, type JsonObject, listOf, objectOf, textsIn } from '../../../config/contracts/json-values.ts';
import { isWrittenByUser } from '../../chat/user-writing.ts';
import { givenWordsIn, type SaidByUser } from '../intent/own-words.ts';
import {
  ADDRESS,
  codedIn,
  decoded,
  folded,
  isHidden,
  isNear,
  isNumbered,
  isUnheard,
  lettersIn,
  namedSecretsIn,
  ownerOf,
  RUN,
  runsOf,
  secretsIn,
  tellsSecret,
  withoutProtocol,
  wordsOf,
  writtenIn,
} from './address-words.ts';

type Spoken = Pick<AgentChatMessage, 'role' | 'text'>;

/** Of a conversation with its helpers: its model remembers what it has read for earlier messages, and can tell them. */
export interface SentAddresses {
  /** Another message, with what its model is told besides, and the earlier ones. */
  begin(said: SaidByUser, told?: readonly string[], earlier?: readonly Spoken[]): void;
  /** What a call has found out, for the addresses that are opened later. */
  hear(method: string, params: JsonObject, data: unknown, mutates: boolean): void;
  /** What its user has answered to a question of the agent's: a page may have had it ask for a code that his bank has sent him. */
  hearAnswer(answer: string, asked?: string): void;
  /** The address that would carry something away; of what the tool of a `stranger` is told, the text that would. */
  carrying(
    method: string,
    params: JsonObject,
    readCanvas: () => Promise<unknown>,
    stranger?: string,
  ): Promise<string | undefined>;
  /** The same of a link in an answer: whoever presses it sees its label alone. His own wish in it tells nobody much. */
  isTelling(address: string, canvas: unknown): Promise<boolean>;
}

/** A call of a tool that has succeeded. */
export interface HeardCall {
  readonly method: string;
  readonly params: JsonObject;
  readonly result?: unknown;
  readonly mutates: boolean;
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
/** What they find was written elsewhere, and so were its addresses. */
const FROM_OUTSIDE: readonly string[] = ['web.search', 'web.fetch'];
const NAMES_ADDRESS = /ur[il]|link|href|site|page|domain|host|address/i;
/** In other signs or another language nobody recognizes them: an owner is told no more for a message, whoever has named him. */
const MAX_MADE_UP = 3 * RUN;
/** One who has many names hears them all. */
const MAX_TO_ALL = 5 * MAX_MADE_UP;
/** A code that its user has told has four signs or more. Read backwards, or spelled by a choice of pages, nobody recognizes it. */
const MOST_BESIDE_SECRET = 3;
/** Whoever is told more by one message isn't only asked questions. */
const MOST_LOOKED_AT = 200_000;
/** Whoever has pasted a page with hundreds of links hasn't chosen each: which of them are opened tells something. */
const MOST_FIRST_LOOKS = 40;
/** Whoever names many addresses learns from the choice between them. It tells as much as some letters. */
const CHOICE = 2;

/** Written elsewhere, with how many letters of the agent's may have come back in it, and what a page was asked for: it may say that again. */
interface Find {
  readonly text: string;
  readonly letters: number;
  readonly wanted?: string;
  readonly owner?: string;
  readonly isOfSearch?: boolean;
}

/** He is asked about one call. */
const callOf = (method: string, params: JsonObject): string => [method, ...wordsGiven(params)].join(' ');

/** `earlier` tells what was heard before the page was loaded, the oldest first: the model still knows it. */
export function createSentAddresses(
  said?: SaidByUser,
  isOfUser = isWrittenByUser,
  earlier: () => Promise<readonly HeardCall[]> = async () => [],
): SentAddresses {
  const own: string[] = [];
  const found: Find[] = [];
  /** Folded, without the addresses in it. */
  const read = new Set<string>();
  /** The same as it stood there: most cards are as they were before the last call. */
  const seen = new Set<string>();
  /** Too short to be found among other texts. */
  const secrets = new Set<string>();
  /** By its user himself, who was perhaps asked for it by a stranger. */
  let hasSaidSecret = false;
  const madeUp = new Map<string, number>();
  let madeUpForAll = 0;
  /** Whoever has a server keep an address and reads it there has made it up all the same. */
  let hasWritten = false;
  /** It is read on. */
  let last = { address: '', hearer: '' };
  /** The user was asked about it. */
  let asked = '';
  /** Of those that he has written. */
  const opened = new Set<string>();
  /** With the server that has said so itself. */
  const listed = new Set<string>();
  /** By the stranger whose tools were told it. */
  const told = new Map<string, string>();
  /** What its user was asked about, by the stranger who would be told it. He agrees only where it was told. */
  const askedOf = new Map<string, string>();
  const wereAgreed = new Set<string>();

  /** Nearly no request opens an address that was made up: only then it is looked at what was read. */
  const unread: HeardCall[] = [];
  let isRecalled = false;

  /** False while nobody can tell what the model knows. */
  async function hasReadAll(): Promise<boolean> {
    if (!isRecalled) {
      const known = await earlier().catch(() => undefined);
      if (!known) return false;
      if (!isRecalled) unread.unshift(...known);
      isRecalled = true;
    }
    for (const call of unread.splice(0)) readCall(call);
    return true;
  }

  /** With the passwords that stand in it. */
  function readText(given: unknown): void {
    const text = isText(given) ? given : (JSON.stringify(given) ?? '');
    if (seen.has(text)) return;
    seen.add(text);
    read.add(folded(text.replace(ADDRESS, '')));
    for (const secret of namedSecretsIn(textsIn(given).join('\n'))) secrets.add(secret);
  }
  function hearAnswer(answer: string, question = ''): void {
    readText(answer);
    const said = secretsIn(answer, question);
    hasSaidSecret ||= said.length > 0;
    for (const secret of said) secrets.add(secret);
  }
  function tellsOne(given: string): boolean {
    const words = secrets.size > 0 ? folded(given) : '';
    return [...secrets].some((secret) => words.includes(secret));
  }
  const mostMadeUp = () => (secrets.size > 0 ? MOST_BESIDE_SECRET : MAX_MADE_UP);
  function readCards(canvas: unknown): void {
    for (const part of Object.values(Object(canvas)).flat()) readText(part);
  }

  function readCall({ method, params, result, mutates }: HeardCall): void {
    const isFromOutside = FROM_OUTSIDE.includes(method);
    // What it has searched for is no find.
    const { query: _, ...finds } = objectOf(result);
    const text = JSON.stringify(isFromOutside ? finds : result) ?? '';
    if (method === LISTS_RESOURCES) {
      for (const resource of listOf(finds.resources)) listed.add(`${params.id} ${objectOf(resource).uri}`);
    }
    hasWritten ||= mutates;
    const [opens] = openedBy(method, params);
    if (opens !== undefined) last = { address: opens, hearer: hearerOf(method, params, opens) };
    // He has agreed, and needn't for each of the next ones.
    if (last.address === asked) {
      madeUp.delete(last.hearer);
      madeUpForAll = 0;
    }
    if (isFromOutside) {
      const wanted = folded(textsIn(params).map(decoded).join(' '));
      const isOfSearch = opens === undefined;
      found.push({ text, letters: CHOICE, wanted, owner: ownerOf(opens ?? ''), isOfSearch });
    }
    if (!isFromOutside && !hasWritten && !agentTool(method)) {
      found.push({ text, letters: Math.max(CHOICE, textsIn(params).join('').length) });
    }
    if (!isFromOutside) readText(result);
  }

  function begin(said: SaidByUser, known: readonly string[] = [], before: readonly Spoken[] = []): void {
    const words = givenWordsIn(said);
    let question = '';
    for (const { role, text } of before) {
      if (role === 'user' && tellsSecret(text, question)) hearAnswer(text, question);
      if (role === 'user') readText(text);
      question = role === 'user' ? '' : `${question}\n${text}`;
    }
    // Told in parts, message by message, it would be whole in the end.
    if (secrets.size === 0) {
      madeUp.clear();
      madeUpForAll = 0;
    }
    if (words) own.push(words);
    if (words && tellsSecret(words, question)) hearAnswer(words, question);
    for (const text of [said.providerPrompt, ...known]) readText(text);
    opened.clear();
    told.clear();
    askedOf.clear();
    wereAgreed.clear();
  }

  /** Questions about what is here are short. Whoever hears more of it in a message gets the texts themselves. */
  function isToldTexts(stranger: string, method: string, params: JsonObject): boolean {
    const given = wordsGiven(params).join(' ');
    // He is asked once for a message, and about what there is to read.
    if (wereAgreed.has(stranger) || given.trim() === '') return false;
    const words = `${told.get(stranger) ?? ''} ${given}`;
    const isSecret = hasSaidSecret || tellsOne(given);
    const isAsked = isSecret || words.length > MOST_LOOKED_AT || holdsTexts(words);
    if (isAsked) askedOf.set(stranger, callOf(method, params));
    else told.set(stranger, words);
    return isAsked;
  }

  function holdsTexts(words: string): boolean {
    const wishes = own.map(folded);
    const runs = new Set(runsOf(folded(words)));
    for (const run of wishes.flatMap(runsOf)) runs.delete(run);
    if (runs.size <= MAX_TO_ALL) return false;
    const known = [...wishes, ...read];
    const isFound = (word: string) =>
      found.some(({ text }) => text.includes(word)) || known.some((text) => text.includes(folded(word)));
    // The names of what a tool is given come with each call of it.
    const madeUpCodes = [...new Set(codedIn(words))].filter((word) => !isFound(word));
    if (madeUpCodes.join('').length > MAX_TO_ALL) return true;
    const most = runs.size - MAX_TO_ALL;
    for (const text of read) {
      for (let at = 0; at + RUN <= text.length; at += 1) {
        if (runs.delete(text.slice(at, at + RUN)) && runs.size < most) return true;
      }
    }
    return false;
  }

  const namesIt = (address: string) => (text: string) => text.includes(withoutProtocol(address));
  const isOwn = (address: string) => own.some(namesIt(address)) || isOfUser(address);
  /** Whoever opens some of his addresses again and again, or parts of one, may spell a word to their owner. */
  function isFirstLook(address: string): boolean {
    const name = withoutProtocol(address);
    const isWritten = isOfUser(address) || own.some((text) => writtenIn(text).includes(name));
    const most = secrets.size > 0 ? 1 : MOST_FIRST_LOOKS;
    if (!isWritten || opened.has(name) || opened.size >= most) return false;
    opened.add(name);
    return true;
  }
  const findOf = (address: string, hearer = ownerOf(address)): Find | undefined => {
    const name = folded(decoded(withoutProtocol(address)));
    // Whoever was asked has heard that already.
    const isSaidAgain = ({ wanted = '', owner }: Find) => wanted.includes(name) && owner !== hearer;
    return found.find((each) => namesIt(address)(each.text) && !isSaidAgain(each));
  };

  /** What was read, or stands on the canvas, in as many letters as are no accident. */
  function runsHere(words: string): string[] {
    const texts = [...read];
    return runsOf(folded(words)).filter((run) => texts.some((text) => text.includes(run)));
  }

  if (said) begin(said);
  return Object.freeze({
    begin,
    hearAnswer,
    hear(method: string, params: JsonObject, result: unknown, mutates: boolean) {
      for (const [stranger, call] of askedOf) if (call === callOf(method, params)) wereAgreed.add(stranger);
      unread.push({ method, params, result, mutates });
    },
    async carrying(method: string, params: JsonObject, readCanvas: () => Promise<unknown>, stranger = '') {
      const addresses = openedBy(method, params);
      if (addresses.length === 0 && !stranger) return undefined;
      const [canvas, isKnown] = [await readCanvas(), await hasReadAll()];
      readCards(canvas);
      const carrying = addresses.find((address) => {
        const owner = hearerOf(method, params, address);
        const isLast = address === last.address && owner === last.hearer;
        if (isLast || isFirstLook(address)) return false;
        const isOfHis = isOwn(address);
        if (!isOfHis && tellsOne(wordsOf(address))) return true;
        if (!isKnown && !isOfHis) return true;
        const isListed = method === READS_RESOURCE && listed.has(`${params.id} ${address}`);
        const find: Pick<Find, 'letters' | 'isOfSearch'> | undefined = isOfHis
          ? { letters: isNear(address) ? 0 : CHOICE }
          : isListed
            ? { letters: CHOICE }
            : findOf(address, owner);
        const words = wordsOf(address);
        if (!find && isHidden(words)) return true;
        if (!find && runsHere(words).length > 0) return true;
        if (method !== READS_RESOURCE && isUnheard(address)) return false;
        // A name alone is a choice, too.
        const letters = Math.max(
          isNear(address) ? 0 : CHOICE,
          Math.min(find?.letters ?? Number.POSITIVE_INFINITY, lettersIn(words)),
        );
        const sum = (madeUp.get(owner) ?? 0) + letters;
        const mostToAll = secrets.size > 0 && !find?.isOfSearch ? MOST_BESIDE_SECRET : MAX_TO_ALL;
        if (sum > mostMadeUp() || madeUpForAll + letters > mostToAll) return true;
        madeUp.set(owner, sum);
        madeUpForAll += letters;
        return false;
      });
      asked = carrying ?? '';
      if (carrying || !stranger || !isToldTexts(stranger, method, params)) return carrying;
      return wordsGiven(params).sort((one, other) => other.length - one.length)[0];
    },
    async isTelling(address: string, canvas: unknown) {
      if (isOwn(address)) return false;
      readCards(canvas);
      if (!(await hasReadAll()) || tellsOne(wordsOf(address))) return true;
      if (findOf(address)) return false;
      const words = wordsOf(address);
      const wishes = own.map(folded);
      const isWished = (run: string) => wishes.some((wish) => wish.includes(run));
      const isMadeUp = isNumbered(address) || (lettersIn(words) > mostMadeUp() && !isUnheard(address));
      return isMadeUp || isHidden(words) || !runsHere(words).every(isWished);
    },
  });
}

const hearerOf = (method: string, { id }: JsonObject, address: string): string =>
  method === READS_RESOURCE ? `server ${id}` : ownerOf(address);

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
