import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SkillPackage } from '../../../../../config/contracts/agents/skill-catalog.ts';
import {
  categoryOfSkill,
  exportedPackage,
  overwriteSkill,
  readSkillUpload,
  renamedPackage,
  skillPreview,
} from './skill-packages.ts';

const text = (base64: string) => Buffer.from(base64, 'base64').toString();
const manifest = '---\r\nname: "cuts"\ndescription: d\n---\nHow to cut.';

test('a manifest without a name is refused; a copy is named in it too', async () => {
  const given = await readSkillUpload(new File([manifest], 'SKILL.md'));
  assert.equal(given.name, 'cuts');
  const copy = await renamedPackage(given, 'cuts-copy');
  assert.match(
    text(copy.files[0]!.dataBase64),
    /^---\r\nname: cuts-copy\ndescription: d\n---\nHow to cut\.$/,
  );
  await assert.rejects(readSkillUpload(new File(['name: x'], 'SKILL.md')), {
    message: 'skill_file_without_name',
  });
});

test('what can not take the place of a skill leaves it as it was', async () => {
  const skills = new Map<string, SkillPackage>([
    ['cuts', { name: 'cuts', files: [{ path: 'a.png', dataBase64: 'iVBORw==' }] }],
  ]);
  const backend = {
    skillFiles: async ({ name }: { name: string }) => ({
      files: skills.get(name)!.files.map(({ path }) => path),
    }),
    skillFileContent: async ({ name }: { name: string }) => ({
      content: '?PNG',
      ...skills.get(name)!.files[0],
    }),
    skillRemove: async ({ name }: { name: string }) => skills.delete(name),
    async skillImport(next: SkillPackage) {
      if (next.files.length === 0) throw new Error('invalid_skill_package');
      skills.set(next.name, next);
    },
  };
  const before = await exportedPackage(backend as never, 'cuts');
  await assert.rejects(
    overwriteSkill(backend as never, { name: 'cuts', files: [] }),
    /invalid_skill_package/,
  );
  assert.deepEqual(skills.get('cuts'), before);
  assert.equal(before.files[0]?.dataBase64, 'iVBORw==');
});

test('a long manifest is cut, and a skill finds its shelf', () => {
  assert.equal(skillPreview(manifest), 'How to cut.');
  assert.equal(skillPreview('x'.repeat(25_000)).length, 20_001);
  assert.equal(categoryOfSkill('', '电影分镜与广告', false), '专业影视');
  assert.deepEqual(
    [true, false].map((market) => categoryOfSkill('', 'x', market)),
    ['精选', '创意实验'],
  );
});
