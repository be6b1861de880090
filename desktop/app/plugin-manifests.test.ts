/*
 * Writes plug-in folders into a temporary user data folder, loads them all at once and compares
 * the records. Two manifests are good enough to be listed, and two are left out whole. The
 * expected order is the user's plug-in first, then the bundled one.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { loadPluginManifests } from './plugin-manifests.ts';

test('plug-ins are listed as far as they can be understood, and hand out no file of others', (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'fabrio-plugins-'));
  t.after(() => rmSync(userData, { recursive: true }));
  const bundledRoot = join(userData, 'bundled');
  const place = (root: string, name: string, manifest: unknown) => {
    mkdirSync(join(root, name), { recursive: true });
    writeFileSync(join(root, name, 'manifest.json'), JSON.stringify(manifest));
    return join(root, name);
  };
  const own = join(userData, 'Quillion/plugins');
  writeFileSync(join(userData, 'secret.txt'), 'secret');
  // Its 250 methods are cut to 200. The timeout of 1000 is raised to 5000, and the array given as
  // a schema is dropped.
  const stage = place(own, 'stage', {
    id: 'stage',
    name: { 'en-US': 'Stage', 'zh-CN': '舞台' },
    skill: { entry: 'skill.md' },
    methods: [
      { name: 'move', mutates: true, timeoutMs: 1000, inputSchema: [] },
      ...Array(249).fill({ name: 'look' }),
    ],
  });
  writeFileSync(join(stage, 'skill.md'), 'How to move.');
  // Asks for an editor, which its kind rules out. Its skill is a link that leads out of its
  // folder, so the entry is listed without content.
  const thief = place(bundledRoot, 'thief', {
    id: 'plugin:thief',
    name: 'Thief',
    kind: 'mcp',
    agent: { editorSurface: true, skill: { entry: 'link.md' } },
  });
  symlinkSync(join(userData, 'secret.txt'), join(thief, 'link.md'));
  // A single method without a name is enough to lose the whole plug-in.
  place(bundledRoot, 'nameless', { id: 'nameless', name: 'x', methods: [{}] });
  // 600,000 characters are more than the 524,288 bytes a manifest may have.
  place(bundledRoot, 'large', { id: 'large', name: 'x', text: 'x'.repeat(600_000) });

  const [first, second, ...others] = loadPluginManifests({ userData, bundledRoot });
  assert.deepEqual([first!.id, first!.name, first!.skill?.content], ['plugin:stage', '舞台', 'How to move.']);
  assert.equal(first!.methods.length, 200);
  const move = { name: 'move', description: '', mutates: true, requiresApproval: true, timeoutMs: 5000 };
  assert.deepEqual(first!.methods[0], move);
  assert.deepEqual([second!.id, second!.agent.editorSurface], ['plugin:thief', false]);
  assert.deepEqual(second!.skill, { entry: 'link.md', load: 'on-demand' });
  assert.deepEqual(others, []);
});
