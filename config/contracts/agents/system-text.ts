// What a model is told before anything else has two parts: the rules, which stay, and what holds for the newest message alone. A
// conversation says the rules once.

const HEAD = '[For the newest message, in place of what stood here for earlier ones]';

export const systemText = (rules: string, ofMessage: string): string =>
  `${rules.trim()}\n\n${HEAD}\n${ofMessage.trim()}`;

/** The rules alone. */
export const withoutMessageText = (text: string): string => partsOf(text)[0];

/** What is to be added where these were told, the latest last; nothing where all of it holds. */
export function newSystemText(told: readonly string[], text: string): string | undefined {
  if (text === '' || text === told.at(-1)) return undefined;
  const [rules, own] = partsOf(text);
  const isKnown = own !== '' && told.length > 0;
  // Other rules between them would still seem to hold.
  if (!isKnown || told.some((each) => ![rules, ''].includes(partsOf(each)[0]))) return text;
  return own === partsOf(told.at(-1)!)[1] ? undefined : own;
}

function partsOf(text: string): [rules: string, ofMessage: string] {
  const at = text.indexOf(HEAD);
  return at < 0 ? [text.trim(), ''] : [text.slice(0, at).trim(), text.slice(at)];
}
