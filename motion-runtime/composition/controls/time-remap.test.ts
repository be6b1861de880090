/*
 * Runs batches of control commands on a document with one card inside a root, and checks the
 * remap, timing and tracks that the card is left with. Each call of the helper builds a new
 * document, so no case sees the changes of another, while commands within a batch build on one
 * another. The composition stands at three seconds throughout, which is the moment a command
 * without a time of its own refers to. The last test leaves documents aside and reads tables from
 * plain text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MotionInstance } from '../../../config/contracts/motion/pro-document.ts';
import { defineComponent } from '../instances/define-component.ts';
import { field } from '../instances/parameter-fields.ts';
import { evaluateTimeRemap, type NumericKeyframe } from '../timing/time-remap.ts';
import { applyControlCommands } from './control-commands.ts';
import { commandContext, createInstances } from './control-instances.ts';
import { parseControlTable } from './control-table.ts';
import { completeDocument } from './saved-instances.ts';

/**
 * The path of the card in the tree, under which the new document keeps its instance.
 */
const CARD = 'root/card';
const card = defineComponent({
  id: 'card',
  parameters: { size: field.number({ default: 1 }) },
  component: () => null,
});
/**
 * The card is seen from 1 to 5 seconds, and its own time is the composition's minus 1 plus 2. At 3
 * seconds it therefore stands at 4, the time of most keyframes added below.
 */
const component = defineComponent({
  id: 'root',
  parameters: { card: field.component({ component: card, timing: { start: 1, duration: 4, offset: 2 } }) },
  component: () => null,
});
const geometry = { width: 200, height: 100, fps: 10, duration: 8 };

/** The card after these commands, at three seconds of the composition: the card's own fourth. */
function changed(...batch: object[]): MotionInstance {
  const document = completeDocument({ component, geometry, controlValues: new Map() });
  const instances = createInstances(component, document, new Map(), 3);
  applyControlCommands(document, batch, commandContext(instances, CARD, 3));
  return document.instances[CARD]!;
}

const retime = (operation: string, more: object = {}) => ({ type: 'time-remap/retime', operation, ...more });
const remapOf = ({ timeRemap }: MotionInstance) => timeRemap as { keyframes: NumericKeyframe[] } | undefined;
const pairs = (instance: MotionInstance) =>
  remapOf(instance)?.keyframes.map(({ time, value }) => [time, value]);

test('what is shown when: held, moved, stretched, slowed and put back', () => {
  // A batch, the pairs of time and value it should leave, and the timing if that changes too.
  // Undefined pairs mean that no remap is left.
  const cases: [object[], [number, number][] | undefined, MotionInstance['timing']?][] = [
    [
      [retime('ensure')],
      [
        [2, 2],
        [6, 6],
      ],
    ],
    [
      [retime('add')],
      [
        [2, 2],
        [4, 4],
        [6, 6],
      ],
    ],
    [
      [retime('add'), retime('speed', { percent: 50 })],
      [
        [2, 2],
        [4, 3],
        [6, 5],
      ],
    ],
    [
      [retime('move', { boundary: 'end' })],
      [
        [2, 2],
        [4, 6],
      ],
      { start: 1, duration: 2, offset: 2 },
    ],
    [
      [retime('move', { boundary: 'start' })],
      [
        [4, 2],
        [6, 6],
      ],
      { start: 3, duration: 2, offset: 4 },
    ],
    [
      [{ type: 'time-remap/stretch', factor: 2 }],
      [
        [2, 2],
        [10, 6],
      ],
      { start: 1, duration: 8, offset: 2 },
    ],
    [
      [{ type: 'keyframe/set', channel: 'time-remap', value: 2 }],
      [
        [2, 2],
        [4, 2],
        [6, 6],
      ],
    ],
    [[retime('ensure'), retime('reset')], undefined],
    [[retime('ensure'), { type: 'time-remap', remap: null }], undefined],
    [
      [
        {
          type: 'time-remap',
          remap: {
            keyframes: [
              { time: 5, value: 1 },
              { time: 0, value: 3 },
            ],
          },
        },
      ],
      [
        [0, 3],
        [5, 1],
      ],
    ],
  ];
  // A case that names no timing expects that of the definition, so commands that should leave the
  // timing alone are checked for it as well.
  for (const [batch, expected, timing = { start: 1, duration: 4, offset: 2 }] of cases) {
    const instance = changed(...batch);
    assert.deepEqual(pairs(instance), expected, JSON.stringify(batch));
    assert.deepEqual(instance.timing, timing, JSON.stringify(batch));
  }
  // The command names neither a keyframe nor a boundary, so there is no target to remove.
  assert.throws(() => changed(retime('remove')), /控件变速关键帧已不存在/);
  assert.throws(() => changed({ type: 'time-remap/stretch', factor: 0 }), /控件时长倍率无效/);
});

test('a curve stays as it was when a keyframe is put into it, and again into a part', () => {
  const curve = [retime('ensure'), retime('easing', { easing: 'smooth' })];
  const whole = remapOf(changed(...curve));
  // The times of the composition 3, 3.5 and 2 are 4, 4.5 and 3 for the card. The first divides the
  // whole segment, and the others divide its later and its earlier part again.
  const parts = remapOf(
    changed(...curve, retime('add'), retime('add', { time: 3.5 }), retime('add', { time: 2 })),
  );
  // The two ends and the three added keyframes.
  assert.equal(parts!.keyframes.length, 5);
  // Steps of a quarter add up without rounding. They also reach beyond the keyframes at 2 and 6,
  // where the two remaps have to agree as well.
  for (let time = 0; time <= 8; time += 0.25) {
    assert.ok(Math.abs(evaluateTimeRemap(whole, time) - evaluateTimeRemap(parts, time)) < 1e-9, `at ${time}`);
  }
});

test('a selection finds when, in the composition, a component stands at its keyframes', () => {
  const key = { parameter: 'size', value: 5 };
  const paste = {
    type: 'keyframes/selection',
    operation: 'paste',
    time: 2,
    keyframes: [{ ...key, offset: 0.5 }],
  };
  // Pasted at 2 with an offset of 0.5, the keyframe belongs at 2.5 in the composition, which is
  // 3.5 for the card.
  const { keyframes } = changed(paste).tracks.size!;
  assert.deepEqual(
    keyframes.map(({ time }) => time),
    [3.5],
  );
  // At half speed the remap runs from (2, 2) to (6, 4). The paste below lands at 3 in the
  // composition, so at 4 on the card's clock, where the content stands at 3.
  const slow = [retime('ensure'), retime('speed', { percent: 50 })];
  const slowed = changed(...slow, { ...paste, keyframes: [{ ...key, offset: 1 }] });
  assert.deepEqual(
    slowed.tracks.size!.keyframes.map(({ time }) => time),
    [3],
  );
});

test('tables are read as other programs write them', () => {
  // A line break of two characters ends a row, and the empty line after it makes none.
  assert.deepEqual(parseControlTable('a,b\r\n1,2\r\n\r\n', ','), [{ a: '1', b: '2' }]);
  // Within quotes, a doubled quote stands for one, and a line break belongs to the cell. The tab
  // at the end leaves an empty last cell.
  assert.deepEqual(parseControlTable('a\tb\n"x ""y""\n,"\t', '\t'), [{ a: 'x "y"\n,', b: '' }]);
  const refused: [string, string, RegExp][] = [
    ['a,a\n1,2', ',', /唯一的列名/],
    ['', ',', /唯一的列名/],
    ['a\n"1', ',', /未闭合的引号/],
    ['a;b', ';', /分隔符无效/],
    ['a'.repeat(250_001), ',', /表格内容/],
  ];
  for (const [text, delimiter, reason] of refused)
    assert.throws(() => parseControlTable(text, delimiter), reason);
});
