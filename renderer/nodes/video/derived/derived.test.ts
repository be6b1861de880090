/*
 * Checks the path from a film to the nodes derived from it: subtitle cues become a scene, the
 * scene becomes a drawing node, and pictures are linked to the film as its first or last frame.
 * Documents are built by hand in the tests, and each edit returns a document that the next step
 * starts from.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSoundGraphChange } from '../../../../config/canvas-model/links/edge-validity.ts';
import { withGenericPorts } from '../../../../config/canvas-model/links/node-ports.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { createWordsOfOthers } from '../../../agent/actions/words-of-others.ts';
import { createCanvasNode } from '../../../canvas-engine/edits/node-factory.ts';
import { collectConnectedMediaInputs } from '../../../media/connected-media-inputs.ts';
import { effectShotNode, narrationNode, withFrameInputs } from './derived-nodes.ts';
import { buildNarrationScene } from './narration-scene.ts';

/**
 * The default text has outer spaces and a line break, so layer names also show that white space is
 * trimmed and folded into one space.
 */
const cue = (startTime: number, endTime: number, text = ' 你好\n世界 ') => ({ startTime, endTime, text });

test('a drawing over a film is as large and long as it, within limits, and shows each line in its time', () => {
  const film = { width: 4000, height: 2000, duration: 30, time: 12 };
  // The width sets the scale: 1920 / 4000 = 0.48, which gives 1920 by 960. At 30 seconds the film
  // fits whole, so the drawing starts at 0 although the player stands at 12. The second cue is cut
  // from 40 to 30, the third begins after the end and is dropped, and the fourth holds only a
  // blank.
  const { start, scene } = buildNarrationScene(film, [cue(0, 2), cue(3, 40), cue(31, 32), cue(1, 2, ' ')]);
  assert.deepEqual([start, scene.width, scene.height, scene.duration], [0, 1920, 960, 30]);
  const layers = scene.layers.map(({ id, name, keyframes }) => [
    id,
    name,
    keyframes.map(({ time, opacity }) => [time, opacity]),
  ]);
  // A line that begins at 0 needs no hidden key before it; the one that begins at 3 gets opacity 0
  // at time 0 first.
  assert.deepEqual(layers, [
    [
      'narration-0',
      '你好 世界',
      [
        [0, 1],
        [2, 0],
      ],
    ],
    [
      'narration-1',
      '你好 世界',
      [
        [0, 0],
        [3, 1],
        [30, 0],
      ],
    ],
  ]);
  // Above 60 seconds the player's position counts, but it is held back to 90 - 0.1 = 89.9 so that
  // the shortest drawing still fits. The sides of 10 pixels are raised to 64.
  const small = { width: 10, height: 10, duration: 90, time: 89.95 };
  const late = buildNarrationScene(small, []);
  assert.deepEqual([late.start, late.scene.duration, late.scene.width], [89.9, 0.1, 64]);
  // A video element reports NaN as its duration until its metadata has loaded.
  assert.throws(() => buildNarrationScene({ ...small, duration: Number.NaN }, []), /请先等原视频读取完成/);
});

test('agents take what is said in a film for words of others, also once it stands in a drawing', () => {
  const film = createCanvasNode('video', { x: 0, y: 0 }, {}, { id: 'film' });
  const document = { version: 1, title: '', nodes: [film], edges: [] } as unknown as CanvasDocument;
  const isHeard = (...cues: ReturnType<typeof cue>[]) => {
    const { start, scene } = buildNarrationScene({ width: 64, height: 64, duration: 9, time: 0 }, cues);
    const { node } = narrationNode(document, film, { videoAssetId: 'asset:0', start }, scene);
    // The host itself answers that nothing is of others, so a true result has to come from the
    // mark on the drawing node.
    const host = { isOfOthers: async () => false, nodes: () => [node], earlier: async () => [] };
    return createWordsOfOthers(host).hearMessage().ofOthers;
  };
  // One spoken line gives a layer and with it the mark; without cues the drawing is empty and
  // stays unmarked.
  assert.deepEqual([isHeard(cue(0, 2)), isHeard()], [true, false]);
});

test('a film has one first picture; another one takes its place', () => {
  const nodes = ['image', 'image', 'video'].map((type, index) =>
    createCanvasNode(
      type,
      { x: 500 * index, y: 0 },
      { assetId: `asset:${index}` },
      { id: `${type}${index}` },
    ),
  );
  const document = { version: 1, title: '', nodes, edges: [] } as unknown as CanvasDocument;
  const first = withFrameInputs(document, 'video2', [{ role: 'first-frame', sourceNodeId: 'image0' }]);
  // Inputs are applied in order: image1 first pushes image0 out of the first-frame port, then
  // image0 is linked again as the last frame.
  const second = withFrameInputs(first, 'video2', [
    { role: 'first-frame', sourceNodeId: 'image1' },
    { role: 'last-frame', sourceNodeId: 'image0' },
  ]);
  const links = second.edges.map(({ sourceNodeId, targetPortId }) => [sourceNodeId, targetPortId]);
  assert.deepEqual(links, [
    ['image1', 'in_first_frame'],
    ['image0', 'in_last_frame'],
  ]);
  assert.ok(isSoundGraphChange(document, second));
  // An input without a source only clears its port, so of the two links the last frame remains.
  assert.equal(withFrameInputs(second, 'video2', [{ role: 'first-frame' }]).edges.length, 1);

  // Starts from a plain link between the two nodes. Each round gives the same pair a new role, and
  // the single entry in `meanings` shows that the link is replaced and not doubled.
  const drawn = withGenericPorts({ id: 'drawn', sourceNodeId: 'image0', targetNodeId: 'video2' });
  let linked: CanvasDocument = { ...document, edges: [drawn] };
  for (const role of ['first-frame', 'reference', 'last-frame'] as const) {
    linked = withFrameInputs(linked, 'video2', [{ role, sourceNodeId: 'image0' }]);
    const meanings = collectConnectedMediaInputs(linked, 'video2').references.map((each) => each.role);
    assert.deepEqual(meanings, [role === 'reference' ? undefined : role]);
  }

  const { node, edges } = effectShotNode(second, nodes[2]!, { clipTitle: 'shot' });
  assert.deepEqual([node.data.clipTitle, edges[0]?.sourceNodeId], ['shot', 'video2']);
  // The film is the third node and stands at x = 500 * 2 = 1000, so the new shot must lie to its
  // right.
  assert.ok(node.position.x > 1000);
});
