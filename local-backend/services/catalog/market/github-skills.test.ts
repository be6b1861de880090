import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { githubSkillMarket, readGitHubSkills } from './github-skills.ts';

const idOf = (text: string) => createHash('sha1').update(`blob ${text.length}\0${text}`).digest('hex');

/** A repository of these files, one of which may be sent in another form. */
function repository(files: Record<string, string>, forged: Record<string, string> = {}) {
  const source = githubSkillMarket('https://github.com/ada/tools/')!;
  const tree = Object.entries(files).map(([path, text]) => ({
    path,
    type: 'blob',
    mode: '100644',
    sha: idOf(text),
    size: text.length,
  }));
  const read = async (url: string) => {
    const sha = /blobs\/(\w+)$/.exec(url)?.[1];
    const path = Object.keys(files).find((name) => idOf(files[name]!) === sha);
    return Buffer.from(path === undefined ? JSON.stringify({ tree }) : (forged[path] ?? files[path]!));
  };
  return readGitHubSkills(source, read, 1000);
}

test('each folder with instructions is a skill, with the licence of the repository', async () => {
  const skills = await repository({
    'SKILL.md': '---\nname: tools\n---',
    LICENSE: 'free',
    'more/Draw/SKILL.md': '---\nname: ada::draw\nversion: 1\n---\nDraw.',
    'more/Draw/.hidden': 'x',
    'more/Draw/pen.txt': 'pen',
    'more/3d/SKILL.md': '---\nname: ada::3d\n---',
    '/absolute/file.txt': 'x',
  });
  assert.deepEqual(
    skills.map(({ name }) => name),
    ['tools', 'draw', '3d'],
  );
  const [tools, draw] = await Promise.all(skills.map(({ load }) => load()));
  const pathsOf = (skill: typeof tools) => skill!.files.map(({ path }) => path);
  assert.deepEqual(pathsOf(tools), ['SKILL.md', 'LICENSE']);
  assert.deepEqual(pathsOf(draw), ['SKILL.md', 'pen.txt', 'LICENSE']);
  const text = Buffer.from(draw!.files[0]!.dataBase64, 'base64').toString();
  assert.equal(text, '---\nname: draw\nupstream-name: ada::draw\nversion: 1\n---\nDraw.');
});

test('a file that is not the one of the repository stops the skill', async () => {
  const [skill] = await repository(
    { 'a/SKILL.md': '---\nname: a\n---' },
    { 'a/SKILL.md': '---\nname: b\n---' },
  );
  await assert.rejects(skill!.load(), { message: 'skill_market_integrity_failed' });
});
