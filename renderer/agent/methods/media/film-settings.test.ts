/*
 * Runs one video card through the whole round trip: its settings are listed, an answer is written
 * from edited values, read back, and turned into parameters for the call. Each control stands for
 * one way in which a setting is shown or left out. Answers that are more than a plain yes with
 * valid values have to come back as undefined.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Translate, translateText } from '../../../i18n/translate.ts';
import { answerWithSettings, settingsInAnswer } from '../../controller/question-settings.ts';
import { filmSettings, paramsWithSettings } from './film-settings.ts';
import type { ConfirmedCard } from './generation-confirmation.ts';

const t: Translate = (text, values) => translateText('zh', text, values);
const YES = '确认生成';
/**
 * The engine comes from the configuration and the tail needs loop to be true, so neither is
 * expected among the settings. The rate has three values, 12, 24 and 36, and becomes a choice; the
 * width would have 29 and stays text.
 */
const controls = [
  { id: 'prompt', label: '提示词', type: 'string', nodeField: 'prompt' },
  { id: 'duration', label: '时长', type: 'integer', minimum: 1, maximum: 10 },
  {
    id: 'ratio',
    label: '比例',
    type: 'string',
    choices: ['16x9', '9x16'].map((value) => ({ value, label: value.replace('x', ':') })),
  },
  { id: 'loop', label: '循环', type: 'boolean' },
  { id: 'width', label: '宽度', type: 'integer', minimum: 256, maximum: 2048, step: 64 },
  { id: 'rate', label: '帧率', type: 'number', minimum: 12, maximum: 36, step: 12 },
  { id: 'engine', label: '引擎', type: 'string', valueSource: 'configuration' },
  { id: 'tail', label: '尾帧', type: 'integer', when: { key: 'loop', value: true } },
];
const value = { duration: 5, ratio: '16x9', loop: false, width: 512, rate: 24, engine: 'x', tail: 3 };
const card = {
  node: { id: 'film', type: 'video', data: { prompt: 'a boat' } },
  configuration: { controls, value },
} as unknown as ConfirmedCard;

test('what is changed of a film before it is made goes into the call that makes it', () => {
  const settings = filmSettings(card, t);
  assert.deepEqual(
    settings.map(({ key, value: shown, hint }) => [key, shown, hint?.type]),
    [
      ['prompt', 'a boat', 'string'],
      ['duration', '5', 'range'],
      ['ratio', '16:9', 'enum'],
      ['loop', '关', 'enum'],
      ['width', '512', 'string'],
      ['rate', '24', 'enum'],
    ],
  );
  // The seed is no setting of the card; it has to survive the merge.
  const params = { prompt: 'a boat', parameters: { seed: 7 } };
  const call = (answer: string) => {
    const edits = settingsInAnswer(answer, YES, settings);
    return edits && paramsWithSettings(params, edits, card, t);
  };
  // The second line of the prompt looks like a setting for the duration, yet has to remain prompt.
  // The width is given as it was, so it must not appear in the call.
  const edits = { prompt: 'a boat\n时长：none', duration: '8', ratio: '9:16', loop: '开', width: '512' };
  assert.deepEqual(call(answerWithSettings(YES, settings, edits)), {
    prompt: 'a boat\n时长：none',
    parameters: { seed: 7, duration: 8, ratio: '9x16', loop: true },
  });
  // A bare yes leaves the parameters as they were.
  assert.deepEqual(call(YES), params);
  // The model hears of all others.
  for (const other of [
    '改成 8 秒',
    `${YES}，但是快一点`,
    `${YES}\n快一点`,
    `${YES}\n时长：80`,
    `${YES}\n宽度：500`,
  ]) {
    assert.equal(call(other), undefined, other);
  }
});
