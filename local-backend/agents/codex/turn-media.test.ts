/*
 * Checks the pictures of a turn from two sides: how codexTurnMediaInput orders or refuses them,
 * and what the journal writes about them. The journal test works in a temporary folder and
 * overwrites the file between records, to see how rows it does not accept and a file that is too
 * large are treated.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createMediaTransportDiagnostic, MAX_ROWS } from './media-journal.ts';
import { codexTurnMediaInput } from './turn-media.ts';

const picture = { type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' };
const pictures = (count: number) => Array(count).fill(picture);
const INVALID = /AGENT_MEDIA_CONTENT_INVALID/;
const CONTEXT = /AGENT_MEDIA_CONTEXT_INVALID/;

test('pictures follow the words, each set behind the call that it came from', () => {
  // 'text only' would not pass as a call id because of its space, but a result without pictures is
  // skipped before its id is looked at.
  const { input, diagnostics } = codexTurnMediaInput('Look', [
    { callId: 'text only', content: 'a' },
    { callId: 'a', content: 'b', contentItems: pictures(2) },
    { callId: 'b', compatibilityContext: true, contentItems: pictures(1) },
  ]);
  assert.deepEqual(
    input.map(({ type }) => type),
    ['text', 'text', 'image', 'image', 'text', 'image'],
  );
  assert.deepEqual(
    diagnostics.map(({ callId }) => callId),
    ['a', 'b'],
  );
  // Five and four pictures are refused only for their sum of nine. An id that comes twice, a
  // context without pictures, a compatibilityContext of false and an id with a space fail with the
  // other code.
  const refused: [results: unknown, RegExp][] = [
    [null, INVALID],
    [Array(65).fill({}), INVALID],
    [
      [
        { callId: 'a', contentItems: pictures(5) },
        { callId: 'b', contentItems: pictures(4) },
      ],
      INVALID,
    ],
    [
      [
        { callId: 'a', contentItems: pictures(1) },
        { callId: 'a', contentItems: pictures(1) },
      ],
      CONTEXT,
    ],
    [[{ callId: 'a', compatibilityContext: true }], CONTEXT],
    [[{ callId: 'a', compatibilityContext: false }], CONTEXT],
    [[{ callId: 'a b', contentItems: pictures(1) }], CONTEXT],
  ];
  for (const [results, code] of refused) assert.throws(() => codexTurnMediaInput('', results), code);
});

test('the journal keeps the newest rows, and none that it has not written', (t) => {
  const projectRoot = mkdtempSync(join(tmpdir(), 'fabrio-journal-'));
  t.after(() => rmSync(projectRoot, { recursive: true }));
  const { file, record } = createMediaTransportDiagnostic({ projectRoot });
  // The capital A at the end shows that the id is matched in either case and kept as it was given.
  const inspectionId = '00000000-0000-4000-8000-00000000000A';
  const text = JSON.stringify({ result: { data: { inspectionId } }, secret: 'words' });
  const rows = () => readFileSync(file, 'utf8').trimEnd().split('\n');
  assert.ok(record('sent', { callId: 'a', text, contentItems: pictures(1) }));
  const [row = ''] = rows();
  const { sha256, ...told } = JSON.parse(row);
  assert.deepEqual([told.inspectionId, told.byteCount, sha256.length], [inspectionId, 3, 1]);
  // Neither the words of the result nor the picture data may reach the file.
  assert.doesNotMatch(row, /words|AAAA/);
  assert.equal(record('sent', { callId: 'a', text, contentItems: pictures(9) }), false);

  // 201 lines, the last without most members. The newest 199 are looked at, the bad one falls out,
  // and the new row makes 199 again.
  writeFileSync(file, `${Array(MAX_ROWS).fill(row).join('\n')}\n{"at":1}\n`);
  assert.ok(record('settled', { callId: 'b', text: '', contentItems: [] }));
  assert.equal(rows().length, MAX_ROWS - 1);
  // A thousand rows without a line break come to more than 128 KiB, so the file is not read and
  // the new row stands alone.
  writeFileSync(file, row.repeat(1000));
  assert.ok(record('settled', { callId: 'b', text: '', contentItems: [] }));
  assert.equal(rows().length, 1);
});
