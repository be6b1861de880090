import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FIGURE_JOINTS, jointsOfPose } from './human-figure.ts';
import {
  clothingEntries,
  imageReferenceMatches,
  loadImageReferenceCatalog,
  poseEntries,
} from './reference-library.ts';

const garments = (...codes: string[]) => ({
  commit: 'a'.repeat(40),
  realistic: codes.map((code) => [code, '水着', 'red silk party long dress hat'] as const),
  anime: [],
});

test('the libraries load whole, or say what is wrong with them', async () => {
  const [poses, clothes] = [
    await loadImageReferenceCatalog('pose'),
    await loadImageReferenceCatalog('clothing'),
  ];
  assert.equal(new Set([...poses, ...clothes].map(({ id }) => id)).size, poses.length + clothes.length);
  assert.throws(() => poseEntries({ joints: ['pelvis'], clips: {}, poses: [] }), {
    message: '姿势参考库骨架定义不匹配。',
  });
  assert.throws(() => clothingEntries(garments('SPR-0001', 'abc-1234')), { message: '服装参考库条目无效。' });
  const [foreign] = clothingEntries(garments('SUM-9999'), 'https://pictures.test/');
  assert.partialDeepStrictEqual(foreign, {
    name: 'red silk party long dress',
    category: '泳装',
    collection: '写实',
    thumbnail: `https://pictures.test/${'a'.repeat(40)}/assets/thumbs/SUM-9999.webp`,
  });
});

test('a Chinese word finds what is described in English', () => {
  const [entry] = clothingEntries(garments('SUM-9999'));
  const finds = (query: string) => imageReferenceMatches(entry!, query);
  assert.deepEqual(['', '裙', '泳装 RED', '裙 knit', '针织'].map(finds), [true, true, true, false, false]);
});

test('a figure stands, raises its hands and lies down', () => {
  const place = (pose: string, joint: string) => jointsOfPose(pose)[FIGURE_JOINTS.indexOf(joint)]!;
  const down = (pose: string, joint: string) => place(pose, joint)[2];
  assert.ok(
    down('stand', 'head') < down('stand', 'leftWrist') &&
      down('stand', 'leftWrist') < down('stand', 'leftAnkle'),
  );
  assert.ok(down('hands_up', 'leftWrist') < down('hands_up', 'head'));
  assert.ok(Math.abs(down('lie', 'head') - down('lie', 'leftAnkle')) < 0.2);
  assert.ok(place('sit', 'leftKnee')[1] < -0.3, 'the knees are in front');
  const [left, right] = [place('tpose', 'leftWrist'), place('tpose', 'rightWrist')];
  assert.ok(left[0] > 0.5 && Math.abs(left[0] + right[0]) < 1e-9);
});
