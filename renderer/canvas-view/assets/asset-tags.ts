// The tags of an asset as one line of text.

const BETWEEN_TAGS = /[,，、;；\n]/;

/** Those that the asset has already may hold a comma themselves; they stay whole. */
export function tagsIn(text: string, known: readonly string[]): string[] {
  const withCommas = known
    .filter((tag) => BETWEEN_TAGS.test(tag))
    .sort((one, other) => other.length - one.length);
  const tags: string[] = [];
  let rest = text.trim();
  while (rest !== '') {
    const isNext = (tag: string) => rest.startsWith(tag) && /^\s*([,，、;；]|$)/.test(rest.slice(tag.length));
    const tag = withCommas.find(isNext) ?? rest.split(BETWEEN_TAGS, 1)[0]!;
    if (tag !== '') tags.push(tag.trim());
    rest = rest
      .slice(tag.length)
      .trim()
      .replace(/^[,，、;；]/, '')
      .trim();
  }
  return tags;
}
