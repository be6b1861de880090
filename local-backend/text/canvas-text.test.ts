/*
 * Exercises search, reading and both ways of editing on a small canvas, and the hints that a
 * refused anchored edit carries. Refusals that throw are compared by their message through
 * `codeOf`, while anchored edits that find no place come back as a value with results. Edits pass
 * the hash of the text they were written for, so the helpers compute it from the same string that
 * they put into the canvas.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import {
  applyCanvasAnchoredTextEdits,
  applyCanvasTextEdits,
  canvasTextEditRequestHash,
  grepCanvasText,
  hashText,
  readCanvasText,
} from './canvas-text.ts';
import { applyAnchoredDocumentTextEditsWithHints } from './conflict-hints.ts';

/**
 * The node under test stands second, hence `nodes[1]` below. The first one has a number in its
 * text field, which a search must skip.
 */
function canvasWith(data: Record<string, unknown>): CanvasDocument {
  const node = { id: 'n', type: 'text', position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data };
  return { nodes: [{ ...node, id: 'other', data: { text: 5 } }, node], edges: [] };
}

const codeOf = (work: () => unknown) => {
  // A call that does not throw yields 'passed', so a missing refusal fails the comparison instead
  // of going unnoticed.
  try {
    work();
  } catch (error) {
    return (error as Error).message;
  }
  return 'passed';
};

test('a search goes through the text fields of every node', () => {
  // Prompt comes before description because matches follow the order of TEXT_FIELDS, not that of
  // the data. The title is not among those fields. In 'aaaa' the search resumes after each match,
  // so it finds 0 and 2 but not 1.
  const document = canvasWith({ description: 'aaaa', prompt: 'x\naa', title: 'aa' });
  const found = (limit?: number) =>
    grepCanvasText(document, ' aa ', limit).map(({ field, start, line }) => [field, start, line]);
  assert.deepEqual(found(), [
    ['prompt', 2, 2],
    ['description', 0, 1],
    ['description', 2, 1],
  ]);
  assert.deepEqual(found(2).length, 2);
  for (const keyword of ['  ', 'x'.repeat(201)]) {
    assert.equal(
      codeOf(() => grepCanvasText(document, keyword)),
      'canvas_text_keyword_invalid',
    );
  }
});

test('a part of a text is read with the hash of the whole', () => {
  const text = `# 一\n${'x'.repeat(20_000)}`;
  const document = canvasWith({ text, title: 'no text field' });
  const lengthOf = (length: unknown) => readCanvasText(document, 'n', 'text', 0, length).content.length;
  // Zero and 'x' fall back to the default, -5 is raised to 1, 50,000 is cut to the maximum, and a
  // numeric string counts as its number.
  assert.deepEqual([0, 50_000, -5, 'x', '7'].map(lengthOf), [2000, 10_000, 1, 2000, 7]);
  assert.deepEqual(readCanvasText(document, 'n', 'text', 30_000), {
    nodeId: 'n',
    field: 'text',
    content: '',
    contentHash: hashText(text),
    start: 30_000,
    end: text.length,
    totalLength: text.length,
    totalLines: 2,
    outline: [{ line: 1, text: '# 一' }],
  });
  assert.equal(
    codeOf(() => readCanvasText(document, 'n', 'title')),
    'canvas_text_target_not_found',
  );
});

test('range edits refer to the text as it was read', () => {
  const edited = (text: string, ...edits: [number, number, string][]) => {
    const list = edits.map(([start, end, replacement]) => ({ start, end, text: replacement }));
    return applyCanvasTextEdits(canvasWith({ title: text }), 'n', 'title', hashText(text), list).document
      .nodes[1]?.data.title;
  };
  // Insertions at the same offset are put in one after the other, so the later one of the list
  // ends up in front.
  assert.equal(edited('x', [0, 0, 'A'], [0, 0, 'B']), 'BAx');
  assert.equal(edited('abcd', [2, 4, '2'], [0, 2, '1']), '12');
  assert.equal(
    codeOf(() => edited('abcd', [0, 3, ''], [2, 4, ''])),
    'canvas_text_edit_range_invalid',
  );
});

test('an anchored edit changes the text its writer read, or nothing', () => {
  const text = `${'cut. '.repeat(9)}\nThe *end* of it all, said nobody.\nlast line`;
  const document = canvasWith({ text });
  const before = structuredClone(document);
  const edit = (edits: unknown, hash = hashText(text)) =>
    applyCanvasAnchoredTextEdits(document, 'n', 'text', hash, edits);
  const last = { annotationId: 'a', exact: 'last', prefix: null, replacement: 'first' };

  // The stale hash is reported even though the edits are malformed too: the text is checked first.
  assert.equal(
    codeOf(() => edit('no list', hashText('older'))),
    'canvas_text_content_conflict',
  );
  const malformed = [
    [],
    Array(101).fill(last),
    [null],
    ['x'],
    [{ ...last, replacement: 5 }],
    [{ ...last, exact: {} }],
    [{ ...last, occurrence: -1 }],
  ];
  for (const edits of malformed)
    assert.equal(
      codeOf(() => edit(edits)),
      'canvas_text_edits_invalid',
    );

  // Each edit takes another way to its hint: none needed, several places, white space trimmed,
  // markdown marks ignored, and only the first 20 characters found. The last two get no hint:
  // 'missing' is too short to be probed by its ends, and an insertion has no passage to look for.
  const refused = edit([
    last,
    { annotationId: 'b', exact: 'cut.', replacement: '' },
    { annotationId: 'c', exact: ' line ', replacement: '' },
    { annotationId: 'd', exact: 'The end of', replacement: '' },
    { annotationId: 'e', exact: 'it all, said nobody. Or so they say', replacement: '' },
    { annotationId: 'f', exact: 'missing', replacement: '' },
    { annotationId: 'g', replacement: 'nowhere' },
  ]);
  assert.equal(refused.ok, false);
  assert.equal(refused.content, text);
  const hints = refused.results.map((result) =>
    'nearest' in result
      ? result.nearest?.map(({ line, occurrence, sourceExact }) => [line, occurrence, sourceExact])
      : result.status,
  );
  assert.deepEqual(hints, [
    'applied',
    [0, 1, 2, 3, 4].map((occurrence) => [1, occurrence, 'cut.']),
    [[3, 0, 'line']],
    [[2, 0, 'The *end* of']],
    [[2, undefined, undefined]],
    'conflict',
    'conflict',
  ]);
  assert.match(
    JSON.stringify(refused.results[2]),
    /"snippet":"2: The \*end\* of it all, said nobody.\\n3: last line"/,
  );

  const done = edit([last]);
  assert.ok(done.ok);
  assert.equal(done.document.nodes[1]?.data.text, text.replace('last', 'first'));
  assert.equal(done.contentHash, hashText(done.content));
  // Neither the refused list nor the applied one may touch the canvas that was passed in.
  assert.deepEqual(document, before);
});

test('a hint laid over the edit that failed leads to the place that it shows', () => {
  const text = 'a cut\nno cut\na cut';
  const edit = { annotationId: 'a', exact: 'cut', prefix: 'a ', replacement: 'X' };
  const refused = applyAnchoredDocumentTextEditsWithHints(text, [edit]);
  const [result] = refused.results;
  const hints = (result && 'nearest' in result && result.nearest) || [];
  const changed = hints.map(({ line, snippet: _, ...place }) => {
    const { content } = applyAnchoredDocumentTextEditsWithHints(text, [{ ...edit, ...place }]);
    return [line, content.split('\n').findIndex((each) => each.endsWith('X')) + 1];
  });
  assert.deepEqual(changed, [
    [1, 1],
    [2, 2],
    [3, 3],
  ]);
});

test('the hash of a request follows from its own members alone', () => {
  const edits = [{ start: 0, end: 0, text: '啊' }];
  const hash = canvasTextEditRequestHash({
    edits,
    actionId: 'x',
    expectedContentHash: 'h',
    nodeId: 'n',
    field: '',
  });
  assert.equal(
    hash,
    hashText(
      '{"nodeId":"n","field":"text","expectedContentHash":"h","edits":[{"start":0,"end":0,"text":"啊"}]}',
    ),
  );
});
