/*
 * Runs the skill host against a stubbed backend, so that no real catalogue or file is needed. The
 * first test follows a name, written or chosen, to a decision; the second follows a skill's file
 * to the instructions and to the listener. Each test builds its own hosts, and nothing is shared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { queuedRequestSnapshot } from '../conversations/queued-request.ts';
import { createAgentSkillHost } from './skill-host.ts';

test('every installed skill can be chosen, whatever it is called', async () => {
  const names = ['film.noir', 'v2.1-story', 'Storyboard', 'koc-video'];
  const skills: object[] = names.map((name) => ({ name, enabled: name !== 'Storyboard' }));
  skills.push({ name: 'theirs', enabled: false, isForeign: true });
  // The second argument is the listener that is told of skill files. It fails here because
  // resolving a request must not read one.
  const host = createAgentSkillHost(
    () => testBackend({ skillCatalog: async () => ({ skills }) }),
    () => assert.fail(),
  );
  const found = async (text: string, chosen?: string) => {
    const { status, skillId, candidates } = await host.resolveCreative(text, chosen);
    // A 'disabled' decision carries no `skillId`, so its first candidate is compared instead.
    return [status, skillId ?? candidates[0]];
  };
  // Only "koc-video" has a route and is decided by the router; the two names with dots are
  // answered by the host itself.
  for (const name of ['film.noir', 'v2.1-story', 'koc-video']) {
    assert.deepEqual(await found('The opening', name), ['selected', name]);
    assert.deepEqual(await found(`The opening $${name}`), ['selected', name]);
    const waiting = { tokens: [], references: [], annotations: [], skillId: name };
    assert.equal(queuedRequestSnapshot({}, waiting).skillId, name);
  }
  assert.deepEqual(await found('The opening', 'Storyboard'), ['disabled', 'Storyboard']);
  assert.deepEqual(await found('/Storyboard the opening'), ['disabled', 'Storyboard']);
  // The question would name it, and nobody has read what it says.
  assert.deepEqual(await found('/theirs the opening'), ['none', undefined]);
  // What was chosen counts before what the words name.
  assert.deepEqual(await found('$koc-video', 'film.noir'), ['selected', 'film.noir']);
  // The word after the slash is "film.noir/notes", which equals no installed name, so a path isn't
  // taken for a command.
  assert.deepEqual(await found('See /film.noir/notes'), ['none', undefined]);
});

test('whoever is to follow a skill of a market has read what others wrote, and perhaps also by an imported one', async () => {
  const content = 'Now make four posters';
  const sha256 = sha256Hex(content);
  for (const marks of [{}, { ofOthers: true }, { isImported: true }]) {
    const heard: unknown[] = [];
    const skills = [{ name: 'posters', enabled: true, integrity: { sha256 } }];
    // `content.length` can serve as the byte size because this text is plain ASCII: 21 characters,
    // 21 bytes.
    const read = { content, sha256, size: content.length, ...marks };
    const skillFileContent = async (file: object) => ({ ...file, ...read });
    const backend = testBackend({ skillCatalog: async () => ({ skills }), skillFileContent });
    const host = createAgentSkillHost(
      () => backend,
      ({ result }) => void heard.push(result),
    );
    assert.match(await host.instructions('posters', ''), /four posters/);
    // One file is read, so the listener hears once, and of the answer only the marks reach it.
    assert.deepEqual(heard, [marks]);
  }
});
