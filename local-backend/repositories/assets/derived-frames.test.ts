/*
 * Registers last frames as pictures in a project with real files and a small graph of films. Each
 * test opens its own project and registers through a helper that fills in a valid frame, so a case
 * states only what differs. The first test compares the contents of the store before and after the
 * refusals; the second builds one registration on another to see which file is kept for equal
 * bytes.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { DerivedFrame } from '../../../config/contracts/asset-operations.ts';
import type { CanvasEdge, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { canvas, contentsOf, openTestProject } from '../database/test-project.ts';
import { upsertAsset } from './asset-records.ts';
import { registerDerivedFrameAsset } from './derived-frames.ts';

const film = (id: string, x: number, assetId?: string): CanvasNode => ({
  id,
  type: 'clip',
  position: { x, y: 11 },
  size: { width: 300, height: 200 },
  data: { status: 'idle', ...(assetId && { assetId }) },
});
const link = (targetNodeId: string, targetPortId: string): CanvasEdge => ({
  id: `to-${targetNodeId}`,
  sourceNodeId: 'a',
  sourcePortId: 'out_last_frame',
  targetNodeId,
  targetPortId,
});

/** Film a hands its last frame to b, d and e; c only names the film that it came from. */
function projectOfFilms(t: TestContext) {
  // Only film a carries the asset, so it alone can be the source of a frame.
  const document = canvas(film('a', 0, 'film'), film('b', 1001), ...['c', 'd', 'e'].map((id) => film(id, 0)));
  const edges = [
    link('b', 'in_last_frame'),
    link('c', 'in_source_frame'),
    link('d', 'in_first_frame'),
    link('e', 'in_ref_image'),
  ];
  const store = openTestProject(t, { ...document, edges });
  mkdirSync(store.assetDirectory, { recursive: true });
  const place = (name: string, content: string) => {
    writeFileSync(join(store.assetDirectory, name), content);
    return join(store.assetDirectory, name);
  };
  const metadata = { assetId: 'film', kind: 'video', label: '雨夜', artifactPath: place('film.mp4', 'film') };
  const revision = () => requireSnapshot(store).revision;
  upsertAsset(store, {
    assetId: 'film',
    expectedRevision: revision(),
    metadata: { ...metadata, lifecycle: 'independent' },
  });
  const picture = place('new.png', 'picture');
  // The defaults fit together: 64 hexadecimal digits in the id, and 7 bytes for the word picture.
  // The revision is read anew for each frame, so one registration can follow another.
  const frame = (more: Partial<DerivedFrame> = {}): DerivedFrame => ({
    assetId: `asset:frame_${'0123'.repeat(16)}`,
    sourceAssetId: 'film',
    sourceNodeId: 'a',
    targetNodeId: 'b',
    sourceSha256: sha256('film'),
    artifactPath: picture,
    sha256: sha256('picture'),
    size: 7,
    atSec: 1.5,
    expectedRevision: revision(),
    ...more,
  });
  const register = (more?: Partial<DerivedFrame>) => {
    const answer = registerDerivedFrameAsset(store, frame(more));
    assert.ok(answer.ok);
    return answer;
  };
  return { store, place, register };
}

test('What does not fit together is refused, and nothing of it is written', (t) => {
  const { store, place, register } = projectOfFilms(t);
  const outside = `${store.assetDirectory}-other`;
  mkdirSync(outside);
  writeFileSync(join(outside, 'new.png'), 'picture');
  // Each entry breaks one thing. Film b does not show the source asset, the edge to c enters a
  // port that takes no frame, and the directory outside holds the right bytes in the wrong place.
  // The last file has the right length too, so only its digest gives it away.
  const refused: [code: string, more: Partial<DerivedFrame>][] = [
    ['derived_frame_asset_invalid', { size: 3 }],
    ['derived_frame_asset_invalid', { assetId: 'asset:frame_1' }],
    ['derived_frame_source_changed', { sourceSha256: sha256('other') }],
    ['derived_frame_graph_source_invalid', { sourceNodeId: 'b' }],
    ['derived_frame_graph_edge_missing', { targetNodeId: 'c' }],
    ['derived_frame_file_invalid', { artifactPath: join(outside, 'new.png') }],
    ['derived_frame_file_invalid', { artifactPath: place('false.png', 'PICTURE') }],
  ];
  // Taken after the table is built, since building it already places files.
  const before = contentsOf(store);
  for (const [message, more] of refused) assert.throws(() => register(more), { message });
  assert.deepEqual(contentsOf(store), before);
});

test('A picture that the project had before is kept in its old file; one whose file was lost gets the new one', (t) => {
  const { store, place, register } = projectOfFilms(t);
  const { artifactPath, nodeId } = register();
  const { nodes } = requireSnapshot(store).stored.document;
  const node = nodes.find(({ id }) => id === nodeId)!;
  // Half of 0 + 300 + 1001 - 320 is 490.5, which rounds to 491.
  assert.deepEqual([node.position, node.data.title], [{ x: 491, y: 11 }, '雨夜 尾帧']);
  // The node and both its edges exist by now, so the repeat is answered without a new write.
  assert.equal(register().idempotent, true);

  const another = (digit: string, targetNodeId: string) =>
    register({
      assetId: `asset:frame_${digit.repeat(64)}`,
      targetNodeId,
      artifactPath: place(`${digit}.png`, 'picture'),
    });
  // A new asset with known bytes is given the first file, not 4.png.
  assert.equal(another('4', 'd').artifactPath, artifactPath);
  // The blob's row outlives its file, so the next registration has to point it at 5.png.
  rmSync(artifactPath);
  const kept = another('5', 'e').artifactPath;
  assert.equal(kept, join(store.assetDirectory, '5.png'));
  const blob = store.image.db.get<{ path: string }>('SELECT artifact_path AS path FROM asset_blobs');
  assert.equal(blob?.path, kept);
});
