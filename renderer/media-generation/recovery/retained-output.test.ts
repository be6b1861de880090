// Over the real project store: what a generation kept without a name for its type.

import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import { test } from 'node:test';
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { createTestMedia } from '../../../local-backend/media/test-media.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { importRetainedOutput } from './retained-output.ts';

// Each medium is imported twice, once for an empty card and once for one that already shows an
// asset, so both outcomes of the placement are checked for each kind. A last import checks where
// the title comes from.
test('what was kept comes back as what it is, beside a card that shows something and into an empty one', async (t) => {
  const media = createTestMedia(t);
  const { root, manager } = openTestManager(t);
  const picture = media.picture('a.png', 'testsrc=s=64x64');
  const made: [kind: CloudMediaKind, file: string][] = [
    ['image', picture],
    ['video', media.film('a.mp4')],
    ['audio', media.make('a.wav', '-f', 'lavfi', '-i', 'sine=440:d=1')],
  ];
  const folder = join(root, 'film', 'exports');
  // The extension .bin tells nothing of the medium, so the extensions asserted below can't be
  // taken over from the kept file's name.
  const keptOf = (id: string) => join(folder, `${id}.bin`);
  // Status and failure come after the spread data, so no caller can override them. The failure
  // holds no generationRecipe, which is why even the empty audio card is expected to get its sound
  // beside it.
  const card = (kind: string, id: string, data: object): CanvasNode => ({
    ...textNode(id),
    type: kind,
    data: {
      ...nodeKind(kind)!.newData!(),
      ...data,
      status: 'error',
      generationFailure: { status: 'recoverable-output', recoverableOutputPath: keptOf(id) },
    },
  });
  const cards = made.flatMap(([kind, file]) => [
    { kind, file, node: card(kind, `awaits-${kind}`, {}) },
    { kind, file, node: card(kind, `shows-${kind}`, { assetId: 'asset:earlier' }) },
  ]);
  // The cards have to be stored before anything is imported: importRetainedOutput looks the node
  // up by id in the opened document and throws MEDIA_SOURCE_NODE_NOT_FOUND without it.
  await manager.createProject('film', canvas(...cards.map(({ node }) => node)));
  mkdirSync(folder, { recursive: true });
  const backend = testBackend({
    projectOpen: ({ projectId }: { projectId: string }) => manager.openProject(projectId),
    projectImportAsset: ({ projectId, ...payload }: { projectId: string }) =>
      manager.importAsset(projectId, payload as never),
  });

  for (const { kind, file, node } of cards) {
    // Each card has a path of its own. With a shared one, the second import would find a node
    // whose provenance names that path and answer with its asset instead of importing.
    copyFileSync(file, keptOf(node.id));
    const { assetId = '', nodeId } = await importRetainedOutput(backend, 'film', node, kind, keptOf(node.id));
    const asset = await manager.getAsset('film', assetId);
    // String() turns a missing name into 'undefined', which has no extension, so a missing asset
    // fails the comparison instead of throwing in extname.
    const found = [asset?.kind, ...[asset?.label, asset?.artifactPath].map((name) => extname(String(name)))];
    assert.deepEqual(found, [kind, extname(file), extname(file)]);
    const { document } = await manager.openProject('film');
    const now = document.nodes.find(({ id }) => id === node.id);
    // Nobody knows with which settings the sound was made: it is not what its card asks for.
    const isBeside = node.id.startsWith('shows') || kind === 'audio';
    const { assetId: before } = dataOf(node);
    // For awaits-image the answer names the card itself, which now holds the new asset. For
    // shows-image it names another node, and the card keeps 'asset:earlier'.
    assert.deepEqual([nodeId !== node.id, dataOf(now).assetId], [isBeside, isBeside ? before : assetId]);
  }

  const kept = join(folder, 'generated-provider-41bcae31.png');
  copyFileSync(picture, kept);
  const fox = card('image', 'fox', { prompt: 'a red fox' });
  // The imports above have changed the project, so the revision that transact expects is read
  // afresh.
  const { revision, document } = await manager.openProject('film');
  await manager.transact('film', {
    expectedRevision: revision,
    action: 'test',
    summary: '',
    document: { ...document, nodes: [...document.nodes, fox] },
  });
  await importRetainedOutput(backend, 'film', fox, 'image', kept);
  const { nodes } = (await manager.openProject('film')).document;
  assert.equal(nodes.at(-1)!.data.title, 'a red fox', 'not as its file');
});
