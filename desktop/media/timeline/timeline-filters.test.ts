/*
 * Compares the ffmpeg filter texts that speeds, effects and transitions turn into, without running
 * ffmpeg. Decimals and signs count as much as values, since the texts are what ffmpeg parses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { joinFilters } from './main-track.ts';
import { audioTempoFilters } from './source-cut.ts';
import { VIDEO_EFFECTS, videoEffectFilter } from './video-effects.ts';

test('a speed takes as many steps as ffmpeg needs', () => {
  // The steps multiply to the speed: 0.5 × 0.5 × 0.5 × 0.8 = 0.1, and 2 four times × 1.25 = 20.
  const cases: [speed: number, filters: string[]][] = [
    [1, ['atempo=1.000000']],
    [4, ['atempo=2', 'atempo=2.000000']],
    [0.1, ['atempo=0.5', 'atempo=0.5', 'atempo=0.5', 'atempo=0.800000']],
    [20, ['atempo=2', 'atempo=2', 'atempo=2', 'atempo=2', 'atempo=1.250000']],
  ];
  for (const [speed, filters] of cases) assert.deepEqual(audioTempoFilters(speed), filters);
  assert.deepEqual(audioTempoFilters(1, true), ['areverse', 'atempo=1.000000']);
});

test('effects with an amount are as strong as it says', () => {
  // An amount of 200 counts as 100, and -150 as -100. The name "constructor" must not find
  // anything that objects inherit.
  const cases: [effect: unknown, filter: string | undefined][] = [
    [{ type: 'temperature', amount: 50 }, 'colorbalance=rs=0.0400:bs=-0.0288'],
    [{ type: 'temperature', amount: 200 }, 'colorbalance=rs=0.0800:bs=-0.0576'],
    [{ type: 'temperature', amount: 0 }, 'colorbalance=rs=0.0000:bs=0.0000'],
    [{ type: 'temperature' }, VIDEO_EFFECTS.get('temperature')],
    [{ type: 'tint', amount: -150 }, 'colorbalance=gs=-0.0667'],
    [{ type: 'constructor' }, undefined],
    ['blur', undefined],
  ];
  for (const [effect, filter] of cases) assert.equal(videoEffectFilter(effect), filter);
});

test('a transition is as long as both of its clips allow', () => {
  // The offset is the first length less the duration: 10 - 0.45 = 9.55.
  const join = (transition: string, ...lengths: number[]) =>
    joinFilters([transition, 'cut'], lengths).filters.find((filter) => filter.includes('xfade'));
  assert.match(join('crossfade', 0.1, 0.1)!, /transition=fade:duration=0\.080:offset=0\.020/);
  assert.match(join('dip_black', 10, 4)!, /transition=fadeblack:duration=0\.450:offset=9\.550/);
});
