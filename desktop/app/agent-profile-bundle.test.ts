/*
 * Tests the profile loader on real folders: each case writes its files below a temporary resource
 * root, loads them and deletes the root. The cases cover a good profile, the one that the
 * application ships, and one broken rule at a time. Failures are read from the result's `error`,
 * since the loader reports them there and doesn't throw.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { loadAgentProfileBundle } from './agent-profile-bundle.ts';

/**
 * `prepare` runs after the files are written, for what plain text can't express, such as a link.
 * The loader reads synchronously, so the folder may go as soon as it returns.
 */
function load(files: Record<string, string>, prepare: (root: string) => void = () => {}) {
  const resources = mkdtempSync(join(tmpdir(), 'fabrio-profile-'));
  const root = join(resources, 'agent-profiles/v0.1');
  try {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(root, name)), { recursive: true });
      writeFileSync(join(root, name), text);
    }
    prepare(root);
    return loadAgentProfileBundle(resources);
  } finally {
    rmSync(resources, { recursive: true });
  }
}

const manifest = (agents: object) => JSON.stringify({ schema: 'quillion-agent-profile/v1', agents });

test('a whole profile is read, with the documents that no group names', () => {
  const files = { 'manifest.json': manifest({ a: 'agents/a.md' }), 'agents/a.md': ' A \n', 'b.MD': 'B' };
  const { source, documents } = load({ ...files, 'notes.txt': '' });
  assert.equal(source, 'packaged-resource');
  // The documents have no prototype, which the strict comparison would count as a difference; the
  // spread makes a plain object of them.
  assert.deepEqual({ ...documents }, { 'agents/a.md': 'A', 'b.MD': 'B' });
});

test('the profile that comes along is whole', () => {
  const { source, error } = loadAgentProfileBundle(join(import.meta.dirname, '../..'));
  assert.deepEqual([source, error], ['packaged-resource', undefined]);
});

test('one doubtful file makes the whole profile unavailable', () => {
  const good = { 'manifest.json': manifest({}) };
  // One more than the limit of 1000 documents.
  const many = Object.fromEntries(Array.from({ length: 1001 }, (_, index) => [`${index}.md`, 'x']));
  const cases: [error: string, files: Record<string, string>][] = [
    ['manifest_schema_invalid', { 'manifest.json': 'null' }],
    ['manifest_path_invalid', { 'manifest.json': manifest({ a: '../a.md' }) }],
    ['manifest_file_missing', { 'manifest.json': manifest({ a: 'constructor' }) }],
    ['profile_path_invalid', { ...good, 'a b.md': 'x' }],
    ['profile_file_invalid', { ...good, 'a.md': '' }],
    ['profile_bundle_too_large', { ...good, ...many }],
  ];
  for (const [error, files] of cases) assert.equal(load(files).error, error);
  // The link isn't named `.md`, which shows that links are refused whatever their extension.
  const linked = load(good, (root) => symlinkSync('/etc/hostname', join(root, 'link.txt')));
  assert.equal(linked.error, 'profile_symlink_not_allowed');
  assert.match(load({}).error ?? '', /ENOENT/);
});
