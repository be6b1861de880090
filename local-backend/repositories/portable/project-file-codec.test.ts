/*
 * Runs normalizeProjectFile on small projects and looks at what comes out: media kept by asset
 * identity, no local paths or web addresses, and story data left as it was. The helper called file
 * wraps the given nodes in a project with a single image asset, and its second argument can
 * replace parts of that project. The first test sends each result through the codec again, as an
 * import would.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import { NODE_KINDS } from '../../../config/canvas-model/kinds/kinds.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { normalizeProjectFile } from './project-file-codec.ts';

const url = 'file:///home/me/film/assets/still.png';
/**
 * Its url is the one that the nodes below use, so they can be matched by place. The label holds a
 * path to show that only the last part is kept.
 */
const asset = { assetId: 'asset:1', kind: 'image', url, label: '/home/me/still.png' };
const file = (nodes: CanvasNode[], more = {}) =>
  normalizeProjectFile({
    format: 'fabrio-project',
    version: 1,
    document: canvas(...nodes),
    canvases: [],
    assets: [asset],
    ...more,
  });

test('whatever state a node is in, its project can be exported, and read again with the same media', () => {
  const states = [
    'idle',
    'generating',
    'ready',
    'completed',
    'error',
    'failed',
    'recoverable_error',
    'missing',
    'queued',
    undefined,
  ];
  const forms = [
    {},
    { assetId: 'asset:1', url, videoUrl: url, audioUrl: url, fileUrl: url },
    { url: 'https://cdn.example.com/x.mp4' },
    { slots: [{ id: 's', status: 'ready', assetId: 'asset:1', url }], assetId: 'asset:1', url },
    { slots: [{ id: 's', status: 'generating', taskId: 't' }], progress: 30 },
    {
      errorReason: 'x',
      refundStatus: 'pending',
      retryPayload: { a: 1 },
      targetType: 'image',
      targetData: {},
    },
  ];
  // Combinations that the document validator refuses are skipped, so the count at the end proves
  // that the test did not pass by skipping nearly everything.
  let count = 0;
  for (const { id: type, newData } of NODE_KINDS) {
    for (const status of states) {
      for (const form of forms) {
        // The form lies over the defaults of the kind, and the status over both. An undefined
        // status adds no field at all.
        const data = { title: 't', text: 'x', ...newData?.(), ...form, ...(status && { status }) };
        const node = { ...textNode('n'), type, data };
        try {
          // Checked on a clone, so that the validator cannot alter the node that is exported
          // afterwards.
          requireDocument(canvas(structuredClone(node)));
        } catch {
          // No canvas holds such a node.
          continue;
        }
        count += 1;
        const first = file([node]);
        assert.doesNotMatch(JSON.stringify(first), /home\/me|example/);
        // Going through JSON text drops undefined fields, as writing a real file does.
        const again = normalizeProjectFile(JSON.parse(JSON.stringify(first)));
        assert.deepEqual(again.assets, first.assets, JSON.stringify(node));
      }
    }
  }
  assert.ok(count > 500);
});

test('media are known again by their asset, however a node names them', () => {
  const image = (id: string, data: object) => ({
    ...textNode(id),
    type: 'image',
    data: { slots: [], status: 'idle', ...data },
  });
  const { document, assets } = file([
    image('by-place', { url }),
    image('unknown', { url: 'file:///elsewhere.png' }),
    image('library', { mediaLibrary: [{ id: 'm', url }], uses: [{ mediaId: 'm', note: 'sky' }] }),
  ]);
  const [byPlace, unknown, library] = document.nodes.map(({ data }) => data as Record<string, unknown>);
  assert.deepEqual([byPlace?.assetId, byPlace?.assetUrlFields], ['asset:1', ['url']]);
  // No asset lies at that place, so the node gets a made-up id in place of the url.
  assert.match(String(unknown?.assetId), /^asset:missing:[0-9a-f]{24}$/);
  assert.deepEqual((library!.uses as object[])[0], {
    mediaId: 'm',
    note: 'sky',
    assetId: 'asset:1',
    assetUrlFields: [],
    assetMediaKind: 'image',
  });
  assert.deepEqual(assets.map(({ label }) => label)[0], 'still.png');
  // Of two assets at one place, neither is meant.
  const twins = file([image('by-place', { url })], { assets: [asset, { ...asset, assetId: 'asset:2' }] });
  // Picking either twin could show the wrong picture, so the node is treated as if its asset were
  // unknown.
  assert.match(String(twins.document.nodes[0]?.data.assetId), /^asset:missing:/);
});

test('a story with rated shots stays as its author has it', () => {
  const factors = {
    stakes: 50,
    uncertainty: 50,
    opposition: 50,
    urgency: 50,
    informationGap: 50,
    investment: 50,
  };
  const assessment = {
    schema: 'dramatic-tension-assessment.v1',
    factors,
    evidence: { stakes: 'The boat leaks.' },
    rationale: {},
    confidence: 1,
    source: 'user',
    updatedAt: 0,
  };
  const point = {
    shotId: 'a',
    intensity: 50,
    emotion: 'joy',
    conflicts: [],
    setupIds: [],
    payoffIds: [],
    reviewStatus: 'draft',
    source: 'user',
    assessment,
  };
  const storyReview = {
    schema: 'story-review.v1',
    revision: 1,
    timelineAuthority: 'canvas',
    updatedAt: 0,
    tensionArc: {
      schema: 'dramatic-tension-arc.v1',
      points: [point],
      warnings: [],
      maxIntensity: 50,
      climaxShotId: 'a',
    },
  };
  // Passed as a bare canvas without the project envelope, so this covers the way for earlier
  // versions, too.
  const file = normalizeProjectFile({ ...canvas(textNode('a')), storyReview });
  assert.deepEqual(file.document.storyReview, storyReview);
});
