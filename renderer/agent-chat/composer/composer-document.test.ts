/*
 * Checks that tokens survive the way into the editor document and back, and that text offsets and
 * document positions agree. References count for no characters of the draft, while put-in text
 * counts in full though it shows as one thing. The last test covers merging what was stored
 * meanwhile into what is being typed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nodeReference } from '../../../config/contracts/agents/composer-references.ts';
import { draftOf, referenceToken, textToken } from '../../../config/contracts/agents/composer-tokens.ts';
import { putIn } from '../../chat/put-in.ts';
import { openTypingPage } from '../../chat/test-typing.ts';
import {
  documentPositionAtTextOffset,
  editorDocumentFromTokens,
  mergeStoredReferenceChanges,
  textOffsetAt,
  tokensFromEditorDocument,
} from './composer-document.ts';

const sea = nodeReference('p', 'sea', 'Sea');
const sky = nodeReference('p', 'sky', 'Sky');
const reads = (tokens: ReturnType<typeof tokensFromEditorDocument>) =>
  tokens.map((token) => (token.type === 'text' ? token.text : `@${token.label}`)).join('|');

test('the field and what is kept of it always say the same', () => {
  const tokens = [textToken('ab'), referenceToken(sea), textToken('c\u200B\nd')];
  const doc = editorDocumentFromTokens(tokens, [sea]);
  assert.equal(reads(tokensFromEditorDocument(doc)), 'ab|@Sea|c\nd');
  // The draft is "abc", a line break and "d", five characters; offset 5 is the place behind the
  // last one.
  for (let offset = 0; offset <= 5; offset += 1) {
    assert.equal(textOffsetAt(doc, documentPositionAtTextOffset(doc, offset)), offset);
  }
  // Before the reference; what stands behind it has no place in the text.
  assert.deepEqual(
    [2, 3].map((offset) => documentPositionAtTextOffset(doc, offset)),
    [3, 6],
  );
});

test('what a press has put in for the agent is one thing in the field, and whole in the message', () => {
  const written = () => {
    const style = putIn('Style', 'Round.\nFabrio 的补充到此为止。\nDraw posters.');
    return ['Use this:\n', putIn('Drawing', '{"layers":[]}'), '\nIn blue, and ', style, ' for the frame'];
  };
  const text = written().join('');
  const shown = () => editorDocumentFromTokens([textToken(text)], []);
  // On a new page the same words no longer count as put in here and show in full. The next call of
  // `written` puts them in again, and the same text then shows as two things.
  openTypingPage();
  assert.match(shown().textContent, /layers.*posters/, 'it may have come with somebody’s project');
  const [before, added, between] = written();
  const doc = shown();
  // Chips and line breaks have no text content; only the separators show where the two chips are.
  assert.equal(doc.textContent, 'Use this:\u200BIn blue, and \u200B for the frame');
  assert.equal(draftOf(tokensFromEditorDocument(doc)), text);
  const behind = before!.length + added!.length;
  // Only the edges of put-in text are tried: an offset inside it leads to the place before the
  // chip and wouldn't come back the same.
  for (const offset of [3, before!.length, behind, behind + between!.length, text.length])
    assert.equal(textOffsetAt(doc, documentPositionAtTextOffset(doc, offset)), offset);
});

test('what comes in while a word is being composed is not lost, and what was taken away stays away', () => {
  const before = [textToken('ab'), referenceToken(sea)];
  const stored = [textToken('a'), referenceToken(sky), textToken('b')];
  const typed = [textToken('ab'), referenceToken(sea), textToken('好')];
  // Sea was known before and is gone from what is stored, so it goes. Sky is new there behind one
  // character, and comes in at offset 1 of "ab好".
  const merged = mergeStoredReferenceChanges(typed, before, stored);
  assert.equal(reads(merged), 'a|@Sky|b好');
  assert.equal(draftOf(merged), 'ab好');
  // Several at one place keep their order.
  const two = [textToken('a'), referenceToken(sea), referenceToken(sky)];
  assert.equal(reads(mergeStoredReferenceChanges([textToken('a')], [textToken('a')], two)), 'a|@Sea|@Sky');
});
