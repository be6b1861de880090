import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { nameOfResult } from './result-name.ts';

test('a result is called as its card, or by the words that it was made from', () => {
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
  ];
  for (const [type, data, name] of cases) assert.equal(nameOfResult({ type, data } as CanvasNode), name);
});
