/*
 * Checks the rules for media in nodes: what kind a medium is, which assets a node refers to, which
 * one it shows, and what clones and uploads make of it. The inputs are small plain objects,
 * several of them odd on purpose, since stored nodes may hold anything. The cases mostly turn on
 * precedence, so each expected value tells which source won.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  cloneProjectMediaAssetSourceId,
  collectProjectMediaReferences,
  currentProjectMediaAssetId,
  emptyMediaUploadKind,
  type MediaNode,
  mediaKind,
} from './media-references.ts';

test('the kind of a medium, by what it says of itself and then by its name', () => {
  // A declared `file` gives way to a picture's name, but a subtitle type doesn't: `a.png` with
  // text/vtt stays a file. `a.pngx` fails because the extension must end there or meet `?` or `#`.
  const cases: [string, unknown][] = [
    ['image', { kind: 'file', mimeType: 'image/PNG' }],
    ['file', { kind: 'file', mimeType: 'text/vtt', name: 'a.png' }],
    ['image', { kind: 'file', name: 'a.png' }],
    ['file', { kind: 'file', name: 'a.pngx' }],
    ['video', { url: 'https://a/b.MP4?c=d' }],
    ['audio', { src: 'DATA:audio/wav;base64,AA' }],
    ['none', { kind: 'images' }],
    ['none', undefined],
  ];
  for (const [kind, value] of cases) assert.equal(mediaKind(value, 'none'), kind, JSON.stringify(value));
});

test('references are found wherever a node holds them, each once and in order', () => {
  // A stands on the node and again in the list, and is reported once, from the node. The mask is a
  // file because of the recipe around it, the thumbnail a picture although its member also says
  // video.
  const data = {
    lutAssetId: 'B',
    referenceAssetIds: ['A', 'C', 'not an id'],
    videoThumbnail: { assetId: 'D', title: 'Cover' },
    foregroundSelection: { baseMaskAssetId: 'E' },
    audioAssetId: 'F',
  };
  assert.deepEqual(collectProjectMediaReferences({ type: 'image', assetId: 'A', data }), [
    { assetId: 'A', kind: 'image' },
    { assetId: 'B', kind: 'file' },
    { assetId: 'C', kind: 'image' },
    { assetId: 'D', kind: 'image', label: 'Cover' },
    { assetId: 'E', kind: 'file' },
    { assetId: 'F', kind: 'audio' },
  ]);
  // The id is as good as above; the kind of node alone keeps it out.
  assert.deepEqual(collectProjectMediaReferences({ type: 'text', assetId: 'A' }), []);
  // Wraps an asset id in `depth` objects. The data itself is depth 0, so 48 wrappings are still
  // read and 49 are not.
  const nested = (depth: number): object => (depth === 0 ? { assetId: 'A' } : { next: nested(depth - 1) });
  assert.equal(collectProjectMediaReferences({ type: 'clip', data: nested(48) }).length, 1);
  assert.equal(collectProjectMediaReferences({ type: 'clip', data: nested(49) }).length, 0);
});

test('the material that a node shows now', () => {
  // The first view has a blank id, which counts as none, so the second is taken.
  const views = { assetViews: [{ assetId: ' ' }, { assetId: 'view' }] };
  // The current slot is the empty second one. `old` may appear only when the index is missing and
  // slot 0 is meant.
  const slots = { slots: [{ assetId: 'old' }, { assetId: '' }], currentSlotIndex: 1 };
  // Each case takes away the source that won before: slot, data, node, views, nothing.
  const cases: [string, MediaNode][] = [
    ['old', { assetId: 'own', data: { ...slots, currentSlotIndex: undefined } }],
    ['data', { assetId: 'own', data: { ...slots, assetId: ' data ' } }],
    ['own', { assetId: 'own', data: { ...slots, ...views } }],
    ['view', { data: { ...slots, ...views } }],
    ['', {}],
  ];
  for (const [assetId, node] of cases) assert.equal(currentProjectMediaAssetId(node), assetId);
});

test('what a clone inherits, and what an empty node takes', () => {
  const source = (type: string, data = {}) => cloneProjectMediaAssetSourceId({ id: 'n', type, data });
  // An empty image has no source to name, while the table below names itself even when empty.
  assert.equal(source('image'), undefined);
  assert.equal(source('image', { slots: [{ previewImageUrl: 'u' }] }), 'node:n');
  assert.equal(source('table'), 'node:n');
  assert.equal(cloneProjectMediaAssetSourceId({ id: 'n', type: 'image' }, 'asset:a'), 'asset:a');

  const takes = (type: string, data = {}) => emptyMediaUploadKind({ type, data });
  assert.equal(takes('audio_edit'), 'audio');
  assert.equal(takes('clip'), undefined);
  // A member that every plain object inherits must not pass for a kind.
  assert.equal(takes('constructor'), undefined);
  assert.equal(takes('file', { name: 'a.pdf' }), undefined);
  assert.equal(takes('file', { title: 'a.GLB' }), 'file');
  // The plug-in id outranks the name of a model.
  assert.equal(takes('file', { title: 'a.glb', pluginId: 'p' }), undefined);
});
