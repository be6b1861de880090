/*
 * Runs documents of old shapes and documents fresh from a writer through `withCurrentIdentities`
 * and the projection, and checks what comes out. Old documents take both steps in that order:
 * identities first, then the stored form. The tests hold that references follow a node to its new
 * id, that a second projection changes nothing, and that ids are left alone where nothing marks
 * them as old. `oldDocument` builds its sample anew at every call, so one copy can be compared
 * with another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { portableProjectDocument, portableProjectDocumentWithReport } from './canonical-document.ts';
import { requireDocument } from './document-validator.ts';
import { withCurrentIdentities } from './node-identity.ts';

const FRAME = { position: { x: 1, y: 2 }, size: { width: 3, height: 4 } };

/** One of everything that earlier versions stored otherwise. */
function oldDocument() {
  const ready = { status: 'ready', assetId: 'a1', slots: [{ id: 's', status: 'ready', url: 'file:///a' }] };
  return {
    title: 'Old',
    settings: { memoryEntries: [], projectStorageDirectory: '/home/u/p' },
    nodes: [
      { id: 'a1', type: 'image', assetId: 'a1', data: { ...ready, name: 'A' }, ...FRAME },
      { id: 'a1~2', type: 'image', data: { ...ready, name: 'A' }, parentId: 'g~1', ...FRAME },
      { id: 'empty-3', type: 'image', data: { status: 'idle', slots: [] }, ...FRAME },
      { id: 'g~1', type: 'group', data: { title: 'G', color: '' }, ...FRAME },
      {
        id: 'mark',
        type: 'sticker',
        data: { emoji: ' ', targetId: 'a1~2' },
        position: { x: Number.NaN, y: 5 },
      },
      { id: 'play', type: 'script', data: { rawScript: 'INT. \r\n ' }, ...FRAME },
    ],
    edges: [
      { id: '1', sourceNodeId: 'a1', targetNodeId: 'a1~2' },
      { id: '1b', sourceNodeId: 'a1', targetNodeId: 'a1~2', purpose: 'provenance' },
      { id: '2', sourceNodeId: 'mark', targetNodeId: 'a1' },
      { id: '3', sourceNodeId: 'play', targetNodeId: 'empty-3', sourcePortId: 'out_prompt_flow' },
    ],
    stickers: [{ id: 'old', x: 0, y: 0, emoji: '✨', targetId: 'empty-3' }],
  };
}

test('a document of old shapes becomes a valid one, and its parts stay together', () => {
  const before = oldDocument();
  const { document, scriptMigration } = portableProjectDocumentWithReport(withCurrentIdentities(before));
  // The sticker has left the list, so the script, sixth in the old document, is now the fifth.
  const [image, clone, empty, group, script] = document.nodes;
  requireDocument(document);
  // `before` has gone through both steps by now. A fresh sample shows whether either of them wrote
  // into it.
  assert.deepEqual(before, oldDocument(), 'the document given is unchanged');

  assert.match(image!.id, /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  // The clone 'a1~2' shares the asset 'a1' with its original and refers to the original by the new
  // id.
  assert.deepEqual([clone!.assetId, clone!.meta?.cloneOf], ['a1', image!.id]);
  assert.equal(clone!.parentId, group!.id);
  assert.equal(empty!.isEmpty, true);
  // The lifted sticker comes after the one that was already there. Its x was NaN and becomes 0,
  // its blank emoji becomes the default, and both targets name the new ids.
  assert.deepEqual(document.stickers, [
    { id: 'old', x: 0, y: 0, emoji: '✨', targetId: empty!.id },
    { id: 'mark', x: 0, y: 5, emoji: '✨', rotation: 0, targetId: clone!.id },
  ]);
  // The line break and the trailing space of the script have to survive the move to a text node.
  assert.deepEqual([script!.type, script!.data.text], ['text', 'INT. \r\n ']);
  assert.deepEqual(scriptMigration.migratedNodeIds, ['play']);
  // Edge '2' began at the sticker and is gone. The two edges between image and clone would get the
  // same id, so the second ends in ':2'. The old port name has become 'output'.
  assert.deepEqual(document.edges, [
    { id: `${image!.id}->${clone!.id}`, sourceNodeId: image!.id, targetNodeId: clone!.id },
    {
      id: `${image!.id}->${clone!.id}:2`,
      sourceNodeId: image!.id,
      targetNodeId: clone!.id,
      purpose: 'provenance',
    },
    { id: `play->${empty!.id}`, sourceNodeId: 'play', targetNodeId: empty!.id, sourcePortId: 'output' },
  ]);
  assert.deepEqual(document.settings, { memoryEntries: [] });
});

test('projecting a projected document changes no byte', () => {
  const once = portableProjectDocument(withCurrentIdentities(oldDocument()));
  // Compared as text, since `deepEqual` would overlook a changed order of members, which does
  // change the bytes.
  assert.equal(JSON.stringify(portableProjectDocument(once)), JSON.stringify(once));
});

test('without a mark of old identities, no node gets a new id', () => {
  const image = { id: 'n', type: 'image', data: { name: 'A', status: 'idle', slots: [] }, ...FRAME };
  const document = { nodes: [image], edges: [] };
  // `equal` asks for the very same object here, not just for equal content.
  assert.equal(withCurrentIdentities(document), document);
  // A node without an id is such a mark. With it in the list, the image's old id 'n' is carried on
  // as its `assetId`.
  const nameless: unknown[] = [image, { type: 'clip', ...FRAME }];
  const migrated = withCurrentIdentities({ ...document, nodes: nameless }) as unknown as CanvasDocument;
  assert.equal(migrated.nodes[0]!.assetId, 'n');
});

test('a writer gets back the ids that it gave, whatever they look like, and one where it gave none', () => {
  const data = { name: 'A', status: 'idle', slots: [] };
  const nodes = [
    { id: 'still', type: 'image', data, ...FRAME },
    { id: 'empty-street', type: 'image', data, ...FRAME },
    { type: 'image', data, ...FRAME },
  ];
  // Only the projection runs here, without `withCurrentIdentities`. So 'empty-street' stays,
  // although it begins like the old 'empty-3', and no node gets an `assetId`.
  const written = portableProjectDocument({ nodes, edges: [] }).nodes;
  assert.deepEqual(
    written.map(({ id, assetId }) => [id, assetId]),
    [
      ['still', undefined],
      ['empty-street', undefined],
      [written[2]!.id, undefined],
    ],
  );
  assert.match(written[2]!.id, /^[0-9a-f-]{36}$/);
});

test('drafts and plug-in launchers keep their ids', () => {
  // All three resemble old nodes by their ids, but one is generating, one is marked as empty and
  // one belongs to a plug-in.
  const nodes = [
    { id: 'empty-1', type: 'video', data: { status: 'generating' } },
    { id: 'empty-2', type: 'video', data: { status: 'idle' }, isEmpty: true },
    { id: 'x', type: 'file', assetId: 'x', data: { pluginId: 'clip-studio' } },
  ];
  const projected = withCurrentIdentities({ nodes, edges: [] });
  assert.deepEqual(
    projected.nodes.map(({ id }) => id),
    ['empty-1', 'empty-2', 'x'],
  );
});
