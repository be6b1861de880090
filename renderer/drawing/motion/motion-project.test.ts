/*
 * Tests how motion projects are packed, read back, changed and checked, on projects held in
 * memory. Changes give a new project and leave the given one alone. Two readers are set against
 * each other: readStoredMotionProject accepts settings that are broken, so that unfinished work
 * survives being stored, while readMotionProjectFile refuses them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MOTION_CONFIG, readMotionArchiveMembers } from '../../../config/contracts/motion/motion-archive.ts';
import {
  describeMotionProject,
  motionMemberText,
  motionProjectFault,
  motionProjectNeedsDesktop,
  packMotionProjectArchive,
  readMotionProjectFile,
  readMotionProjectText,
  readStoredMotionProject,
  replaceMotionProjectAsset,
  withMotionGeometry,
  writeMotionProjectText,
} from './motion-project.ts';
import { createMotionProjectFromScript, defaultMotionProject } from './new-motion-project.ts';

const geometry = { width: 640, height: 360, fps: 30, duration: 2 };

test('a project is packed and read back as it was, with what it depends on', async () => {
  const project = createMotionProjectFromScript('scene.VMG', 'three', 'export default 1', geometry);
  const file = await packMotionProjectArchive(project);
  // The name was given as scene.VMG; its ending comes out in lower case.
  assert.equal(file.name, 'scene.vmg');
  const { manifest, files } = await readMotionArchiveMembers(new Uint8Array(await file.arrayBuffer()));
  assert.deepEqual([...files.keys()], [...project.files.keys()]);
  // The manifest lists members with their folder, work/, while delivery names them without it. The
  // hash in delivery has to be the one listed for the same lockfile.
  const lock = manifest.files.find(({ path }) => path === 'work/package-lock.json');
  assert.partialDeepStrictEqual(manifest, {
    projectType: 'pro',
    delivery: {
      entry: 'src/main.tsx',
      dependencies: { required: true, lockfile: 'package-lock.json', sha256: lock!.sha256 },
    },
  });
  assert.partialDeepStrictEqual(await readMotionProjectFile(file, 'again.vmg'), { type: 'pro', ...geometry });
});

test('members are changed in a copy, and only as what they are', async () => {
  const project = defaultMotionProject();
  const changed = writeMotionProjectText(project, project.entry, '新');
  assert.equal(readMotionProjectText(changed, project.entry), '新');
  assert.notEqual(readMotionProjectText(project, project.entry), '新');
  const refused = { code: 'motion_text_unwritable' };
  assert.throws(() => writeMotionProjectText(project, 'work/other.js', ''), refused);
  // The character takes three bytes in UTF-8, so this text has 1,200,000 bytes although it counts
  // only 400,000 characters.
  assert.throws(() => writeMotionProjectText(project, project.entry, '新'.repeat(400_000)), refused);
  const withPicture = { ...project, files: new Map([...project.files, ['work/a.png', Uint8Array.of(1)]]) };
  // The ending may differ in case, and the member keeps its own path whatever the new file is
  // called.
  const replaced = await replaceMotionProjectAsset(withPicture, 'work/a.png', new File(['ab'], 'b.PNG'));
  assert.equal(replaced.files.get('work/a.png')!.length, 2);
  // One file of another kind, and one of the right kind that is empty.
  for (const file of [new File(['a'], 'b.jpg'), new File([], 'b.png')]) {
    await assert.rejects(replaceMotionProjectAsset(withPicture, 'work/a.png', file), {
      code: 'motion_asset_differs',
    });
  }
  // The two projects differ only by the picture, so that is what calls for the desktop.
  assert.deepEqual([project, withPicture].map(motionProjectNeedsDesktop), [false, true]);
});

test('settings that this version can’t run are refused', () => {
  const project = defaultMotionProject();
  const settings = JSON.parse(readMotionProjectText(project, MOTION_CONFIG));
  const cases: [object, string][] = [
    [{ version: 4 }, 'motion_config_unsupported'],
    [{ entry: 'gone.js' }, 'motion_entry_invalid'],
    [{ fps: 0 }, 'motion_preview_range'],
    [{ width: null }, 'motion_preview_range'],
  ];
  // Each case spoils one setting of an otherwise valid project, so the code that is thrown can be
  // put down to it.
  for (const [change, code] of cases) {
    const text = JSON.stringify({ ...settings, ...change });
    assert.throws(() => describeMotionProject(writeMotionProjectText(project, MOTION_CONFIG, text)), {
      code,
    });
  }
});

test('a file that can’t be read as a text is none, so that nobody writes over it', () => {
  const project = defaultMotionProject();
  const withContent = (content: Uint8Array) => ({ ...project, files: new Map([['work/a.js', content]]) });
  // The first is one byte longer than 1 MiB. The second is broken UTF-8: 0xc3 opens a character of
  // two bytes, but 0x28 can't continue it.
  for (const content of [new Uint8Array(1024 * 1024 + 1).fill(65), Uint8Array.of(0xc3, 0x28)]) {
    assert.equal(motionMemberText(withContent(content), 'work/a.js'), undefined);
  }
  // An empty file is a text that can be edited. Callers have to compare with undefined, as an
  // empty string is falsy too.
  assert.equal(motionMemberText(withContent(new Uint8Array()), 'work/a.js'), '');
});

test('half-written settings are stored with everything else, and said to be wrong', async () => {
  const project = writeMotionProjectText(defaultMotionProject(), 'work/src/motion.js', 'changed');
  const half = writeMotionProjectText(project, MOTION_CONFIG, '{ "duration": ');
  assert.equal(motionProjectFault(half)?.code, 'motion_config_unreadable');
  // A size can't be put into settings that don't parse; the text is left for its writer to finish.
  assert.equal(withMotionGeometry(half, { width: 5 }), undefined);
  const stored = await readStoredMotionProject(await packMotionProjectArchive(half), 'a.vmg');
  assert.equal(motionMemberText(stored, MOTION_CONFIG), '{ "duration": ');
  // The entry is still known here, although the settings can't be read.
  assert.equal(motionMemberText(stored, stored.entry), 'changed');
  const again = await packMotionProjectArchive(stored);
  await assert.rejects(readMotionProjectFile(again, 'a.vmg'), { code: 'motion_config_unreadable' });

  const measured = withMotionGeometry(project, { width: 1920, duration: 10 })!;
  // The height was not part of the change: 540 is what the default project had, and it stays.
  assert.partialDeepStrictEqual(describeMotionProject(measured), { width: 1920, height: 540, duration: 10 });
});
