import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  explicitSavedVideoRequest,
  requestedPrompt,
  statedVideoParameters,
  wantsSavedConfiguration,
} from './generation-wishes.ts';

test('a request says some settings by itself', () => {
  const cases: [text: string, stated: object][] = [
    ['生成 1280x720 的视频，每段 8 秒，20 步', { width: 1280, height: 720, duration: 8, steps: 20 }],
    ['单次固定生成 4.5s', { duration: 4.5 }],
    ['总共 30 秒的视频', {}],
    ['每段都要好看。8 秒', {}],
    ['编号 12345x678', {}],
  ];
  for (const [text, stated] of cases) assert.deepEqual(statedVideoParameters(text), stated, text);
  const request = '画一只红色的船\n\n[生成模型路由]\nimage：a';
  assert.equal(requestedPrompt('image', request), '画一只红色的船');
  assert.equal(requestedPrompt('audio', '朗读“今天下雨”'), '今天下雨');
  assert.equal(requestedPrompt('audio', '给这段视频配音'), undefined);
});

test('only who says so gets a film without a question', () => {
  const own = { sourceNodeId: 'video-1' };
  const cases: [text: string, saved: object | undefined, isWanted: boolean][] = [
    ['请用现有视频节点 video-1 的已保存配置生成一次视频。', own, true],
    [
      '用视频节点 video-1 的现有参数生成视频，1280x720，20步',
      { ...own, width: 1280, height: 720, steps: 20 },
      true,
    ],
    ['请直接调用一次 video.generate，sourceNodeId=video-1，沿用节点的已保存配置', own, true],
    ['用视频节点 video-1 的已保存配置生成视频，再配上音乐', undefined, false],
    ['用视频节点 video/1 的已保存配置生成视频', undefined, false],
    ['按当前配置直接生成视频', undefined, true],
    ['Make the film with its current settings', undefined, true],
    ['不要按当前配置生成视频', undefined, false],
    ['生成一段船航行的视频', undefined, false],
    ['当前配置是什么？', undefined, false],
  ];
  for (const [text, saved, isWanted] of cases) {
    assert.deepEqual(explicitSavedVideoRequest(text), saved, text);
    assert.equal(wantsSavedConfiguration(text), isWanted, text);
  }
});
