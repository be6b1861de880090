/*
 * Sends each request through the route decision and hands the resulting artifact to the direct
 * call, so both have to agree before a prompt comes out. The film test skips the routing and names
 * its artifact itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { directMediaCall } from './direct-media.ts';
import { decideAgentRoute } from './route-decision.ts';

test('only the words that describe a medium go straight to its model', () => {
  // An undefined prompt means that somebody has to read the request first. A closing full stop is
  // dropped from a picture but kept in spoken words, and a wish for the timeline is cut off
  // without spoiling the call.
  const cases: [request: string, prompt: string | undefined][] = [
    ['画一只红色的船', '一只红色的船'],
    ['请帮我画一只在雪地里奔跑的狐狸。', '一只在雪地里奔跑的狐狸'],
    ['Please draw a red boat', 'a red boat'],
    ['generate an image of a red boat on a lake.', 'an image of a red boat on a lake'],
    ['画一只红色的船，背景是日落的海面，水彩画', '一只红色的船，背景是日落的海面，水彩画'],
    ['画一头蓝色的鲸鱼，然后放到时间线', '一头蓝色的鲸鱼'],
    ['朗读：今天下雨，我们不出门。', '今天下雨，我们不出门。'],
    ['画一只红色的船，帮我写一句话', undefined],
    ['朗读“今天下雨，我们不出门。”', '今天下雨，我们不出门。'],
    ['read aloud "Dear Anna."', 'Dear Anna.'],
    ['画一只红色的船，不要调用其他工具', undefined],
    ['画一只红色的船然后放到画布左边', undefined],
    ['画一只和刚才一样的船', undefined],
    ['画三张红色的船', undefined],
    ['画一只1024x768的红色的船', undefined],
    ['画一张海报', undefined],
    ['Generate images of cats', undefined],
    ['Draw a red boat using the same model', undefined],
    ['Draw a hat on the snowman', undefined],
    ['Draw a parallel between Hamlet and Macbeth', undefined],
    ['Paint a picture of what life in Rome was like', undefined],
    ['画一个重点', undefined],
    ['朗读“今天下雨”，再配上音乐', undefined],
    ['用温柔的女声朗读“今天下雨”', undefined],
    ['生成一段船航行的视频', undefined],
  ];
  for (const [request, prompt] of cases) {
    const decision = decideAgentRoute({ userText: request });
    // The empty artifact matches no medium, so an unrouted request yields undefined.
    const artifact = decision.kind === 'owned-route' ? decision.route.artifact : '';
    assert.equal(directMediaCall(artifact, request)?.params.prompt, prompt, request);
  }
});

test('a film goes straight only from the card that is named, as it was saved', () => {
  const call = (request: string) => directMediaCall('video.generate', request)?.params;
  assert.deepEqual(call('请用现有视频节点 lake 的已保存配置生成一次视频。'), { sourceNodeId: 'lake' });
  // What follows the comma may hold figures and nothing else, so the music spoils the whole call.
  assert.equal(call('用视频节点 lake 的已保存配置生成视频，再配上音乐'), undefined);
});
