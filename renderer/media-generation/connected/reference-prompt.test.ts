import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { composeImageReferencePrompt } from './reference-prompt.ts';

const compose = (imageReferenceDraft: object, prompt = ' By the sea ', operation = 'generate') =>
  composeImageReferencePrompt({
    id: 'n',
    type: 'image',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: { prompt, imageReferenceDraft, operation },
  });

test('a picture that serves twice keeps its number, and chosen names are told', async () => {
  assert.equal(await compose({ original: 'asset:a', layout: 'asset:b' }), undefined);
  const poseLibraryId = 'walk-1@x';
  const made = await compose({ original: 'asset:a', pose: 'asset:b', layout: 'asset:b', poseLibraryId });
  assert.deepEqual(
    made!.references.map(({ assetId, title }) => [assetId, title]),
    [
      ['asset:a', '原图'],
      ['asset:b', '姿势参考'],
    ],
  );
  const [own, base, pose, layout, end] = String(dataOf(made!.node).prompt).split('\n');
  assert.deepEqual([own, end], ['By the sea', '只输出一张完整成图。']);
  assert.match(base!, /^参考图 1 .*其他人物。保留原有服装和配饰。$/);
  assert.match(pose!, /^参考图 2 .*「行走 · 斜侧」/);
  assert.match(layout!, /^参考图 2 是空间示意图/);
});

test('a tool that changes the new picture does not dress the old one again', async () => {
  const draft = { original: 'asset:a', clothing: 'asset:c' };
  assert.equal(await compose(draft, 'a blue sky', 'edit'), undefined);
});

test('clothes without a picture of the person are described for themselves', async () => {
  const { node } = (await compose({ clothing: 'asset:c', clothingLibraryId: 'PTY-0001' }, ''))!;
  const [clothes, redressed, end] = String(dataOf(node).prompt).split('\n');
  assert.match(clothes!, /^参考图 1 .*「红色礼服裙」.*以正文或款名明确指定的内容为准。$/);
  assert.match(redressed!, /^按最终姿势重新绘制服装/);
  assert.equal(end, '只输出一张完整成图。');
});
