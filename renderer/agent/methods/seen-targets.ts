// What "always" means for a tool of others. Its user has seen one call of it, and lets it write and make what it likes from then on. To
// whom it writes, what it publishes, runs and deletes stay his own word: whoever leads the agent astray would name others. So it goes on
// without him only with those that he has seen there, or has just typed himself.
import { isAddressInput, isCodeInput } from '../../../config/contracts/comfy/running-inputs.ts';
import { isText, type JsonObject, parsedJson } from '../../../config/contracts/json-values.ts';
import { isScriptName } from '../../../config/contracts/values/clicked-names.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { recallTexts, remember } from '../../backend/stored-text.ts';
import { isNamedBy, type SaidByUser } from '../intent/own-words.ts';

const KEY = 'fabrio.seen-targets';
const MOST = 2000;
/** Names are shorter. */
const LONGEST_NAME = 320;

const wordsOf = (some: string) => new RegExp(`(?<![a-z])(?:${some})(?![a-z])`, 'i');
const PEOPLE = wordsOf(
  'to|b?cc|receivers?|attendees?|guests?|invitees?|members?|assignees?|users?|usernames?|owners?|repo|repository|org|organi[sz]ation|accounts?|channels?|chats?|contacts?|phones?|jid|handles?|payees?|beneficiary|i?ban|group[ _-]?ids?|shared?[ _-]?with',
);
/** Only where something is said to them: a lamp has a room, and a photo a person. */
const HEARERS = wordsOf('rooms?|persons?');
const SAID = wordsOf('text|message|content|body');
const MAIL_ADDRESS = /^(?:[^@<>]*<)?[^\s@<>/\\]+@(?!\dx\.)[^\s@<>/\\]+\.[a-z]{2,}>?$/i;
/** However the field is called that it stands in. */
const PHONE_NUMBER = /^\+\d[\d ()/.-]{6,20}$/;
const DELETES = wordsOf('delete|trash|purge|destroy|wipe|cancel|uninstall');
/** A letter that is answered tells its writer by its number alone. */
const ANSWERS = wordsOf('reply|respond|answer|comment');
const NUMBERED = wordsOf('ids?|uid|key|number|thread|ts');
const PAYS =
  /^(?:buy|purchase|pay|donate)(?![a-z])|(?<![a-z])(?:place|submit|create|confirm|complete|make|send|transfer)[ _-](?:orders?|payments?|money|funds|checkout|purchase)(?![a-z])/i;
/** For everybody to read, where nobody is named. A picture is only processed, and programs "post" whatever they ask each other. */
const PUBLISHES = wordsOf('publish|tweet|toot|(?<!api[ _-])posts?(?![ _-]?(?:process|render|production))');
const EVERYBODY = /^(?:anyone|everyone|public)$/i;
/** It tells nobody anything, and writes nothing. Before it may stand whose it is: "slack_get_users". */
const READS = /^(?:(?:[a-z]+[ _-])?get|search|list|read)(?![a-z])/i;
const RUNS = wordsOf('run|exec|execute|eval|evaluate');
/** Of a tool that runs something. In others a script is spoken or filmed. */
const RUN_TEXT = wordsOf('script|expression|snippet|args|arguments|function');
const SQL =
  /^\s*(?:insert\s+into|replace\s+into|update\s+\S+\s+set|delete\s+from|(?:drop|alter|truncate)\s+\w+)\s/i;

const inWords = (name: string): string => name.replaceAll(/(?<=[a-z\d])(?=[A-Z])/g, ' ');

interface Named {
  readonly name: string;
  readonly value: string;
}

/** With the names of all that it stands in. Some tools take all their arguments as one text. */
function leavesOf(given: unknown, name = ''): Named[] {
  const value = (isText(given) && /^\s*[[{]/.test(given) && parsedJson(given)) || given;
  if (value === null || typeof value !== 'object') return [{ name, value: String(value).trim() }];
  return Object.entries(value).flatMap(([key, member]) =>
    leavesOf(member, Array.isArray(value) ? name : `${name} ${inWords(key)}`.trim()),
  );
}

/** Numbers, days, what it translates or converts to ("de", "pt-BR", "USD"), and a song: "player:track:4uLU6h". */
const NOBODY =
  /^\d{1,4}$|^\d{4}-\d\d-\d\d|^[a-z]{2}(?:-[A-Z]{2})?$|^[A-Z]{3}$|^[a-z]+:(?:track|album|playlist|artist):\w+$/;
/** Many things are called like a script: "Learn Node.js". */
const isSentence = (text: string): boolean => /\.js$/i.test(text) && /\s/.test(text) && !/[\\/\n]/.test(text);

/** It is noted down or looked for: "trash", "three.js". Only whoever is named there may be written to: a browser types it. */
const isContent = ({ name }: Named): boolean => /(?<![a-z])(?:text|content|query)$/i.test(name);

/** From Berlin to Hamburg, or "Markt 2, Bonn": nothing else is given that could go there. On the net no address has a blank. */
function isOnMap(leaves: readonly Named[]): boolean {
  const [names, values] = [leaves.map(({ name }) => name).sort(), leaves.map(({ value }) => value)];
  return names.join() === 'address'
    ? /^[\p{L}\d,.'-]+\s[\p{L}\d\s,.'-]+$/u.test(values[0]!)
    : names.join() === 'from,to' && values.every((value) => /^[\p{L}\s,-]+$/u.test(value));
}

const isAddress = ({ name, value }: Named): boolean =>
  PHONE_NUMBER.test(value) ||
  isAddressInput(name) ||
  value.split(/[,;]/).every((each) => MAIL_ADDRESS.test(each.trim()));

const isPerson = (leaf: Named): boolean =>
  leaf.value !== '' &&
  leaf.value.length <= LONGEST_NAME &&
  !leaf.value.includes('\n') &&
  !NOBODY.test(leaf.value) &&
  (PEOPLE.test(leaf.name) || isAddress(leaf));

/** Songs and notes are called like anything. */
const isTitle = ({ name }: Named): boolean => /(?<![a-z])(?:title|track)$/i.test(name);

/** One tool may do several things, by what it is told. */
const asksDeletion = (leaf: Named): boolean =>
  (leaf.value === 'true' && DELETES.test(leaf.name)) ||
  (/^[a-z_-]{1,40}$/i.test(leaf.value) &&
    DELETES.test(inWords(leaf.value)) &&
    !(isContent(leaf) || isTitle(leaf)));

export interface SeenTool {
  /** It, with all that it was known by when its user allowed it. */
  readonly own: string;
  /** By what its program calls it, one knows what it does. */
  readonly name: string;
  /** By the word of its server, nobody else hears what it is given: a mere name is only noted down there. */
  readonly tellsNobody?: boolean;
}

function targetsIn({ name: tool, tellsNobody = false }: SeenTool, params: JsonObject): Named[] {
  // Before it stands whose it is.
  const [called, leaves] = [inWords(tool.split('.').at(-1)!), leavesOf(params)];
  const isReading = READS.test(called);
  const isPublic = !isReading && PUBLISHES.test(called) && !leaves.some(isPerson);
  if (isPublic || DELETES.test(called) || leaves.some(asksDeletion)) return leaves;
  // Its user, or another program of his, may run it next.
  const isScript = ({ value }: Named) => isScriptName(value) && !value.includes('\n') && !isSentence(value);
  const isRun = ({ name, value }: Named) =>
    SQL.test(value) ||
    isCodeInput(name.replace(/script/gi, '')) ||
    (!isReading && isCodeInput(called) && !/^[\d.]*$/.test(value)) ||
    (RUNS.test(called) && RUN_TEXT.test(name));
  const isSaid = !tellsNobody && leaves.some(({ name }) => SAID.test(name));
  const isHeard = (leaf: Named) =>
    (isPerson(leaf) && (!tellsNobody || isAddress(leaf))) || (isSaid && HEARERS.test(leaf.name));
  const isTold = (leaf: Named) =>
    isReading
      ? isAddressInput(leaf.name) && isPerson(leaf)
      : isHeard(leaf) || (!isContent(leaf) && (isScript(leaf) || EVERYBODY.test(leaf.value)));
  const told = isOnMap(leaves) ? [] : leaves.filter(isTold);
  const isAnswered = ({ name }: Named) => !isReading && ANSWERS.test(called) && NUMBERED.test(name);
  return leaves.filter((leaf) => told.includes(leaf) || isRun(leaf) || isAnswered(leaf));
}

const markOf = (own: string, { value }: Named): string =>
  sha256Hex(JSON.stringify([own, value])).slice(0, 32);

/** Plain words stand in his message by chance. */
const isTyped = (said: SaidByUser | undefined, { value }: Named): boolean =>
  /^#|@|\d{5}/.test(value) && isNamedBy(said, [value]);

/** The same order costs as much each time. */
export const isPaying = (tool: string): boolean => PAYS.test(inWords(tool.split('.').at(-1)!));

export const namesTargets = (tool: SeenTool, params: JsonObject): boolean =>
  targetsIn(tool, params).length > 0;

export function namesUnseen(tool: SeenTool, params: JsonObject, said?: SaidByUser): boolean {
  const seen = new Set(recallTexts(KEY));
  return targetsIn(tool, params).some((each) => !seen.has(markOf(tool.own, each)) && !isTyped(said, each));
}

export function noteSeen(tool: SeenTool, params: JsonObject): void {
  const marks = targetsIn(tool, params).map((each) => markOf(tool.own, each));
  if (marks.length === 0) return;
  const others = recallTexts(KEY).filter((mark) => !marks.includes(mark));
  remember(KEY, JSON.stringify([...others, ...new Set(marks)].slice(-MOST)));
}
