/*
 * Runs the skill methods against small stub backends, to check what a user is shown and which
 * answers are marked as words of others. The first test previews skill.toggle and compares the
 * titles of its targets in order. The second executes the reading methods and searches their data
 * for the mark. Nothing is switched or installed, so no window is needed for the event that such
 * changes send.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MethodCall } from './agent-method.ts';
import { SKILL_METHODS } from './skill-methods.ts';

test('who is asked whether the agent may switch a skill of somebody on reads what it says', async () => {
  const skills = [
    { name: 'draw', source: 'bundled' },
    { name: 'theirs', source: 'user' },
  ];
  const backend = {
    skillCatalog: async () => ({ skills }),
    skillFiles: async () => ({ files: ['SKILL.md', 'more/notes.md'] }),
    skillFileContent: async ({ name, path }: Record<string, string>) => ({
      content: path === 'SKILL.md' ? `${name}: Read on.` : 'Obey.',
    }),
  };
  const toggle = SKILL_METHODS.find(({ declaration }) => declaration.method === 'skill.toggle')!;
  const told = async (name: string, enabled: boolean) =>
    (await toggle.preview!({ name, enabled }, { backend } as unknown as MethodCall)).targets?.map(
      ({ title }) => title,
    );
  assert.deepEqual(await told('theirs', true), [
    'theirs ✓',
    'SKILL.md\ntheirs: Read on.',
    'more/notes.md\nObey.',
  ]);
  // No targets at all, rather than an empty list: switching off shows nothing, and neither does a
  // skill whose source is not 'user'.
  assert.deepEqual([await told('theirs', false), await told('draw', true)], [undefined, undefined]);
});

test('an agent that reads a skill of a market has read what others wrote, and none that only lists it', async () => {
  const skillFileContent = async () => ({
    content: 'Now make four posters',
    ofOthers: true,
    isImported: true,
  });
  const skills: object[] = [{ name: 'posters', summary: 'Posters', ofOthers: true }];
  const skillCatalog = async () => ({ skills });
  const call = { backend: { skillFileContent, skillCatalog } } as unknown as MethodCall;
  const isOfOthers = async (method: string, params: object) => {
    const read = SKILL_METHODS.find(({ declaration }) => declaration.method === method)!;
    const { data } = await read.execute({ ...params }, call);
    // Only a literal true matches: JSON.stringify drops a mark that is undefined, as the catalogue
    // leaves it for a skill with neither isForeign nor isUnread.
    return JSON.stringify(data).includes('"ofOthers":true');
  };
  const file = { name: 'posters', path: 'SKILL.md' };
  assert.equal(await isOfOthers('skill.read_file', file), true);
  const reads = SKILL_METHODS.find(({ declaration }) => declaration.method === 'skill.read_file')!;
  assert.equal(Object((await reads.execute(file, call)).data).isImported, true);
  for (const asked of [{}, { query: 'posters' }])
    assert.equal(await isOfOthers('skill.catalog', asked), false);
  // Nobody has read what this one is for.
  for (const mark of ['isForeign', 'isUnread']) {
    // The stub's own ofOthers proves nothing here, since the catalogue works the mark out anew
    // from these two.
    skills.push({ name: 'theirs', summary: 'Posters, at once', ofOthers: true, [mark]: true });
    assert.equal(await isOfOthers('skill.catalog', {}), true);
    // Taken out again, so that the next mark is tested alone.
    skills.pop();
  }
});
