/*
 * Plays through what happens to the marks of a projects folder when that folder is copied, moved,
 * emptied or claimed. Test homes stand for computers: a folder copied between two of them carries
 * a signature that the second doesn't recognise. Within one home the signature of the former place
 * is recognised, and the marks move along. The order matters throughout, since `isFolderKnown` has
 * to run before anything in the folder is opened.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openOwnMarks, openOwnValues } from '../../files/own-marks.ts';
import { openTestHome } from '../../files/test-home.ts';
import { isFolderKnown, signFolder, takeFolderAsOwn } from './known-folder.ts';
import { openOwnProjects } from './own-projects.ts';

test('a projects folder from another computer is asked about once, and is its user’s own when he says so', () => {
  using oldComputer = openTestHome();
  const old = join(oldComputer.path, 'projects');
  mkdirSync(join(old, 'film'), { recursive: true });
  assert.ok(isFolderKnown(old), 'the first start');
  openOwnProjects(old);
  assert.ok(isFolderKnown(old));

  using newComputer = openTestHome();
  const here = join(newComputer.path, 'projects');
  const tools = () => openOwnValues('own-tools', join(here, 'tools.json'), () => ['hammer']);
  openOwnProjects(here);
  // Opened while no tool is there, so the hammer that is offered later counts as not set up here.
  openOwnValues('own-tools', join(here, 'tools.json'), () => []);
  // Marks of a place outside the folder; the end of this part checks that claiming the folder
  // leaves them alone.
  openOwnMarks('own-tools', '/elsewhere', () => ['saw']);
  // Overwrites the signature too. The one that arrives fits neither this folder nor a place marked
  // on this computer, and the folder isn't empty, so its user has to be asked.
  cpSync(old, here, { recursive: true, force: true });
  assert.ok(!isFolderKnown(here));
  signFolder(here);
  assert.deepEqual([isFolderKnown(here), tools().has('hammer')], [true, false], 'not all is his');

  cpSync(old, here, { recursive: true, force: true });
  takeFolderAsOwn(here);
  assert.deepEqual([isFolderKnown(here), tools().has('hammer')], [true, true]);
  assert.ok(openOwnProjects(here).has('film'));
  assert.ok(openOwnMarks('own-tools', '/elsewhere', () => []).has('saw'));

  // Now there are marks but neither a signature nor any content, which is the case that
  // `isFolderKnown` settles by itself.
  rmSync(here, { recursive: true });
  mkdirSync(here);
  assert.ok(isFolderKnown(here), 'he begins anew');
});

test('what was changed in a projects folder, or put there by others, stays off when that is moved to another place', () => {
  using home = openTestHome();
  const [first, second, third] = ['a', 'b', 'c'].map((name) => join(home.path, name)) as [
    string,
    string,
    string,
  ];
  mkdirSync(join(first, 'film'), { recursive: true });
  const open = (place: string, present: readonly string[]) => {
    // Has to come first: this check carries the marks over from the former place, and the tools
    // opened below rely on them.
    assert.ok(isFolderKnown(place));
    openOwnProjects(place);
    const tools = openOwnValues('own-tools', join(place, 'tools.json'), () => present);
    return ['hammer', 'saw'].map(tools.has);
  };
  assert.deepEqual(open(first, ['hammer']), [true, false]);
  for (const [from, to] of [
    [first, second],
    [second, third],
  ] as const) {
    // The copy brings the signature of the place it came from, by which that place is found again.
    cpSync(from, to, { recursive: true });
    // The saw is offered from here on but was absent at the first opening, so it has to stay off
    // after both moves.
    assert.deepEqual(open(to, ['hammer', 'saw']), [true, false]);
  }
  // A stick may get its former letter again.
  rmSync(first, { recursive: true });
  cpSync(third, first, { recursive: true });
  assert.deepEqual(open(first, ['hammer', 'saw']), [true, false]);
  // All in it is his own by now.
  takeFolderAsOwn(third);
  // Claiming the folder has dropped its marks, so both tools present at this opening count as its
  // user's own; the copy below inherits that.
  assert.deepEqual(open(third, ['hammer', 'saw']), [true, true]);
  cpSync(third, join(home.path, 'd'), { recursive: true });
  assert.deepEqual(open(join(home.path, 'd'), ['hammer', 'saw']), [true, true]);
});
