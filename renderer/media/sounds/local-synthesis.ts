// Makes sounds from their description without any model: rain, wind, fire and water from shaped noise, blows from the short
// sounds that drawings use. The same words, length and seed give the same sound.
import type { DrawingCueKind } from '../../../config/contracts/drawing/drawing-scene.ts';
import { DRAWING_SOUND_RATE, drawingSoundPcm } from '../../../config/contracts/drawing/drawingSound.ts';
import { nextNoise } from '../../../config/contracts/drawing/noise.ts';
import { defaultDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import type { SoundChannel } from './sound-effect.ts';

/**
 * Textures fill their whole segment with shaped noise; impacts are short cues, repeated, with an
 * optional second cue layered on.
 */
type Texture = 'rain' | 'wind' | 'fire' | 'water';
type Source =
  { readonly texture: Texture } | { readonly impact: DrawingCueKind; readonly layer?: DrawingCueKind };

interface SoundSegment {
  readonly sources: readonly Source[];
  readonly strength: number;
  readonly isFast: boolean;
  readonly repeats: number;
}

type Draw = () => number;

/**
 * Every pattern needs its g flag, as matchAll throws without it. Sources are told apart by object,
 * so a door and footsteps in one segment are both heard although their cues are the same.
 */
export const SOUND_EFFECT_TEXTURES: readonly (readonly [words: RegExp, source: Source])[] = [
  [/暴雨|细雨|下雨|雨声|雨滴|雨点|雨中|rain/gi, { texture: 'rain' }],
  [/风声|阵风|风吹|狂风|呼啸|whoosh|wind/gi, { texture: 'wind' }],
  [/燃烧|火焰|篝火|噼啪|fire|crackl/gi, { texture: 'fire' }],
  [/流水|水声|海浪|浪声|水流|溪水|water|wave/gi, { texture: 'water' }],
  [/门锁|关门|开门|铁门|木门|door/gi, { impact: 'land', layer: 'scrape' }],
  [/脚步|踩踏|footsteps?/gi, { impact: 'land', layer: 'scrape' }],
  [/金属碰撞|金属敲击|金属声|撞击|敲击|metal|impact|knock/gi, { impact: 'chime', layer: 'land' }],
  [/爆炸|爆发|爆裂|雷声|雷鸣|explosi|thunder|boom/gi, { impact: 'burst' }],
  [/摩擦|刮擦|划过|scrap/gi, { impact: 'scrape' }],
  [/火花|电流|电击|spark|zap/gi, { impact: 'spark' }],
  [/跃动|跳起|jump/gi, { impact: 'jump' }],
  [/落地|坠落|land/gi, { impact: 'land' }],
  [/钟声|铃声|铃音|响铃|提示音|chime|bell/gi, { impact: 'chime' }],
];

const BREAKS = /，|,|；|;|。|然后|接着|随后|then/i;
const COUNT = /([1-8一两二三四五六七八])\s*(?:次|下|声|步|遍|times?)/i;
const NUMBERS = `一二三四五六七八`;
/**
 * Kept out of NUMBERS, where a digit's value is its position plus one.
 */
const TWO = `两`;
const STEPS = /脚步|footstep/i;
const SOFT = /轻声|轻轻|柔和|细雨|微弱|quiet|soft/i;
const LOUD = /重重|猛烈|响亮|剧烈|狂风|暴雨|loud|heavy/i;
const FAST = /急促|快速|奔跑|fast|rapid/i;
const MAX_SEGMENTS = 12;
const UNKNOWN_SOUNDS =
  '本机合成支持雨、风、火、水、门声、脚步、撞击、爆炸和铃音等。复杂场景可选择已配置的云端模型。';

/**
 * Cuts the description into segments that follow each other. '雨声，然后关门三下' gives '雨声', an empty
 * piece and '关门三下'; the empty one names no sound and takes up no time.
 */
export function parseSoundEffectDescription(description: string): SoundSegment[] {
  return description.split(BREAKS).flatMap((text): SoundSegment[] => {
    const found = SOUND_EFFECT_TEXTURES.flatMap(([words, source]) =>
      [...text.matchAll(words)].map(({ index }) => ({ index, source })),
    ).toSorted((one, other) => one.index - other.index);
    if (found.length === 0) return [];
    // A source named twice is used once. Soft words win over loud ones, and steps without a count
    // make four.
    return [
      {
        sources: [...new Set(found.map(({ source }) => source))],
        strength: SOFT.test(text) ? 0.44 : LOUD.test(text) ? 0.95 : 0.72,
        isFast: FAST.test(text),
        repeats: countIn(text) ?? (STEPS.test(text) ? 4 : 1),
      },
    ];
  });
}

function countIn(text: string): number | undefined {
  const count = COUNT.exec(text)?.[1];
  if (!count) return undefined;
  // Number('三') is NaN, so its place in NUMBERS decides: index 2 gives 3.
  return count === TWO ? 2 : Number(count) || NUMBERS.indexOf(count) + 1;
}

export function synthesizeLocalSoundEffect(description: string, seconds: number, seed: number): SoundChannel {
  const segments = parseSoundEffectDescription(description).slice(0, MAX_SEGMENTS);
  if (segments.length === 0) throw new Error(UNKNOWN_SOUNDS);
  const output = new Float32Array(Math.round(seconds * DRAWING_SOUND_RATE));
  let state = seed >>> 0;
  // All segments share this one state, so an extra draw anywhere changes everything that comes
  // after it.
  const draw: Draw = () => {
    state = nextNoise(state);
    return state / 2 ** 32;
  };
  segments.forEach((segment, index) => {
    // A segment ends by the same formula by which the next begins, so rounding leaves no gap: 101
    // samples in two segments give 0 to 50 and 50 to 101.
    const from = Math.floor((index * output.length) / segments.length);
    const to = Math.floor(((index + 1) * output.length) / segments.length);
    // Sources of one segment are added over the same stretch, not played in turn.
    for (const source of segment.sources) {
      if ('texture' in source) addSoundTexture(output, source.texture, from, to, segment.strength, draw);
      else addImpacts(output, source, from, to, segment, draw);
    }
  });
  return output;
}

function addSoundTexture(
  output: SoundChannel,
  texture: Texture,
  from: number,
  to: number,
  strength: number,
  draw: Draw,
): void {
  const slow = texture === 'wind' ? 0.012 : 0.065;
  let [low, middle, crackle] = [0, 0, 0];
  for (let at = from; at < to; at += 1) {
    const noise = 2 * draw() - 1;
    // Moves a small part of the way towards each new noise value, which keeps the low tones. Wind
    // has the smaller step and so sounds deeper.
    low += (noise - low) * slow;
    middle += (noise - middle) * 0.28;
    const t = (at - from) / DRAWING_SOUND_RATE;
    // Rises over 0.12 seconds and falls over the last 0.16, so that a segment begins and ends
    // without a click. After 0.06 seconds it stands at 0.5.
    const envelope = Math.min(1, t / 0.12, (to - at) / (0.16 * DRAWING_SOUND_RATE));
    let signal: number;
    // Taking the low part away leaves the hiss; about two samples in a thousand add a drop.
    if (texture === 'rain') signal = 0.27 * (noise - low) + (draw() > 0.998 ? 0.35 * noise : 0);
    else if (texture === 'wind') signal = 1.35 * low * (0.65 + 0.3 * Math.sin(2.6 * t));
    else if (texture === 'water') {
      signal = 0.65 * middle * (0.7 + 0.28 * Math.sin(4.9 * t + 0.35 * Math.sin(3 * t)));
    } else {
      // A crackle starts rarely and loses 6% with each sample, so it is down to half after about
      // eleven.
      crackle = draw() > 0.9986 ? 0.63 * noise : crackle * 0.94;
      signal = 0.52 * low + crackle;
    }
    output[at]! += strength * envelope * signal;
  }
}

function addImpacts(
  output: SoundChannel,
  { impact, layer }: Extract<Source, { impact: DrawingCueKind }>,
  from: number,
  to: number,
  { strength, isFast, repeats }: SoundSegment,
  draw: Draw,
): void {
  const cue = cueSound(impact, layer);
  // Blows keep their usual distance unless the segment is too short: three in three seconds come
  // 0.47 seconds apart, eight in two seconds 0.25.
  const spacing = Math.min(DRAWING_SOUND_RATE * (isFast ? 0.21 : 0.47), (to - from) / repeats);
  for (let repeat = 0; repeat < repeats; repeat += 1) {
    const start = Math.floor(from + repeat * spacing + 0.018 * DRAWING_SOUND_RATE * draw());
    // Reading the cue at 0.86 to 1.14 times its speed changes pitch and length a little, so
    // repeats do not sound like copies.
    const rate = 0.86 + 0.28 * draw();
    const loudness = strength * (0.83 + 0.22 * draw());
    // Stops at the segment's end, so a late blow is cut off and does not run into the next sound.
    for (let at = 0; start + at < to && at * rate < cue.length; at += 1) {
      output[start + at]! += loudness * cue[Math.floor(at * rate)]!;
    }
  }
}

function cueSound(impact: DrawingCueKind, layer: DrawingCueKind | undefined): Float32Array {
  // The layer comes 25 ms after the impact and much quieter.
  const cues = [
    { kind: impact, time: 0, gain: 1 },
    ...(layer ? [{ kind: layer, time: 0.025, gain: 0.39 }] : []),
  ];
  return drawingSoundPcm({ ...defaultDrawingScene(), duration: 0.4, fps: 30, cues })!;
}
