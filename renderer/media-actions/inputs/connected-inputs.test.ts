/*
 * These tests run connected references through the choice of a mode, the binding to a route and
 * the making of a prompt. The first two check `productModeInputs` with small profiles, the next
 * three check `bindConnectedMediaInputs` on local and cloud routes, and the last one checks how a
 * node's words rank against connected speech. Pictures, slots and modes come from the shared
 * example builders, where a picture with the id 'a' has the asset 'asset:a'. Each test builds its
 * own nodes and routes, so none depends on the order in which they run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { CapabilityProfile, ProductMode } from '../../../config/contracts/models/model-product.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { bindConnectedMediaInputs } from './bind-connected-inputs.ts';
import { mode, picture, slot } from './example-inputs.ts';
import { productModeInputs } from './product-mode-inputs.ts';
import { productPromptText, withConnectedSpeech } from './transcripts.ts';

/**
 * No controls are given, as only the inputs of the modes matter to these tests.
 */
const profile = (...modes: ProductMode[]): CapabilityProfile => ({
  id: 'p',
  controls: [],
  modes,
});
/**
 * The product id has to equal the one in an explicit choice, or the choice isn't taken as the
 * user's.
 */
const choose = (modeId: string) => ({ productId: 'film', modeId, parameters: {}, loras: [] });

// The mode 'words' has no inputs, so a connected picture is a reason to leave it.
test('a film model goes to the mode that takes the connected pictures, unless the user chose', () => {
  const words = mode('words');
  const frames = mode('frames', slot('first-frame', 1, 1), slot('last-frame'));
  const film = profile(words, frames, mode('looks', slot('reference', 3)));
  const first = picture('a', 'first-frame');

  // 'frames' wins although it also has a slot for a last frame: the minimum of that slot is 0, so
  // a first frame alone will do. 'looks' isn't considered once a mode with frames fits.
  assert.equal(productModeInputs(film, choose('words'), [first]).mode?.id, 'frames');
  // The fourth argument makes the choice explicit. The picture then stays unused, and it is
  // missing from `references` too because other modes of the film could take it.
  const chosen = productModeInputs(film, choose('words'), [first], { productId: 'film', modeId: 'words' });
  assert.deepEqual([chosen.mode?.id, chosen.explicitText, chosen.references], ['words', true, []]);
  // Two modes now fit equally well, so neither is picked and the selected one stays.
  const twins = profile(words, frames, { ...frames, id: 'other' });
  assert.equal(productModeInputs(twins, choose('words'), [first]).mode?.id, 'words');
});

test('each picture goes where it was wired to, plain ones to what is left, and none twice', () => {
  const frames = profile(mode('frames', slot('first-frame'), slot('last-frame')));
  // The second picture is placed first because it has a role. The first plain one then gets the
  // free first frame, and nothing is left for the third.
  const { references, inactive } = productModeInputs(frames, choose('frames'), [
    picture('a'),
    picture('b', 'last-frame'),
    picture('c'),
  ]);
  // Active references come first, in the order in which they were placed; the one that found no
  // place follows with its role still unset.
  assert.deepEqual(
    references.map(({ nodeId, role }) => [nodeId, role]),
    [
      ['b', 'last-frame'],
      ['a', 'first-frame'],
      ['c', undefined],
    ],
  );
  assert.deepEqual(
    inactive.map(({ nodeId }) => nodeId),
    ['c'],
  );
  // Another node with the same asset. It must not become the last frame as well.
  const copy = { ...picture('copy'), assetId: 'asset:a' };
  const twice = productModeInputs(frames, choose('frames'), [picture('a', 'first-frame'), copy]);
  // The copy is in neither list: it takes no place, and it isn't reported as unused.
  assert.deepEqual(
    [twice.active.map(({ nodeId, role }) => [nodeId, role]), twice.inactive],
    [[['a', 'first-frame']], []],
  );
  // This mode has no slot for frames, so a first frame can only serve as a reference.
  const looks = productModeInputs(profile(mode('m', slot('reference'))), choose('m'), [
    picture('a', 'first-frame'),
  ]);
  assert.deepEqual(
    [looks.references[0]?.role, looks.referenceOnlyFrames.length, looks.inactive.length],
    ['reference', 1, 0],
  );
});

test('what a model cannot take is named, and nothing is dropped in silence', () => {
  const node = { id: 'n', type: 'image', data: { referenceText: 'own' } } as unknown as CanvasNode;
  const comfy = { source: 'local', providerId: 'comfyui', modelId: 'sketch' } as const;
  const adapter = { ...comfy, providerId: 'local-adapter' } as const;
  const inputs = (...references: ConnectedMediaReference[]) => ({
    nodeIds: [],
    referenceText: 'theirs',
    references,
    attachments: [],
  });
  const one = { kind: 'image', roles: ['reference'], maxItems: 1 };
  // The same places are given as adapter slots and as workflow slots; the route decides which of
  // them count.
  const bind = (route: typeof comfy | typeof adapter, given: ReturnType<typeof inputs>, places = one) =>
    bindConnectedMediaInputs(node, 'image', 'generate', route, given, [places], places);

  // There is one place and two pictures: the first gets it, and the error names only 'b'.
  assert.throws(() => bind(comfy, inputs(picture('a'), picture('b'))), {
    code: 'MEDIA_GRAPH_INPUT_UNSUPPORTED',
    message: /sketch 不能实际消费这些已连入素材：b\(image\)。/,
  });
  const bound = bind(comfy, inputs(picture('a')));
  assert.deepEqual([bound.sourceNodeId, bound.sourceAssetId], ['a', 'asset:a']);
  assert.equal(dataOf(bound.node).referenceText, 'own\n\ntheirs');
  // The node that was passed in keeps its text; the joined text is only in the bound one.
  assert.equal(dataOf(node).referenceText, 'own');

  // The slot would hold twenty, so it is the limit of eight conditions that nine pictures break.
  const nine = inputs(...Array.from({ length: 9 }, (_, index) => picture(`p${index}`)));
  assert.throws(() => bind(adapter, nine, { ...one, maxItems: 20 }), {
    code: 'MEDIA_GRAPH_ADAPTER_CONDITION_LIMIT',
  });
  const again = bind(comfy, inputs(picture('a'))).node;
  // Binds the node that is already bound. The linked text must not be added a second time.
  const twice = bindConnectedMediaInputs(again, 'image', 'generate', comfy, inputs(picture('a')), [], one);
  assert.equal(dataOf(twice.node).referenceText, 'own\n\ntheirs');
});

test('a local model edits the picture of the node, not the one that it was made from', () => {
  // The media action makes the node's own picture the one to edit, even with others connected.
  const node = { id: 'n', type: 'image', data: { assetId: 'asset:own', mediaActionId: 'image.redraw' } };
  const route = { source: 'local', providerId: 'local-adapter', modelId: 'sketch' } as const;
  const references = [picture('a'), picture('b')];
  // Only the size of the slot changes between the two calls.
  const edited = (maxItems: number) => {
    const inputs = { nodeIds: [], referenceText: '', references, attachments: [] };
    const slots = [{ kind: 'image', roles: ['reference'], maxItems }];
    const bound = bindConnectedMediaInputs(
      ...([node as unknown as CanvasNode, 'image', 'edit', route, inputs, slots] as const),
    );
    return (dataOf(bound.node).conditioning as { assetId: string }[]).map(({ assetId }) => assetId);
  };
  // With a single place the node's own picture takes it, and both connected ones are left out
  // without an error.
  assert.deepEqual(edited(1), ['asset:own']);
  assert.deepEqual(edited(4), ['asset:own', 'asset:a', 'asset:b']);
});

test('a workflow in the cloud takes a medium for each of its fields, whatever it makes', () => {
  const node = { id: 'n', type: 'video', data: {} } as unknown as CanvasNode;
  // One field gives one place, which takes a picture in any of the three roles.
  const field = { nodeId: '1', fieldName: 'image', fieldValue: 'a.png', source: 'reference' } as const;
  const fields = [{ ...field, referenceKind: 'image' as const }];
  const workflowApi = { version: 1, providerId: 'runninghub', kind: 'video', fields } as const;
  const route = { source: 'cloud', providerId: 'runninghub', modelId: 'film', workflowApi } as MediaRoute;
  const bind = (...references: ConnectedMediaReference[]) => {
    const inputs = { nodeIds: [], referenceText: '', references, attachments: [] };
    return dataOf(bindConnectedMediaInputs(node, 'video', 'generate', route, inputs).node)
      .connectedInputAssets;
  };
  // A first frame is accepted and keeps its role, although the field itself says nothing about
  // frames.
  assert.deepEqual(bind(picture('a', 'first-frame')), [picture('a', 'first-frame')]);
  assert.throws(() => bind(picture('a'), picture('b')), { code: 'MEDIA_GRAPH_INPUT_UNSUPPORTED' });
});

// The speech is there twice, as an attachment with its text and as an audio reference from the
// same node.
test('the words of a node come before those that reach it', () => {
  const speech = { nodeId: 's', title: 's', text: 'heard' };
  const inputs = {
    nodeIds: [],
    referenceText: '',
    attachments: [speech],
    references: [{ ...picture('s'), kind: 'audio' as const }],
  };
  // An empty `text` doesn't hide the prompt, and the node's own words win over what was heard.
  assert.equal(productPromptText({ text: '', prompt: 'own' }, inputs), 'own');
  // Without the edit operation the instruction isn't used, so the speech is.
  assert.equal(productPromptText({ editInstruction: 'change' }, inputs), 'heard');
  // When editing, the instruction comes before the node's text.
  assert.equal(productPromptText({ operation: 'edit', editInstruction: 'change', text: 'own' }), 'change');

  const sound = { id: 'n', type: 'audio', position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
  const saying = (text: string) => withConnectedSpeech({ ...sound, data: { text } }, inputs);
  const { node, inputs: others } = saying('');
  assert.equal(productPromptText(dataOf(node)), 'heard');
  // Once the speech has become the text, its node is recorded and its audio is no longer passed on
  // as a reference.
  assert.deepEqual([dataOf(node).audioTextSourceNodeIds, others.references], [['s'], []]);
  // The very same object comes back when the node has its own words: nothing was taken out.
  assert.equal(saying('own').inputs, inputs);
});
