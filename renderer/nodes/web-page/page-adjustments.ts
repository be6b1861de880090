// Writes what a person has adjusted into the text of a saved page, and leaves every other letter as it is.
import type { WebPageAdjustment } from './frame-messages.ts';
import { attributesOf, edited, type Tag, type TextEdit, tagsOf } from './markup-tags.ts';

const ID = 'data-fbo-element-id';

/** `html` is the page as its frame was built from it. */
export function withAdjustments(html: string, adjustments: readonly WebPageAdjustment[]): string {
  // A copy that a script has made of an element stands for that element.
  const wanted = new Map(adjustments.map((adjustment) => [adjustment.at, adjustment]));
  const edits: TextEdit[] = [];
  for (const tag of wanted.size > 0 ? tagsOf(html) : []) {
    const adjustment = wanted.get(tag.start);
    if (adjustment) edits.push(...editsOf(html, tag, adjustment));
  }
  return edited(html, edits);
}

function editsOf(html: string, tag: Tag, { elementId, style }: WebPageAdjustment): TextEdit[] {
  const attributes = [...attributesOf(html, tag)];
  const behindName = tag.start + 1 + tag.name.length;
  const own = attributes.find(({ name }) => name === 'style');
  const declarations = Object.entries(style).map(([name, value]) => `${name}: ${value} !important;`);
  const added = [
    ...(attributes.some(({ name }) => name === ID) ? [] : [` ${ID}="${elementId}"`]),
    ...(own || declarations.length === 0 ? [] : [` style="${declarations.join(' ')}"`]),
  ].join('');
  const edits = added === '' ? [] : [{ start: behindName, end: behindName, text: added }];
  if (!own || declarations.length === 0) return edits;
  const end = own.valueStart + own.value.length;
  const kept = withoutEarlier(own.value, Object.keys(style)).trimEnd();
  const joined = [kept && (kept.endsWith(';') ? kept : `${kept};`), ...declarations]
    .filter(Boolean)
    .join(' ');
  if (own.quote) return [...edits, { start: own.valueStart, end, text: joined }];
  // Without quotes it would end at the first blank, and an attribute without a value has no "=".
  const text = `"${joined.replaceAll('"', '&quot;')}"`;
  return [...edits, { start: own.valueStart, end, text: own.value === '' ? `=${text}` : text }];
}

/** What was adjusted before gives way. */
function withoutEarlier(style: string, names: readonly string[]): string {
  const earlier = new RegExp(`(^|;)\\s*(?:${names.join('|')})\\s*:[\\w\\s.%-]*!important\\s*(?=;|$)`, 'gi');
  return style.replace(earlier, '$1').replace(/^;\s*|;(?=;)/g, '');
}
