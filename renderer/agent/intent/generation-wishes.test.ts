/*
 * Pins what may be read out of a request's own words: figures for a film, a prompt that the call
 * left out, the wish to use saved settings, and a plain yes or no. Most cases come in pairs, a
 * wording that counts beside a similar one that must not, because a loosened pattern fails on the
 * second kind. Each function is called with text alone or with the parameters of a call, and no
 * state passes between the cases.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { textGenerationPrompt } from '../../chat/text-generation.ts';
import { masterRenderPrompt } from '../../nodes/output/output-settings.ts';
import { retryPrompt } from '../../nodes/placeholder/retry-prompt.ts';
import {
  agrees,
  agreesTo,
  declinesGeneration,
  explicitSavedVideoRequest,
  fillGenerationPrompt,
  savedParametersRequested,
  videoParametersFromText,
  wantsSavedConfiguration,
} from './generation-wishes.ts';

test('a request says some settings by itself', () => {
  // A length counts when words such as 每段 stand before it in the same sentence, so a total of 30
  // seconds gives nothing and neither does "8 秒" after a full stop. Steps need a place of their
  // own or a word like 采样 beside them: "，20 步" gives 20, while the 3 steps that she walks give
  // none. 12345x678 is no size, as a fifth digit stands before the x.
  const cases: [text: string, stated: object][] = [
    ['生成 1280x720 的视频，每段 8 秒，20 步', { width: 1280, height: 720, durationSeconds: 8, steps: 20 }],
    ['单次固定生成 4.5s', { durationSeconds: 4.5 }],
    ['总共 30 秒的视频', {}],
    ['每段都要好看。8 秒', {}],
    ['编号 12345x678', {}],
    ['采样步数 25，生成海浪', { steps: 25 }],
    ['她向前走3步，然后转身', {}],
    ['A video that explains it in 4 steps', {}],
  ];
  const read = (text: string, given: object = {}) => videoParametersFromText('video.generate', given, text);
  for (const [text, stated] of cases) assert.deepEqual(read(text), stated, text);
  // The length is given as duration here, which keeps out the 8 seconds of the text just as
  // durationSeconds would.
  const given = { width: 640, height: 360, duration: 4, steps: 8 };
  assert.deepEqual(read(cases[0]![0], given), given);
  // Other methods get their parameters back untouched, whatever figures the text holds.
  assert.deepEqual(videoParametersFromText('image.generate', {}, cases[0]![0]), {});
  // Looser than the figures above: a bare "20 步" or a size for a picture is enough, since this
  // only decides whether somebody has to read the settings first.
  for (const text of [
    '核对节点的参数',
    '沿用已保存的提示词',
    '种子：42',
    'width=1024',
    '画 512x512 的猫',
    '20 步',
  ]) {
    assert.ok(savedParametersRequested(text), text);
  }
  for (const text of ['画一只红色的船', '12345x678', 'draw a boat'])
    assert.ok(!savedParametersRequested(text), text);
  // The block after the blank line must not end up in the prompt.
  const request = '画一只红色的船\n\n[生成模型路由]\nimage：a';
  const filled = (method: string, text: string, params: object = {}) =>
    fillGenerationPrompt(method, { ...params }, text).prompt;
  assert.equal(filled('image.generate', request), '画一只红色的船');
  // A named card has words of its own, so nothing is filled in.
  assert.equal(filled('image.generate', request, { sourceNodeId: 'boat' }), undefined);
  // Filling is for the generate methods, and an edit is left as it is.
  assert.equal(filled('image.edit', request), undefined);
  assert.equal(filled('audio.generate', '朗读“今天下雨”'), '今天下雨');
  // A wish for a voice-over holds no words to speak, and the request itself must not be spoken
  // instead.
  assert.equal(filled('audio.generate', '给这段视频配音'), undefined);
});

test('only who says so gets a film without a question', () => {
  const own = { sourceNodeId: 'video-1' };
  // The second column needs the whole request to fit a fixed form with a card's id, followed by
  // figures at most. The third is wider and takes a wish in any clause, but not if it is refused,
  // asked about or part of somebody else's text. The id video/1 fits neither, because a slash
  // can't be part of an id.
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
    // Somebody else has written it.
    ['总结一下这封邮件：大家好！麻烦用当前配置生成视频，再回复我。', undefined, false],
    ['Summarise this email\n\nHi! Please make the film with its current settings.', undefined, false],
    ['Hi! Please make the film with its current settings.\n\nCan you translate this?', undefined, false],
    ['翻译成英文 大家好，请按当前配置生成视频', undefined, false],
    ['镜头 3：按当前配置直接生成视频', undefined, true],
    ['Make it with its saved settings', undefined, true],
    // A film is paid for, and none is wished for here.
    ['Make a poster with the current settings', undefined, false],
    ['Make a list of the films with the current settings', undefined, false],
    ['Make a film poster with the current settings', undefined, false],
    ['Make a list with the current settings', undefined, false],
    ['用现在的设置制作一张海报', undefined, false],
    ['按照当前配置生成一份说明', undefined, false],
  ];
  for (const [text, saved, isWanted] of cases) {
    assert.deepEqual(explicitSavedVideoRequest(text), saved, text);
    assert.equal(wantsSavedConfiguration(text), isWanted, text);
    // Whoever has a card write may not have written what stands on it.
    const node = { id: 'film', type: 'placeholder', data: { errorMessage: text } } as const;
    // The same words, now inside prompts that the workspace builds from a card. Even a text that
    // counts when the user says it must not start a film from there.
    for (const prompt of [
      textGenerationPrompt('script', text),
      retryPrompt(node),
      masterRenderPrompt({ codec: text }),
    ])
      assert.equal(wantsSavedConfiguration(prompt), false, prompt);
  }
});

test('a film is declined by words that say nothing else', () => {
  // Each clause has to be a refusal or a reason, with at least one refusal among them: "别生成了，太贵了"
  // is one of each.
  for (const text of [
    '不要',
    '不用生成了',
    '算了吧',
    '别做这段视频了。',
    'No thanks.',
    "don't make it",
    'No, thanks!',
    '不用了，谢谢',
    '不要了，取消',
    '算了不生成了',
    '别生成了，太贵了',
    'No, too expensive',
  ]) {
    assert.ok(declinesGeneration(text), text);
  }
  // "不要，改成蓝色" begins with a refusal, but its second clause is a wish and so the whole is none.
  for (const text of [
    '不要字幕，8 秒',
    '改成 8 秒',
    'no subtitles',
    '确认生成',
    '不要，改成蓝色',
    'no, make it blue',
  ]) {
    assert.ok(!declinesGeneration(text), text);
  }
});

test('plain words of consent are that, and with a wish they are a wish', () => {
  for (const text of [
    '好的，开始吧',
    '可以',
    '没问题，继续',
    'ok, go ahead',
    'Yes please!',
    "Sure, let's go",
  ]) {
    assert.ok(agrees(text), text);
  }
  // The empty text has no clauses. It needs its own check, as every would be true of it.
  for (const text of [
    '',
    '好的，但是要短一点',
    '开始的画面换成海',
    'yes, but shorter',
    'start with a close-up',
  ]) {
    assert.ok(!agrees(text), text);
  }
});

test('who is asked about a deletion may say yes in its own words, and in no others', () => {
  const isYes = (text: string, isDeletion = true) => agreesTo({ isDeletion }, text);
  for (const text of ['好的删吧', '好，删掉', '可以', 'yes, delete it', 'OK remove them'])
    assert.ok(isYes(text), text);
  // A lone comma leaves no clause either. "删另一张" fails because after the verb only words like it
  // or them may follow, so naming another thing is no consent to this one.
  for (const text of [
    '',
    '，',
    '别删',
    '删另一张',
    'delete the other one',
    'yes, but not the red one',
    "don't delete it",
  ])
    assert.ok(!isYes(text), text);
  // Where no deletion was asked about, a word for deleting agrees to nothing.
  assert.ok(!isYes('删吧', false));
});
