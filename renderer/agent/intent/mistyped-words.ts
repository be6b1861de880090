// People type in a hurry. A word that is one slip away from one that asks for tools counts as that one, too.

/** The longer ones of those that are asked with most: a short one is soon another word. */
const ASKED_WITH = `
  picture pictures image images photo photos poster posters drawing background video videos movie
  movies films animation animate storyboard scenes frames music sounds voice voices speech
  recording narration narrator melody volume subtitle subtitles captions timeline transition
  seconds export shorten combine canvas organize arrange script colour brighter darker settings
  workflow document download camera website internet search remember suggest dialogue
`
  .trim()
  .split(/\s+/);
const KNOWN = new Set(ASKED_WITH);
const WORD = /[a-z]{5,}/gu;

/** One letter left out, put in, taken for another one, or two of them swapped. The first one is mostly right. */
export function isOneSlip(written: string, meant: string): boolean {
  const [shorter, longer] = written.length < meant.length ? [written, meant] : [meant, written];
  if (written[0] !== meant[0] || longer.length - shorter.length > 1) return false;
  let at = 1;
  while (at < shorter.length && shorter[at] === longer[at]) at += 1;
  if (shorter.length < longer.length) return shorter.slice(at) === longer.slice(at + 1);
  const isSwapped = shorter[at] === longer[at + 1] && shorter[at + 1] === longer[at];
  const rest = at + (isSwapped ? 2 : 1);
  return shorter.slice(rest) === longer.slice(rest);
}

/** What was meant by the words that are written wrong. */
export function mistypedWords(text: string): string[] {
  const written = new Set(text.toLowerCase().match(WORD));
  return [...written.difference(KNOWN)].flatMap(
    (word) => ASKED_WITH.find((meant) => isOneSlip(word, meant)) ?? [],
  );
}
