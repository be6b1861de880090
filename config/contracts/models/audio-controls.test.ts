/*
 * Pins down how a declaration of audio settings is brought to its normal form or refused, which
 * values its controls take, and what a request is told when it doesn't fit. The last test sends
 * its declaration through `validateAudioCapabilities` first, so the checks of a request work on
 * the same normal form that the first test compares.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  audioControlInputIssue,
  audioControlResetPatch,
  validateAudioCapabilities,
} from './audio-controls.ts';
import { audioControlValueValid } from './declared-controls.ts';

const control = (changes: object) => ({ controls: [{ key: 'steps', label: 'Steps', ...changes }] });
const steps = { type: 'number', minimum: 1, maximum: 9 };

test('a declaration comes back in its normal form', () => {
  const options = [{ value: 'calm', label: '平静' }];
  const given = {
    controls: [
      { default: 'calm', options, type: 'select', label: 'Mood', key: 'mood', maxLength: 7 },
      { type: 'boolean', key: 'on', label: 'On', default: true },
    ],
    speed: { step: 1, maximum: 2, minimum: 1 },
    pitch: false,
  };
  // Compared as text, since `deepEqual` doesn't look at the order of members. The select loses its
  // `maxLength`, which belongs to the form of a text control.
  assert.equal(
    JSON.stringify(validateAudioCapabilities(given)),
    JSON.stringify({
      speed: { minimum: 1, maximum: 2, step: 1 },
      pitch: false,
      controls: [
        { key: 'mood', label: 'Mood', type: 'select', options, default: 'calm' },
        { key: 'on', label: 'On', type: 'boolean', default: true },
      ],
    }),
  );
});

test('a declaration with a fault is refused whole', () => {
  // Some of these hinge on one number: a range from 1 to 1 leaves no room for a step of 1, a text
  // may have 4096 characters at most, and 17 controls are one too many. The `when` fails because
  // no control `on` is declared beside it.
  const refused: unknown[] = [
    null,
    [],
    { speed: true },
    { speed: { minimum: 0, maximum: 2 } },
    { pitch: { minimum: 1, maximum: 1, step: 1 } },
    { emotion: { options: [] } },
    { volume: false },
    control({ type: 'number', minimum: 1 }),
    control({ ...steps, integer: true, minimum: 0.5 }),
    control({ ...steps, default: 10 }),
    control({ ...steps, label: 'Steps ' }),
    control({ ...steps, key: 'emotion' }),
    control({ ...steps, when: { key: 'on', value: true } }),
    control({ type: 'text', maxLength: 4097 }),
    control({ type: 'select', integer: true, options: [{ value: 'a', label: 'a' }] }),
    { controls: [...control(steps).controls, ...control(steps).controls] },
    { controls: Array.from({ length: 17 }, (_, index) => ({ ...steps, label: 'a', key: `k${index}` })) },
  ];
  for (const declaration of refused) {
    assert.throws(
      () => validateAudioCapabilities(declaration),
      /^Error: AUDIO_CONTROL_CAPABILITIES_INVALID$/,
    );
  }
});

test('a value lies on the grid of its control as far as decimal fractions can tell', () => {
  const fraction = { ...steps, key: 'a', label: 'a', type: 'number', minimum: 0, step: 0.1 } as const;
  const text = { key: 'a', label: 'a', type: 'text', maxLength: 9 } as const;
  // 0.1 + 0.2 gives 0.30000000000000004, which still counts as the third step from 0; 0.35 lies
  // between two steps, and the text '1' isn't turned into a number.
  assert.deepEqual(
    [0.1 + 0.2, 0.35, '1'].map((value) => audioControlValueValid(fraction, value)),
    [true, false, false],
  );
  assert.deepEqual(
    ['a\tb\n', 'a\u000bb', 'x'.repeat(10)].map((value) => audioControlValueValid(text, value)),
    [true, false, false],
  );
});

test('a request hears the first thing that its model does not support, and how to mend it', () => {
  const capabilities = validateAudioCapabilities({
    speed: { minimum: 1.2, maximum: 2 },
    duration: { minimum: 5, maximum: 60 },
    emotion: { options: [{ value: 'calm', label: '平静' }] },
    controls: [
      { key: 'guided', label: 'Guided', type: 'boolean', default: false },
      { key: 'scale', label: 'Scale', ...steps, when: { key: 'guided', value: true } },
    ],
  });
  // Both members are needed for an empty patch: a missing speed counts as 1, which is below 1.2,
  // and a missing duration is filled with 5.
  const good = { speed: 1.5, duration: 5 };
  // An issue and a patch need not go together: a neutral emotion or a missing duration may run,
  // yet the reset still changes it. `scale` counts only while `guided` is true, and that is false
  // by default.
  const cases: [settings: object, issue: RegExp | undefined, patch: object][] = [
    [good, undefined, {}],
    [{ ...good, speed: 3 }, /^语速不在/, { speed: 1.2 }],
    [{ ...good, pitch: 2 }, /^音高不在/, { pitch: 0 }],
    [{ ...good, emotion: 'angry' }, /不支持已选情绪/, { emotion: undefined }],
    [{ ...good, emotion: 'neutral' }, undefined, { emotion: undefined }],
    [{ speed: 1.5 }, undefined, { duration: 5 }],
    [{ ...good, audioControls: { scale: 3 } }, /不支持参数 scale 或其数值/, { audioControls: {} }],
    [{ ...good, audioControls: { guided: true, scale: 3 } }, undefined, {}],
    [
      { ...good, audioControls: { guided: true, scale: 10 } },
      /^参数 scale 不在当前模型支持的范围或步长内。$/,
      { audioControls: { guided: true } },
    ],
    [{ ...good, audioControls: { toString: 1 } }, /不支持参数 toString/, { audioControls: {} }],
  ];
  for (const [settings, issue, patch] of cases) {
    const found = audioControlInputIssue(settings, capabilities);
    if (issue) assert.match(found ?? '', issue);
    else assert.equal(found, undefined);
    assert.deepEqual(audioControlResetPatch(settings, capabilities), patch);
  }
  // Both are null because `??` passes over a null `controls`; with `audioControls` left out it
  // would come to undefined, which is well formed.
  assert.equal(audioControlInputIssue({ controls: null, audioControls: null }), '当前模型参数无效。');
});
