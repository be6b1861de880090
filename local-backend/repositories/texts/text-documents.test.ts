/*
 * Exercises the versioned texts of text nodes from the outside: writing, listing, reading,
 * comparing, restoring, removing and turning a version into a node. Each test opens a project of
 * its own, so version numbers and revisions can be stated exactly. Texts mostly go in through
 * `write`, and the results are read back through the public functions. Where these cannot show
 * enough, a test compares the contents of the whole store, counts stored bodies or alters rows by
 * SQL. Order matters within a test, because the expected version numbers follow from the sequence
 * of saves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { requireSnapshot } from '../canvases/snapshots.ts';
import {
  canvas,
  contentsOf,
  openEmptyProject,
  openTestProject,
  textNode,
  withFailingDisk,
} from '../database/test-project.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  diffTextDocumentVersions,
  listTextDocumentVersions,
  materializeTextDocumentVersion,
  readTextDocument,
  readTextDocumentVersion,
  readTextDocumentVersionContent,
  removeTextDocumentVersion,
  restoreTextDocumentVersion,
  type TextDocumentPayload,
  updateTextDocumentVersion,
  writeTextDocument,
} from './text-documents.ts';

const documentId = 'text-document:a';
/**
 * `more` is spread last, so a case can replace the document, the node or even the text, and can
 * add `nodeData` to send the write through the card.
 */
const write = (store: ProjectStore, text: string, more: TextDocumentPayload = {}) =>
  writeTextDocument(store, { documentId, nodeId: 'a', text, ...more });
const versionsOf = (store: ProjectStore) => listTextDocumentVersions(store, { documentId }).versions;
/**
 * Counts stored bodies, not versions: versions with the same text share one row.
 */
const bodies = (store: ProjectStore) =>
  store.image.db.get<{ count: number }>('SELECT COUNT(*) AS count FROM text_content_objects')?.count;

// Of 21 saves, 5 to 9 come from an agent, and 1 and 5 are pinned. One has to go to leave 20.
// Version 6 is chosen although 2 is older, because 2 is manual, and 5 escapes by its pin.
test('a text keeps its newest versions, those of agents go first', (t) => {
  const store = openTestProject(t);
  for (let save = 1; save <= 21; save += 1) {
    const origin = save >= 5 && save < 10 ? 'agent' : 'manual';
    write(store, `draft ${save}`, { origin, pinned: save === 1 || save === 5 });
  }
  const numbers = versionsOf(store).map(({ version }) => version);
  assert.deepEqual(
    numbers,
    Array.from({ length: 21 }, (_, index) => 21 - index).filter((version) => version !== 6),
  );
  // The body of the dropped version went with it; otherwise 21 would be left.
  assert.equal(bodies(store), 20);

  // The version arrives as a string and is turned into a number on the way. The restored text is
  // appended as 22, so version 2 itself stays in place.
  const restored = restoreTextDocumentVersion(store, { documentId, version: '2' });
  assert.deepEqual([restored.version, restored.text], [22, 'draft 2']);
  const { origin, restoredFromVersion } = versionsOf(store)[0]!;
  assert.deepEqual([origin, restoredFromVersion], ['restore', 2]);
  assert.equal(versionsOf(store).length, 20);
  // Without `nodeData` a write leaves the canvas alone, so 21 saves and a restore have not raised
  // its revision.
  assert.equal(requireSnapshot(store).revision, 1);
});

test('who writes a text into its card learns which words stood there', (t) => {
  const store = openTestProject(t);
  // Even an empty `nodeData` object makes the card take the text over, and only that path answers
  // with `replacedText`. The first write finds no words in the card, the second finds those of the
  // first.
  const replaced = ['one', 'two'].map((text) => write(store, text, { nodeData: {} }).replacedText);
  assert.deepEqual(replaced, ['', 'one']);
});

test('saving the same text again stores nothing', (t) => {
  const store = openTestProject(t);
  write(store, 'one', { title: ` ${'t'.repeat(130)}`, origin: 'initial' });
  const before = contentsOf(store);
  // The same text is recognised before the `initial` origin can be refused: with another text, a
  // second `initial` write throws. The new title is dropped too, as the comparison of contents
  // shows.
  const again = write(store, 'one', { title: 'other', origin: 'initial' });
  assert.deepEqual([again.ok, again.idempotent, again.version, again.nodeId], [true, true, 1, 'a']);
  assert.deepEqual(contentsOf(store), before);
  // The title was sent with 131 characters and is cut, not refused.
  assert.equal(versionsOf(store)[0]?.title.length, 120);
});

test('a refused or failed write leaves everything as it was', (t) => {
  const node = { ...textNode('note'), type: 'note' };
  const store = openTestProject(t, canvas(textNode('a'), textNode('b'), node));
  write(store, 'one', { origin: 'initial' });
  const before = contentsOf(store);
  // The first two nodes fail because they are no text node of the canvas: one has another type,
  // one does not exist. Node `b` is a text node, but the document already belongs to `a`. For the
  // size, 4 MiB is 4,194,304 bytes and `repeat` drops the fraction: 1,398,101 characters of 3
  // bytes make 4,194,303, and `ab` brings that to 4,194,305, one too many.
  const refusals: [code: string, change: TextDocumentPayload][] = [
    ['text_document_node_mismatch', { nodeId: 'note' }],
    ['text_document_node_mismatch', { nodeId: 'gone' }],
    ['text_document_node_mismatch', { nodeId: 'b' }],
    ['text_document_initial_exists', { origin: 'initial' }],
    ['text_document_id_invalid', { documentId: '../a' }],
    ['text_document_too_large', { text: `${'字'.repeat((4 * 1024 * 1024) / 3)}ab` }],
    // Its card takes it over, and holds less.
    ['text_document_too_large', { text: 'x'.repeat(1_000_001), nodeData: {} }],
  ];
  for (const [message, change] of refusals) assert.throws(() => write(store, 'two', change), { message });
  // Lets a different disk call of the save fail in each round. `before` was taken ahead of the
  // refusals, so the comparison would also reveal anything they had left behind.
  for (const nth of [1, 2, 3]) {
    withFailingDisk(nth, () => assert.throws(() => write(store, 'two'), /ENOSPC/));
    assert.deepEqual(contentsOf(store), before, `call ${nth}`);
  }
  // One byte less than the refused text, exactly 4 MiB, is accepted. It also shows that the store
  // can still be written after the failures.
  write(store, `${'字'.repeat((4 * 1024 * 1024) / 3)}a`);
});

test('a damaged version is not handed out, and the current text still reads', (t) => {
  const store = openTestProject(t);
  for (const text of ['one', 'two', 'three']) write(store, text);
  const { db } = store.image;
  const hash = (version: number) => versionsOf(store).find((entry) => entry.version === version)!.contentHash;
  // The replacement is valid gzip and unpacks to three bytes, as `one` does, so neither the format
  // nor the recorded size gives the damage away. Only the content no longer fits its hash.
  db.run(
    'UPDATE text_content_objects SET compressed_content = ? WHERE content_hash = ?',
    gzipSync('owe'),
    hash(1),
  );
  // Here the body is missing altogether, which has an error of its own. Looking up the hash lists
  // the versions while the first is already damaged, so listing must not depend on intact bodies.
  db.run('DELETE FROM text_content_objects WHERE content_hash = ?', hash(2));
  const damaged = { message: 'text_document_object_integrity_failed' };
  assert.throws(() => readTextDocumentVersion(store, { documentId, version: 1 }), damaged);
  // Renaming does not touch the text, yet it is refused as well when the body is damaged.
  assert.throws(() => updateTextDocumentVersion(store, { documentId, version: 1, title: 'x' }), damaged);
  assert.throws(() => restoreTextDocumentVersion(store, { documentId, version: 1 }), damaged);
  const lost = { message: 'text_document_version_integrity_failed' };
  assert.throws(() => readTextDocumentVersion(store, { documentId, version: 2 }), lost);
  assert.equal(readTextDocument(store, { documentId })?.text, 'three');
});

test('a body is unpacked up to its recorded size, and never beyond what a text may have', (t) => {
  const store = openTestProject(t);
  for (const text of ['one', 'two']) write(store, text);
  const part = gzipSync(Buffer.alloc(4 * 1024 ** 2));
  // Gzip members may simply follow one another, so 64 parts of 4 MiB of zeros form one small body
  // that unpacks to 256 MiB.
  const packed = Buffer.concat(Array(64).fill(part));
  // The recorded size is in turn far too small, true but above what a text may have, and no number
  // at all. None of them may lead to unpacking everything.
  for (const size of [3, 64 * 4 * 1024 ** 2, 'much']) {
    store.image.db.run('UPDATE text_content_objects SET compressed_content = ?, byte_size = ?', packed, size);
    const before = process.resourceUsage().maxRSS;
    assert.throws(() => readTextDocumentVersion(store, { documentId, version: 1 }), {
      message: 'text_document_object_integrity_failed',
    });
    // `maxRSS` is the peak in kilobytes, so the limit is a growth of 64 MiB, well below the 256
    // MiB of the whole body.
    assert.ok(process.resourceUsage().maxRSS - before < 64 * 1024, `recorded as ${size}`);
  }
});

test('a body lives as long as a version of any text has it', (t) => {
  const store = openTestProject(t);
  const other = { documentId: 'text-document:b', nodeId: 'b' };
  write(store, 'same');
  write(store, 'same', other);
  write(store, 'next', other);
  // Three versions, but two bodies: both documents share `same`.
  assert.equal(bodies(store), 2);
  const remove = (id: string) => removeTextDocumentVersion(store, { documentId: id, version: 1 }).idempotent;
  // `false` means that something was removed. The shared body has to outlive this, because version
  // 1 of the first document still needs it.
  assert.equal(remove('text-document:b'), false);
  assert.equal(readTextDocumentVersion(store, { documentId, version: 1 })?.text, 'same');
  assert.equal(remove(documentId), false);
  // With its last version gone, `same` goes too and only `next` is left. A repeated removal is no
  // error but answers `idempotent`.
  assert.equal(bodies(store), 1);
  assert.equal(remove(documentId), true);
  assert.equal(updateTextDocumentVersion(store, { documentId, version: 1, pinned: true }), null);
  // The next version does not take the number of a removed one.
  assert.equal(write(store, 'new').version, 2);
});

test('a version is renamed and pinned member by member', (t) => {
  const store = openTestProject(t);
  write(store, 'one', { title: 'first', note: 'n', noteSource: 'ai' });
  const version = 1;
  updateTextDocumentVersion(store, { documentId, version, pinned: true });
  // A member that is absent keeps its value, while `null` clears it. So the title becomes empty,
  // and the note, its source and the earlier pin survive.
  const updated = updateTextDocumentVersion(store, { documentId, version, title: null });
  assert.deepEqual(
    [updated?.title, updated?.note, updated?.noteSource, updated?.pinned],
    ['', 'n', 'ai', true],
  );
  assert.equal(versionsOf(store)[0]?.pinned, true);
});

test('a long text is read in pieces that begin and end between characters', (t) => {
  const store = openTestProject(t);
  // The characters take 1, 3, 4 and 1 bytes and begin at 0, 1, 4 and 8, so the whole text has 9
  // bytes.
  write(store, 'a字😀b');
  const read = (offset?: unknown, limit?: unknown) => {
    const chunk = readTextDocumentVersionContent(store, { documentId, version: 1, offset, limit })!;
    return [chunk.content, chunk.offset, chunk.length, chunk.eof];
  };
  assert.deepEqual(read(), ['a字😀b', 0, 9, true]);
  // Byte 2 lies inside the second character, so the piece starts at 4, and the limit counts from
  // there.
  assert.deepEqual(read(2, 4), ['😀', 4, 4, false]);
  assert.deepEqual(read(0, 6), ['a字', 0, 4, false]);
  // Two bytes cannot hold the three of the next character, so the piece is empty although the text
  // goes on.
  assert.deepEqual(read(1, 2), ['', 1, 0, false]);
  assert.deepEqual(read(-3, 2), ['a', 0, 1, false]);
  // `null` becomes a limit of 0, unlike a missing limit, which stands for the largest piece.
  assert.deepEqual(read(0, null), ['', 0, 0, false]);
  assert.deepEqual(read(99, 0), ['', 9, 0, true]);
});

test('two versions are compared, with the edits that lead from one to the other', (t) => {
  const store = openTestProject(t);
  for (const text of ['a\r\nb', 'a\nb', 'a\nc']) write(store, text);
  const diff = (fromVersion: number, toVersion?: unknown) =>
    diffTextDocumentVersions(store, { documentId, fromVersion, toVersion });
  // The first two versions differ only in their line endings, which do not count as a change.
  assert.equal(diff(1, 2)?.total, 0);
  const { hunks, toVersion, anchoredEdits, tier } = diff(2)!;
  assert.deepEqual([toVersion, tier], [3, 'S']);
  assert.deepEqual(hunks[0]?.lines, [
    { type: 'context', content: 'a', oldLine: 1, newLine: 1 },
    { type: 'remove', content: 'b', oldLine: 2 },
    { type: 'add', content: 'c', newLine: 2 },
  ]);
  assert.deepEqual(anchoredEdits, [
    { annotationId: 'agent-diff-0', exact: 'b', replacement: 'c', occurrence: 0 },
  ]);
  assert.equal(diff(9), null);
  // Only a missing `toVersion` stands for the current text. `null` becomes version 0, which is
  // refused.
  assert.throws(() => diff(1, null), { message: 'text_document_version_invalid' });
});

test('a version becomes a node beside the one it came from', (t) => {
  const place = { x: 100, y: 200 };
  const source = {
    ...textNode('a', { text: 'two', color: 'red' }),
    position: place,
    positionsByMode: { freeform: place },
  };
  const store = openTestProject(t, canvas(source, textNode('b')));
  write(store, 'one');
  write(store, 'two');
  // An outdated revision is answered with the current state instead of an error. That revision is
  // still 1 after two saves.
  const stale = materializeTextDocumentVersion(store, { documentId, version: 1, expectedRevision: 0 });
  assert.equal(!stale.ok && stale.current.revision, 1);

  const made = materializeTextDocumentVersion(store, { documentId, version: 1, expectedRevision: 1 });
  assert.ok(made.ok);
  assert.deepEqual([made.revision, made.sourceDocumentId, made.sourceVersion], [2, documentId, 1]);
  const node = requireSnapshot(store).document.nodes.at(-1)!;
  const moved = { x: 148, y: 248 };
  assert.deepEqual([node.id, node.position, node.positionsByMode], [made.nodeId, moved, { freeform: moved }]);
  // The text comes from version 1, not from the card, while the colour is copied from the card.
  const data = { text: 'one', color: 'red', title: '版本 1', backingDocumentId: made.documentId };
  assert.deepEqual(node.data, data);
  const text = readTextDocument(store, { documentId: made.documentId });
  assert.deepEqual([text?.version, text?.text, text?.nodeId], [1, 'one', made.nodeId]);
});

test('without a first document, a project has no versions to list', (t) => {
  const store = openEmptyProject(t);
  // Reading the current text asks for no snapshot and so answers `null`; listing requires one and
  // throws.
  assert.equal(readTextDocument(store, { documentId }), null);
  assert.throws(() => versionsOf(store), { message: 'project_not_bootstrapped' });
});
