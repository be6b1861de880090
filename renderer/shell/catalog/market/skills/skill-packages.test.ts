import assert from 'node:assert/strict';
import { test } from 'node:test';
import { categoryOfSkill, readSkillUpload, renamedPackage, skillPreview } from './skill-packages.ts';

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

test('a long manifest is cut, and a skill finds its shelf', () => {
  assert.equal(skillPreview(manifest), 'How to cut.');
  assert.equal(skillPreview('x'.repeat(25_000)).length, 20_001);
  assert.equal(categoryOfSkill('', '电影分镜与广告', false), '专业影视');
  assert.deepEqual(
    [true, false].map((market) => categoryOfSkill('', 'x', market)),
    ['精选', '创意实验'],
  );
});
