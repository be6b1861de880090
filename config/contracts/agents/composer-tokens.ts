// A message as it is written: words, and references between them. References have no place in the text itself: each stands at
// an offset of it.
import { isNonBlank, isNonEmptyText, isObject, listOf, textOf } from '../json-values.ts';
import { type ComposerReference, MAX_REFERENCES } from './composer-references.ts';

export interface TextToken {
  readonly id: string;
  readonly type: 'text';
  readonly text: string;
}

export interface ReferenceToken {
  readonly id: string;
  readonly type: 'reference';
  /**
   * The id of a ComposerReference in the same state. reboundTokens drops tokens whose id is no
   * longer among the references.
   */
  readonly referenceId: string;
  readonly label: string;
}

export type ComposerToken = TextToken | ReferenceToken;

/** What is being written, and what it names. */
export interface ComposerState {
  readonly tokens: readonly ComposerToken[];
  readonly references: readonly ComposerReference[];
}

/**
 * Shared by the whole module, since the time alone would give two tokens made in the same
 * millisecond the same id.
 */
let made = 0;
/** Unique within the page. */
export function newTokenId(prefix: string): string {
  made += 1;
  return `${prefix}_${Date.now().toString(36)}_${made}`;
}

/**
 * The default also applies when undefined is passed, which tokenOf relies on to give a new id to a
 * stored token without a usable one.
 */
export const textToken = (text: string, id = newTokenId('prompt_text')): TextToken => ({
  id,
  type: 'text',
  text,
});

export const referenceToken = (
  { id: referenceId, label }: Pick<ComposerReference, 'id' | 'label'>,
  id = newTokenId('prompt_reference'),
): ReferenceToken => ({ id, type: 'reference', referenceId, label });

/**
 * Builds each token anew from stored data, so members it doesn't know are lost. Empty text, a
 * reference without an id and unknown types come back as undefined.
 */
function tokenOf(value: unknown): ComposerToken | undefined {
  if (!isObject(value)) return undefined;
  const { id, type, text, referenceId, label } = value;
  if (type === 'text' && isNonEmptyText(text)) return textToken(text, isNonEmptyText(id) ? id : undefined);
  if (type !== 'reference' || !isNonEmptyText(referenceId)) return undefined;
  return referenceToken({ id: referenceId, label: textOf(label) }, isNonEmptyText(id) ? id : undefined);
}

/** Without empty ones, neighbouring words as one, and each id once. */
export function normalizeComposerTokens(stored: unknown): ComposerToken[] {
  const tokens: ComposerToken[] = [];
  const ids = new Set<string>();
  for (const value of listOf(stored)) {
    const token = tokenOf(value);
    const last = tokens.at(-1);
    if (!token) continue;
    if (token.type === 'text' && last?.type === 'text') {
      // The joined token keeps the id of the first: "ab" and "cd" become "abcd" under the id of
      // "ab".
      tokens[tokens.length - 1] = { ...last, text: last.text + token.text };
      continue;
    }
    // A repeated id is replaced on the later token, so the first one keeps its own.
    tokens.push(ids.has(token.id) ? { ...token, id: newTokenId(`prompt_${token.type}`) } : token);
    ids.add(token.id);
  }
  return tokens;
}

export const tokensOfText = (text: string, id = 'draft_text'): ComposerToken[] =>
  text === '' ? [] : [textToken(text, id)];

/**
 * References add nothing here, so offsets into the draft count the characters of text tokens
 * alone.
 */
export const draftOf = (tokens: readonly ComposerToken[]): string =>
  tokens.map((token) => (token.type === 'text' ? token.text : '')).join('');

/** Equal for lists that read alike. */
export const tokenSignature = (tokens: readonly ComposerToken[]): string =>
  JSON.stringify(
    normalizeComposerTokens(tokens).map((token) =>
      token.type === 'text' ? token.text : [token.referenceId, token.label],
    ),
  );

/**
 * Ids are not compared: two lists with the same words, references and labels are the same even if
 * their tokens were made separately.
 */
export const sameComposerTokens = (one: readonly ComposerToken[], other: readonly ComposerToken[]): boolean =>
  one === other || tokenSignature(one) === tokenSignature(other);

/** Only what is named by one of these stays named. */
export function reboundTokens(
  stored: unknown,
  references: readonly Pick<ComposerReference, 'id'>[],
): ComposerToken[] {
  const ids = new Set(references.map(({ id }) => id));
  // Normalized a second time because taking out a reference can leave two text tokens side by
  // side.
  return normalizeComposerTokens(
    normalizeComposerTokens(stored).filter((token) => token.type === 'text' || ids.has(token.referenceId)),
  );
}

export const referenceIdsIn = (tokens: readonly ComposerToken[]): string[] =>
  tokens.flatMap((token) => (token.type === 'reference' ? token.referenceId : []));

/** Behind the references that already stand at that place of the text. */
export function insertTokenAt(
  tokens: readonly ComposerToken[],
  inserted: ComposerToken,
  offset: number,
): ComposerToken[] {
  // What remains of the offset once the text tokens passed so far are subtracted.
  let left = Math.max(0, offset);
  for (const [index, token] of tokens.entries()) {
    if (token.type === 'reference') continue;
    // Strictly less, so an offset at the very end of a text moves on past the references behind
    // it. With "ab", a reference and "cd", offset 2 lands behind the reference, right before "cd";
    // the empty half of the split is dropped by normalizing.
    if (left < token.text.length) {
      const before = textToken(token.text.slice(0, left), token.id);
      // The second half needs an id of its own, as the first keeps the old one.
      const after = textToken(token.text.slice(left));
      return normalizeComposerTokens([
        ...tokens.slice(0, index),
        before,
        inserted,
        after,
        ...tokens.slice(index + 1),
      ]);
    }
    left -= token.text.length;
  }
  // Reached when the offset is at or beyond the end of all text, or when there is no text at all.
  return [...tokens, inserted];
}

/** Nothing where there is no room for one more. What is named already is only shown by its newest name. */
export function withReference(
  { tokens, references }: ComposerState,
  added: ComposerReference,
  offset: number,
): ComposerState | undefined {
  // Asked before the limit, so that a reference already in a full list can still be placed in the
  // text.
  if (references.some(({ id }) => id === added.id)) {
    if (referenceIdsIn(tokens).includes(added.id)) return { tokens, references };
    return { references, tokens: insertTokenAt(tokens, referenceToken(added), offset) };
  }
  if (references.length >= MAX_REFERENCES) return undefined;
  return {
    references: [...references, added],
    tokens: insertTokenAt(tokens, referenceToken(added), offset),
  };
}

/**
 * Words on both sides of a removed token are joined into one.
 */
export const withoutReference = ({ tokens, references }: ComposerState, id: string): ComposerState => ({
  references: references.filter((reference) => reference.id !== id),
  tokens: normalizeComposerTokens(
    tokens.filter((token) => token.type === 'text' || token.referenceId !== id),
  ),
});

/** With the references where they stood when it was written. */
function snapshotTokens(
  stored: unknown,
  text: string,
  references: readonly ComposerReference[],
): ComposerToken[] {
  const tokens = reboundTokens(stored, references);
  // The stored tokens count only if their words give exactly the text of the message. Otherwise
  // the text comes first and all the references follow it, as their places are unknown.
  if (tokens.length > 0 && draftOf(tokens) === text) return tokens;
  return [...tokensOfText(text), ...references.map((reference) => referenceToken(reference))];
}

export interface MessageWords {
  /** Of a message that has waited. */
  readonly snapshot?: { readonly tokens?: unknown } | undefined;
  readonly commandText: string;
  readonly references: readonly ComposerReference[];
  /** Said in place of what is being written. */
  readonly overrideText?: string | undefined;
  readonly promptTokens?: readonly ComposerToken[];
  readonly draft?: string;
}

/** What a message says, from wherever it comes. */
export function messagePromptTokens({
  snapshot,
  commandText,
  references,
  overrideText,
  promptTokens = [],
  draft = '',
}: MessageWords): ComposerToken[] {
  // A snapshot goes before an override, and an override before what is being written. An override
  // of '' still counts, and leaves only the references.
  if (snapshot) return snapshotTokens(snapshot.tokens, commandText, references);
  if (overrideText !== undefined) {
    const now = Date.now();
    return normalizeComposerTokens([
      textToken(overrideText, `answer_${now}`),
      ...references.map((reference, index) => referenceToken(reference, `home_ref_${now}_${index}`)),
    ]);
  }
  // The draft is used only when there are no tokens.
  return promptTokens.length > 0 ? [...promptTokens] : tokensOfText(draft);
}

export function insertSkillCommand(
  draft: string,
  tokens: readonly ComposerToken[],
  skillName: string,
): { draft: string; tokens: ComposerToken[]; caret: number } {
  // Leading slashes and dollar signs go, so "/plan" and "$plan" both give "plan".
  const name = skillName.trim().replace(/^[/$]+/, '');
  const word = `$${name}`;
  const known = normalizeComposerTokens(tokens);
  // Compared as a whole word: "$planner" in the draft doesn't keep "$plan" from being added, but a
  // second "$plan" changes nothing.
  if (name === '' || draft.split(/\s+/).includes(word)) return { draft, tokens: known, caret: draft.length };
  // The draft "draw" with the skill "plan" becomes "draw $plan ", with the caret at 11, ready for
  // the next word.
  const insertion = `${draft === '' || /\s$/.test(draft) ? '' : ' '}${word} `;
  const id = `skill_command_${Date.now()}_${name.replaceAll(/[^\w-]/g, '_')}`;
  const next = draft + insertion;
  // The same insertion goes to the end of both, so draft and tokens agree afterwards only if they
  // did before.
  return {
    draft: next,
    tokens: normalizeComposerTokens([...known, textToken(insertion, id)]),
    caret: next.length,
  };
}

/** Whether anything would be sent. */
export const isBlankMessage = (tokens: readonly ComposerToken[]): boolean =>
  tokens.every((token) => token.type === 'text' && !isNonBlank(token.text));
