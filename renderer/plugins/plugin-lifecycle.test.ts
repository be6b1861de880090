/*
 * Checks the remembered switches of plug-ins against a real registry and a store that is one
 * string in memory. Reopening with the stored text plays the part of a new start. The last test
 * covers how cards are matched to plug-ins and when a state reply counts as current.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isCurrentPluginStateReply,
  nodeMatchesPlugin,
} from '../../config/canvas-model/plugins/plugin-identity.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { BUILTIN_PLUGINS } from './builtin-manifests.ts';
import { createPluginLifecycle } from './plugin-lifecycle.ts';
import { createPluginRegistry } from './plugin-registry.ts';

const CLIPS = 'plugin:clip-studio';

/**
 * null stands for a first start. The returned stored reads back what was last written, so a test
 * sees what a next start would find.
 */
function open(stored: string | null) {
  let text = stored;
  const kept = {
    getItem: () => text,
    setItem: (_: string, next: string) => {
      text = next;
    },
  };
  const registry = createPluginRegistry(BUILTIN_PLUGINS);
  const lifecycle = createPluginLifecycle(registry, kept);
  lifecycle.registerAll();
  return { registry, lifecycle, stored: () => JSON.parse(text!) };
}

test('plug-ins are on at first, and what the user switches off stays off', () => {
  const { lifecycle, stored } = open(null);
  // With nothing kept, each registration writes its own entry.
  assert.equal(Object.keys(stored()).length, BUILTIN_PLUGINS.length);
  lifecycle.setEnabled(CLIPS, false);
  // The two added entries are skipped and do not spoil the others: plugin:a has too short a name
  // for the id pattern, and tools lacks the prefix.
  const again = open(JSON.stringify({ ...stored(), 'plugin:a': { enabled: false }, tools: { enabled: 1 } }));
  assert.equal(again.lifecycle.get(CLIPS)?.enabled, false);
  assert.equal(again.lifecycle.get('plugin:comfyui')?.enabled, true);
});

test('a project has its own switch, which is not remembered here', () => {
  const { lifecycle, stored } = open(null);
  const before = stored();
  lifecycle.setEnabled(CLIPS, false, 'film');
  assert.equal(lifecycle.get(CLIPS, 'film')?.enabled, false);
  assert.equal(lifecycle.get(CLIPS, 'other')?.enabled, true);
  assert.equal(lifecycle.get(CLIPS)?.enabled, true);
  assert.deepEqual(stored(), before);
});

test('when nobody knows what the user had chosen, nothing runs until it is chosen again', () => {
  // The first text parses but is no object, the second does not parse. Both count as damaged.
  for (const damaged of ['[]', '{broken']) {
    const { lifecycle, stored } = open(damaged);
    assert.equal(lifecycle.get('core-canvas')?.enabled, false);
    // The switched-off state is written back as a choice, so the damaged text is replaced.
    assert.equal(stored()[CLIPS].enabledSource, 'global');
    lifecycle.setEnabled(CLIPS, true);
    assert.equal(lifecycle.get(CLIPS)?.enabled, true);
  }
});

test('nothing takes the place of a built-in editor', () => {
  const { registry, lifecycle } = open(null);
  const own = registry.get(CLIPS)!;
  assert.deepEqual(registry.loadManifests([{ ...own, name: 'Other' }]).accepted, []);
  // A copy with the same content is refused, because the manifest is compared by reference.
  assert.throws(() => lifecycle.register({ ...own }), /PLUGIN_MANIFEST_NOT_CANONICAL/);
  // Opens no editor and owns no card types, so it needs no skill. The next one keeps both and
  // loses its skill, which loading accepts and the lifecycle refuses.
  const tool = { ...own, id: 'plugin:tool', agent: { editorSurface: false }, nodeTypes: [] };
  const { skill: _, ...unskilled } = { ...own, id: 'plugin:unskilled' };
  assert.equal(registry.loadManifests([tool, unskilled]).accepted.length, 2);
  lifecycle.register(tool);
  assert.throws(() => lifecycle.register(unskilled), /PLUGIN_CAPABILITIES_INVALID/);
});

test('cards know their plug-in, those of earlier versions too', () => {
  const node = (type: string, data: object = {}) => ({ id: 'n', type, data }) as unknown as CanvasNode;
  const file = node('file', { model: 'plugin', pluginId: 'comfyui' });
  // A file card is matched with or without the prefix. A card whose own type is the plug-in's name
  // fits the full id alone.
  const cases: [CanvasNode, string, boolean][] = [
    [file, 'comfyui', true],
    [file, 'plugin:comfyui', true],
    [file, CLIPS, false],
    [node('comfyui'), 'comfyui', false],
    [node('comfyui'), 'plugin:comfyui', true],
  ];
  for (const [card, id, belongs] of cases) assert.equal(nodeMatchesPlugin(card, id), belongs);
  assert.equal(isCurrentPluginStateReply('film', 4, { projectId: 'film', revision: 4 }), true);
  assert.equal(isCurrentPluginStateReply('film', 4, { projectId: 'film', revision: 4.5 }), false);
});
