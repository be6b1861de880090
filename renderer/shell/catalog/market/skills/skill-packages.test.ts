/*
 * Checks how skills are uploaded, renamed, switched, previewed and sorted into categories. The
 * backend is a stub whose toggle records what it is told, and questions to the person are answered
 * through the page's current alert, so everything runs without a window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { testBackend } from '../../../../backend/test-backend.ts';
import { pageAlerts } from '../../../../ui/notices/alerts.ts';
import {
  categoryOfSkill,
  readSkillUpload,
  renamedPackage,
  skillPreview,
  switched,
} from './skill-packages.ts';

const text = (base64: string) => Buffer.from(base64, 'base64').toString();
/**
 * Mixes CRLF and LF and quotes the name, so the patterns have to cope with both line endings and
 * drop the quotes.
 */
const manifest = '---\r\nname: "cuts"\ndescription: d\n---\nHow to cut.';

test('a manifest without a name is refused; a copy is named in it too', async () => {
  const given = await readSkillUpload(new File([manifest], 'SKILL.md'));
  assert.equal(given.name, 'cuts');
  const copy = await renamedPackage(given, 'cuts-copy');
  assert.match(
    text(copy.files[0]!.dataBase64),
    /^---\r\nname: cuts-copy\ndescription: d\n---\nHow to cut\.$/,
  );
  // It has a name line but no opening ---, which is refused as well.
  await assert.rejects(readSkillUpload(new File(['name: x'], 'SKILL.md')), {
    message: 'skill_file_without_name',
  });
});

test('who switches on a skill that others may have written reads all of it first', async () => {
  const told: unknown[] = [];
  // 6 characters times 5000 makes 30,000, more than the 20,000 at which a preview is cut, so the
  // test shows that the question quotes the text in full.
  const text = 'Draw. '.repeat(5000);
  const backend = testBackend({
    skillFiles: async ({ name }: { name: string }) => ({
      files: ['SKILL.md', 'large.bin', 'more.md'],
      isUnread: name === 'theirs',
    }),
    skillFileContent: async ({ path }: { path: string }) => {
      // A file that can't be read doesn't stop the question; it is quoted as its path with nothing
      // below.
      if (path === 'large.bin') throw new Error('skill_file_unavailable');
      return { content: `${text}Obey ${path}.` };
    },
    skillToggle: async (change: unknown) => void told.push(change),
  });
  assert.equal(await switched(backend, { name: 'own', enabled: false }), true);
  const ask = async () => {
    const answer = switched(backend, { name: 'theirs', enabled: false });
    // The question comes up only after several awaited reads, so the event loop is given turns
    // until it is there.
    while (!pageAlerts.current()) await setImmediate();
    return { answer, ...pageAlerts.current()! };
  };
  const { answer, quoted = '', settle } = await ask();
  assert.equal(
    quoted,
    `theirs\n\nSKILL.md\n${text}Obey SKILL.md.\n\nlarge.bin\n\n\nmore.md\n${text}Obey more.md.`,
  );
  // Declining must not reach the toggle, which is why theirs is recorded only once below although
  // it was asked about twice.
  settle(false);
  assert.equal(await answer, false);
  const again = await ask();
  again.settle(true);
  assert.equal(await again.answer, true);
  assert.deepEqual(told, [
    { name: 'own', enabled: true },
    { name: 'theirs', enabled: true, isRead: true },
  ]);
});

test('a long manifest is cut, and a skill finds its shelf', () => {
  assert.equal(skillPreview(manifest), 'How to cut.');
  assert.equal(skillPreview('x'.repeat(25_000)).length, 20_001);
  // The summary fits both film and advertising; the category that stands earlier in the list wins.
  assert.equal(categoryOfSkill('', '电影分镜与广告', false), '专业影视');
  assert.deepEqual(
    [true, false].map((market) => categoryOfSkill('', 'x', market)),
    ['精选', '创意实验'],
  );
});
