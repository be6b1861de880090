// Which addresses the user has written himself, by their digests. An agent may write others onto his cards, and cards come from
// elsewhere: only his own are opened for it without a question.
import { isText, listOf, parsedJson } from '../../config/contracts/json-values.ts';
import { sha256Hex } from '../../config/contracts/values/sha256.ts';
import { recall, remember } from '../backend/stored-text.ts';

/** Without the words of other scripts that may stand right behind it. */
const ADDRESS = /https?:\/\/[\w.~:/?#@!$&'*+,;=%-]+/gi;
const KEY = 'quillion:written-addresses';
const MOST = 1000;

const digestOf = (address: string): string =>
  sha256Hex(address.replace(/^https?:\/\//i, '').replace(/[/.,;:!?]+$/, ''));
const known = (): string[] => listOf(parsedJson(recall(KEY) ?? '')).filter(isText);

export const isWrittenByUser = (address: string): boolean => known().includes(digestOf(address));

/** With each letter an address is another one: only the last of them is kept. */
function note(address: string, before = ''): void {
  const others = known().filter((each) => each !== digestOf(before) && each !== digestOf(address));
  remember(KEY, JSON.stringify([...others, digestOf(address)].slice(-MOST)));
}

export function followWrittenAddresses(page: Window): void {
  let before: readonly string[] = [];
  page.addEventListener(
    'paste',
    ({ isTrusted, clipboardData }) => {
      if (!isTrusted) return;
      for (const address of addressesIn(clipboardData?.getData('text/plain'))) note(address);
    },
    true,
  );
  page.addEventListener(
    'beforeinput',
    ({ isTrusted, target }) => {
      if (isTrusted) before = addressesIn(textIn(target));
    },
    true,
  );
  page.addEventListener(
    'input',
    ({ isTrusted, target }) => {
      if (!isTrusted) return;
      const now = addressesIn(textIn(target));
      const [gone = ''] = before.filter((address) => !now.includes(address));
      const [written] = now.filter((address) => !before.includes(address));
      // One letter more makes nobody else's address his own.
      if (written && (gone === '' || isWrittenByUser(gone))) note(written, gone);
    },
    true,
  );
}

const addressesIn = (text = ''): readonly string[] =>
  text.includes('://') ? (text.match(ADDRESS) ?? []) : [];

function textIn(target: EventTarget | null): string {
  const { type, value, textContent } = target as HTMLInputElement;
  return type === 'password' ? '' : (value ?? textContent ?? '');
}
