/*
 * Checks that a record made by withDocumentText is written with its document's original text until
 * the document is read, and from the parsed, possibly changed object afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { jsonTextsOf, textOfJson, withDocumentText } from './lazy-document.ts';

const jsonTextOf = (value: unknown) => jsonTextsOf(value).map(textOfJson).join('');

test('a document is passed on as the text that it came as, until a reader may have changed it', () => {
  // The space inside "[ ]" would vanish in a parse and rewrite, so finding it again proves that
  // the text was passed on.
  const text = '{"title":"片场","nodes":[ ]}';
  const answer = withDocumentText({ ok: true, document: undefined as unknown }, Buffer.from(text));
  Object.assign(answer, { revision: 2 });
  assert.equal(jsonTextOf(answer), `{"ok":true,"revision":2,"document":${text}}`);
  assert.equal(jsonTextOf(withDocumentText({}, text)), `{"document":${text}}`);

  const { nodes } = answer.document as { nodes: unknown[] };
  nodes.push('a');
  assert.deepEqual(JSON.parse(jsonTextOf(answer)), {
    ok: true,
    revision: 2,
    document: { title: '片场', nodes: ['a'] },
  });
  assert.equal(jsonTextOf(undefined), '');
});
