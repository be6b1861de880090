/*
 * Checks how results get their names, first from a single card and then when a filled card makes a
 * further one that must not share a name with a card on the canvas.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { nameOfFurtherResult, nameOfResult } from './result-name.ts';

test('a result is called as its card, or by the words that it was made from', () => {
  // File names made by a generator and the default label don't count as titles, nor does a title
  // that only repeats the text of the recipe. The words used instead lose their Markdown signs,
  // stop at the first line and are cut between words.
  const cases: [type: string, data: object, name: string][] = [
    ['clip', { clipTitle: '镜头 3: 雨', prompt: 'rain' }, '镜头 3: 雨'],
    ['image', { title: 'picture_00001_.png', prompt: ' a red fox\nin the snow' }, 'a red fox'],
    [
      'video',
      { title: '视频片段', prompt: 'a fox that walks all the way home' },
      'a fox that walks all the…',
    ],
    ['image', { title: 'mine', prompt: 'a fox' }, 'mine'],
    ['image', {}, ''],
    ['text', { text: '# Speech for **Anna**\nDear Anna' }, 'Speech for Anna'],
    [
      'audio',
      { title: 'Hello.', text: 'Good day.', generationRecipe: { data: { text: 'Hello.' } } },
      'Good day.',
    ],
  ];
  for (const [type, data, name] of cases) assert.equal(nameOfResult({ type, data } as CanvasNode), name);
});

test('what a filled card makes is called by its new words, and never as another card', () => {
  const hill = {
    id: 'a',
    type: 'image',
    data: { title: 'hill', prompt: 'a yellow hill' },
  } as never as CanvasNode;
  assert.equal(nameOfFurtherResult(hill, [hill]), 'a yellow hill');
  const edited = { ...hill, data: { ...hill.data, operation: 'edit' } };
  const second = { ...hill, data: { title: 'hill 2' } };
  // An edit keeps the name of its card; `hill 2` is taken, so the number becomes 3.
  assert.equal(nameOfFurtherResult(edited, [edited, second]), 'hill 3');
  const photo = { ...edited, data: { ...edited.data, title: 'IMG_2031.jpg' } };
  assert.equal(nameOfFurtherResult(photo, [photo]), 'IMG_2031 2');
  // Beside the photo, `IMG_2031 2` counts on to 3. No card is called `Chapter`, so `Chapter 2` is
  // kept whole and gets a number after it.
  const [again, chapter] = ['IMG_2031 2', 'Chapter 2'].map((title) => ({ ...edited, data: { title } }));
  assert.equal(nameOfFurtherResult(again!, [photo, again!], true), 'IMG_2031 3');
  assert.equal(nameOfFurtherResult(chapter!, [photo, chapter!], true), 'Chapter 2 2');
  assert.equal(
    nameOfFurtherResult(hill, [hill], true),
    'hill 2',
    'whatever was written on it for something else',
  );
});
