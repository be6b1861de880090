import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nameOutside } from './name-outside.ts';

test('what is only called a program is none outside, and a program of its user stays one', async () => {
  let artifactPath: string | undefined;
  const projectReadModels = async () => ({ assets: { 'asset:1': { artifactPath } } });
  const projectHoldsWordsOfOthers = async ({ projectId }: { projectId: string }) => projectId === 'theirs';
  Object.assign(globalThis, { window: { localBackend: { projectReadModels, projectHoldsWordsOfOthers } } });
  const cases: [name: string, kept: string, outside: string][] = [
    ['IMG_2032.jpg.bat', 'asset_1.txt', 'IMG_2032.jpg.bat.txt'],
    ['Packing list.desktop', 'asset_1.dat', 'Packing list.desktop.dat'],
    ['Tickets.url', 'asset_1.txt', 'Tickets.url.txt'],
    ['setup.EXE', 'asset_1', 'setup.EXE.txt'],
    ['setup.bat', 'asset_1.BAT', 'setup.bat'],
    ['Film.mp4.js', 'asset_1.js', 'Film.mp4.js.txt'],
    ['Photo.png.exe', 'asset_1.exe', 'Photo.png.exe.txt'],
    ['page.js', 'asset_1.js', 'page.js'],
    ['Holidays.js', 'asset_1.txt', 'Holidays.js.txt'],
    ['Holidays.appinstaller', 'asset_1.txt', 'Holidays.appinstaller.txt'],
    ['Sketch.md', 'asset_1.txt', 'Sketch.md'],
    ['scene.blend', 'asset_1.blend', 'scene.blend'],
    ['Notes 1.2', 'asset_1.txt', 'Notes 1.2.txt'],
    ['Photo 1\u202Egpj.js', 'asset_1.js', 'Photo 1\u202Egpj.js.txt'],
  ];
  for (const [name, kept, outside] of cases) {
    artifactPath = `/projects/one/assets/${kept}`;
    assert.equal(await nameOutside(name, 'one', 'asset:1'), outside);
  }
  artifactPath = '/projects/theirs/assets/asset_1.exe';
  assert.equal(await nameOutside('Photos of Rome', 'theirs', 'asset:1'), 'Photos of Rome.exe.txt');
});
