/*
 * Pins down which card a media call works on, given what the user wrote, the cards listed below
 * his message and what the call itself names. A tiny canvas and a helper that writes such a list
 * feed the tests, which call the resolver and its two companions directly. Refusals are told apart
 * by their error codes, so renaming a code breaks these tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { isOtherThanChosen, nodeMediaActionId, resolveMediaSourceNode } from './media-source.ts';

const node = (id: string, type: string) => ({ id, type, position: { x: 0, y: 0 }, data: { title: id } });
const document = {
  nodes: [node('fox-1', 'image'), node('owl-2', 'image'), node('song-3', 'audio'), node('note-4', 'text')],
  edges: [],
} as unknown as CanvasDocument;
/**
 * Starts with two empty entries, so that joined to a message it leaves a blank line before the
 * heading. An id that is not on the canvas can be listed too, which the "gone" case needs.
 */
const listed = (...ids: string[]) =>
  [
    '',
    '',
    '[Project references]',
    ...ids.map((id) =>
      JSON.stringify({
        projectId: 'film',
        kind: 'canvas-node',
        id,
        exactReferenceId: `node:${id}`,
        label: id,
      }),
    ),
  ].join('\n');

test('a call for media starts where the user has said, or is refused', () => {
  // In the last case both calls are of the image family, so the resolver cuts the text down to
  // what comes before the first call and the part from image.edit on. That drops fox-1 and leaves
  // owl-2. With note-4, fox-1 and song-3 listed, the kind decides: fox-1 is the one image among
  // them.
  const cases: [userText: string, context: string, params: JsonObject, outcome: string | undefined][] = [
    ['画一只猫', '', {}, undefined],
    ['把这张图变成蓝色', listed('fox-1'), { sourceNodeId: 'owl-2' }, 'owl-2'],
    ['编辑图像节点 fox-1', '', {}, 'fox-1'],
    ['编辑图像节点 fox-1', '', { sourceNodeId: 'owl-2' }, 'MEDIA_SOURCE_NODE_MISMATCH'],
    ['放大当前选中的节点', '', {}, 'MEDIA_SOURCE_NODE_REQUIRED'],
    ['放大当前选中的节点', listed('note-4', 'fox-1', 'song-3'), {}, 'fox-1'],
    ['放大当前选中的节点', listed('fox-1', 'owl-2'), {}, 'MEDIA_SOURCE_NODE_AMBIGUOUS'],
    ['放大当前选中的节点', listed('fox-1', 'owl-2'), { sourceNodeId: 'owl-2' }, 'owl-2'],
    ['放大当前选中的节点', listed('gone'), {}, 'MEDIA_SOURCE_NODE_REFERENCE_INVALID'],
    ['sourceNodeId= ', '', {}, 'MEDIA_SOURCE_NODE_IDENTITY_INVALID'],
    ['先用 image.generate 参考 fox-1，再用 image.edit 处理 owl-2', '', {}, 'owl-2'],
  ];
  for (const [userText, context, params, outcome] of cases) {
    const said = { userText, providerPrompt: userText + context };
    // Wrapped in a function so that assert.throws can run it and catch the refusal itself.
    const resolve = () => resolveMediaSourceNode('image.edit', document, params, said, 'film').sourceNodeId;
    if (outcome?.startsWith('MEDIA_')) assert.throws(resolve, { code: outcome }, userText);
    else assert.equal(resolve(), outcome, userText);
  }
});

test('something new may speak of a card that nobody has named', () => {
  for (const userText of [
    '画一张猫的海报，不要动已有的图片节点',
    'Make a cat that matches the existing image',
  ]) {
    const said = { userText, providerPrompt: userText };
    // The parameters come back as they were: for a generate method, a missing source is no reason
    // to refuse.
    assert.deepEqual(resolveMediaSourceNode('image.generate', document, {}, said, 'film'), {});
  }
});

test('what is new fills the empty card that was chosen, and takes the place of no picture', () => {
  // With an asset in its data fox-1 counts as filled, while owl-2 still waits for a picture.
  const made = { ...node('fox-1', 'image'), data: { assetId: 'asset:fox' } };
  const canvas = { ...document, nodes: [made, node('owl-2', 'image')] } as unknown as CanvasDocument;
  const cardFor = (userText: string, chosen: string, params: JsonObject = {}) => {
    const said = { userText, providerPrompt: userText + listed(chosen) };
    return resolveMediaSourceNode('image.generate', canvas, params, said, 'film').sourceNodeId;
  };
  assert.equal(cardFor('Make a cat in the selected node', 'owl-2'), 'owl-2');
  assert.equal(cardFor('Make a cat next to the selected node', 'fox-1'), undefined);
  assert.equal(cardFor('画一张猫的海报，不要动已有的图片节点', 'fox-1'), undefined);
  // A source named in the call is kept even on a filled card; the check for empty cards decides
  // just where the call names none.
  assert.equal(cardFor('Make the selected node anew', 'fox-1', { sourceNodeId: 'fox-1' }), 'fox-1');
});

test('who has chosen a card means no other one of its kind', () => {
  const isOther = (id: string, ...chosen: string[]) => {
    const said = { userText: 'Make it', providerPrompt: `Make it${listed(...chosen)}` };
    return isOtherThanChosen('image.generate', id, document, said, 'film');
  };
  // Cards of another kind don't count as a choice: of note-4 and fox-1 only fox-1 remains, and
  // that is the card asked about.
  assert.deepEqual([isOther('owl-2', 'fox-1'), isOther('fox-1', 'note-4', 'fox-1')], [true, false]);
  // With no image among the listed cards nothing has been chosen, so no card can be another than
  // the chosen one.
  assert.deepEqual([isOther('owl-2', 'note-4'), isOther('owl-2')], [false, false]);
});

test('a plain word is no card, also where the agent has called one so', () => {
  // The id is itself an everyday word, so it turns up in a prompt without pointing at the card.
  const hill = node('hill', 'image') as CanvasNode;
  const named = { ...document, nodes: [...document.nodes, hill] };
  const sourceOf = (method: string, userText: string) =>
    resolveMediaSourceNode(method, named, {}, { userText, providerPrompt: userText }, 'film').sourceNodeId;
  assert.equal(sourceOf('image.generate', 'Paint a yellow hill'), undefined);
  assert.equal(sourceOf('image.generate', '画一张 hill 的图'), undefined);
  assert.equal(sourceOf('image.edit', '编辑图像节点 hill'), 'hill');
});

test('the open tool of a card comes before the one that was used there', () => {
  // The open tool gives "image.crop", which is looked up before the stored "image.flip". The first
  // action that is known decides, and its kind must match the card's.
  assert.equal(nodeMediaActionId('image', { editorTool: 'crop', mediaActionId: 'image.flip' }), 'image.crop');
  assert.equal(nodeMediaActionId('image', { mediaActionId: 'image.flip' }), 'image.flip');
  assert.equal(nodeMediaActionId('image', { mediaActionId: 'video.resize' }), undefined);
});
