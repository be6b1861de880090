// The filters that correct the colours of a picture or video, and the look that is laid over them.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { filterPath, fixed, numberWithin } from './filter-text.ts';

/** A chain for "-vf", or a graph that ends in the label "[vout]". */
export type ColorPlan = { vf: string } | { filterComplex: string; mapVideo: '[vout]' };

/**
 * The fixed seed of "film" makes its noise repeat from one run to the next.
 */
export const COLOR_FILTERS = Object.freeze({
  warm: 'colorbalance=rs=.06:bs=-.04',
  cool: 'colorbalance=rs=-.04:bs=.06',
  cinematic: 'eq=contrast=1.12:saturation=.92:gamma=.96',
  vivid: 'eq=contrast=1.08:saturation=1.28',
  film: 'eq=contrast=1.06:saturation=.9,noise=alls=4:allf=t:all_seed=7',
});

/** The first one whose word stands in the name. */
const LOOKS: readonly (readonly [word: string, filter: string])[] = [
  ['warm', COLOR_FILTERS.warm],
  ['cool', COLOR_FILTERS.cool],
  ['cinematic', COLOR_FILTERS.cinematic],
  ['soft', 'eq=contrast=.94:saturation=.9:gamma=1.06'],
  ['vivid', COLOR_FILTERS.vivid],
  ['film', COLOR_FILTERS.film],
  ['04_natural_slide.cube', COLOR_FILTERS.film],
  ['bw', 'hue=s=0'],
];

/** What the filters take at most, where the sliders go further. */
const SOFTEST = -2;
const MOST_EXPOSURE = 3;

export function colorAdjustPlan(settings: JsonObject, lutPath?: string): ColorPlan {
  return withLook(correctionChain(settings, 'lut'), settings, lutPath);
}

/** A picture is never graded without a look; a video may be. */
export const withImageLook = (settings: JsonObject): JsonObject =>
  settings.colorStyle || settings.lutName ? settings : { ...settings, colorStyle: 'warm' };

/** Grades a picture and keeps its transparency: a whole graph, which ends in "[imageout]". */
export function colorAdjustImageGraph(settings: JsonObject, lutPath?: string): string {
  // In the colours of a picture, this filter would take red for brightness.
  const plan = withLook(correctionChain(settings, 'format=yuv444p,lut'), settings, lutPath);
  // The corrected colours must read "[imagecolor]" and end in a label, whichever form the plan
  // has: a chain gets labels around it, while a graph has its input renamed.
  const [grade, graded] =
    'vf' in plan
      ? [`[imagecolor]${plan.vf}[imagegraded]`, '[imagegraded]']
      : [plan.filterComplex.replace('[0:v]', () => '[imagecolor]'), plan.mapVideo];
  // Transparency is set aside before grading and put back at the end, since the filters between
  // work on colours without it.
  return [
    '[0:v]format=rgba,split=2[imagecolor][imagealpha]',
    '[imagealpha]alphaextract[originalalpha]',
    grade,
    `${graded}format=rgba[gradedrgba]`,
    '[gradedrgba][originalalpha]alphamerge[imageout]',
  ].join(';');
}

/** Points from black to white, which always rise. */
export function tonalCurve({ blacks, shadows, highlights, whites }: JsonObject): string {
  // Each slider moves its point by at most 0.2, as 100 / 500: shadows of 50 lift 0.25 to 0.35.
  const inner = [
    [0.08, blacks],
    [0.25, shadows],
    [0.75, highlights],
    [0.92, whites],
  ] as const;
  let previous = 0;
  const points = inner.map(([x, value]) => {
    const wanted = x + numberWithin(value, -100, 100) / 500;
    // Each point lies at least 0.001 above the one before. With blacks at 100 and shadows at -100,
    // the first is 0.28; the second would be 0.05 and is raised to 0.281. Without this the curve
    // could fall and turn tones around.
    previous = Math.max(previous + 0.001, Math.min(0.999, wanted));
    return [x, previous] as const;
  });
  return [[0, 0] as const, ...points, [1, 1] as const]
    .map(([x, y]) => `${fixed(x, 2)}/${fixed(y, 3)}`)
    .join(' ');
}

/**
 * Builds the corrections in a fixed order, which matters because each filter works on the result
 * of the one before. A slider at zero adds no filter.
 */
function correctionChain(settings: JsonObject, lumaFilter: string): string {
  const both = (key: string, scale = 1) => numberWithin(settings[key], -100, 100) / scale;
  const up = (key: string, scale = 1) => numberWithin(settings[key], 0, 100) / scale;
  const chain: string[] = [];
  const addWhen = (isWanted: unknown, ...filters: string[]) => {
    if (isWanted) chain.push(...filters);
  };

  const brightness = both('brightness', 100);
  const contrast = 1 + both('contrast', 100);
  const saturation = Math.max(0, 1 + both('saturation', 100));
  const glamour = up('glamour', 100);
  // Brightness as a shift in steps of 8 bits: 20 becomes 0.2 and then 51. Rounding the size
  // without its sign treats lighter and darker alike.
  const offset = Math.sign(brightness) * Math.round(Math.abs(brightness) * 255);
  const luma = `clip((val-127.5)*${fixed(contrast, 3)}+127.5+${offset},0,255)`;
  addWhen(brightness, `${lumaFilter}=y='${luma}'`);
  // The table above has already applied the contrast together with the brightness, so "eq" must
  // not apply it a second time.
  const remaining = brightness ? 1 : contrast;
  const vividness = fixed(Math.min(3, saturation + 0.12 * glamour), 3);
  addWhen(
    brightness || contrast !== 1 || saturation !== 1 || glamour,
    `eq=brightness=0.000:contrast=${fixed(remaining, 3)}:saturation=${vividness}:gamma=${fixed(1 + 0.12 * glamour, 3)}`,
  );

  // The slider is divided by 25, which would reach 4 stops; from 75 on it stays at 3.
  const exposure = Math.max(-MOST_EXPOSURE, Math.min(MOST_EXPOSURE, both('exposure', 25)));
  const vibrance = both('vibrance', 100);
  addWhen(exposure, `exposure=exposure=${fixed(exposure, 3)}:black=0`);
  addWhen(vibrance, `vibrance=intensity=${fixed(vibrance, 3)}`);
  const [warmth, tint] = [both('temperature', 100), both('tint', 100)];
  // Warmth moves red and blue against each other, and tint moves both the same way: 50 of each
  // gives red 0.1 and blue -0.06.
  const red = fixed(0.16 * warmth + 0.04 * tint, 3);
  const blue = fixed(-0.16 * warmth + 0.04 * tint, 3);
  addWhen(warmth || tint, `colorbalance=rm=${red}:gm=${fixed(0.12 * tint, 3)}:bm=${blue}`);
  addWhen(both('hue'), `hue=h=${fixed(both('hue') * 1.8, 1)}`);
  const isCurved = ['blacks', 'shadows', 'highlights', 'whites'].some((key) => both(key) !== 0);
  addWhen(isCurved, `curves=all='${tonalCurve(settings)}'`);

  addWhen(up('sharpen'), `unsharp=5:5:${fixed(up('sharpen', 20), 2)}:5:5:0`);
  // At -100 the quotient would be -3.57, below what the filter takes, so it stops at -2; upwards
  // 100 gives 3.57.
  addWhen(both('clarity'), `unsharp=9:9:${fixed(Math.max(SOFTEST, both('clarity', 28)), 2)}:5:5:0`);
  // Strengths for brightness and colour, first within a frame and then between frames: a slider at
  // 50 gives 4, 3, 6 and 4.5.
  const smooth = [1, 0.75, 1.5, 1.125].map((share) => fixed(up('smooth', 12.5) * share, 2));
  addWhen(up('smooth'), `hqdn3d=${smooth.join(':')}`);
  addWhen(up('blur'), `gblur=sigma=${fixed(up('blur', 12), 2)}:steps=2`);
  addWhen(up('grain'), `noise=alls=${fixed(up('grain', 4), 2)}:allf=t+u`);
  const vignette = both('vignette');
  // The further the slider is from zero, the wider the angle: 51 gives 51 / 17 = 3 and so a fifth
  // of pi. The limit of 6 keeps the divisor at 2 or more, and the angle at no more than half of
  // pi.
  const angle = fixed(Math.PI / (8 - Math.min(6, Math.abs(vignette) / 17)), 4);
  addWhen(vignette, `vignette=angle=${angle}:mode=${vignette > 0 ? 'forward' : 'backward'}:eval=frame`);
  const [bloom, dehaze] = [up('bloom', 100), up('dehaze', 100)];
  addWhen(
    bloom,
    `unsharp=7:7:${fixed(-1.2 * bloom, 2)}:7:7:0`,
    `eq=brightness=${fixed(0.035 * bloom, 3)}:gamma=${fixed(1 + 0.08 * bloom, 3)}`,
  );
  addWhen(
    dehaze,
    `eq=contrast=${fixed(1 + 0.32 * dehaze, 3)}:saturation=${fixed(1 + 0.12 * dehaze, 3)}`,
    `unsharp=5:5:${fixed(1.2 * dehaze, 2)}:5:5:0`,
  );
  // Never empty, because the look is appended with a comma and an empty chain would break the
  // filter text.
  return chain.join(',') || 'null';
}

/**
 * Lays the look over the corrected picture. Without a look, or with almost no intensity, the
 * corrections stand alone; at nearly full intensity the look simply follows them. In between, the
 * picture is split and both versions are blended, so an intensity of 60 shows 0.6 of the look over
 * the corrected picture.
 */
function withLook(chain: string, settings: JsonObject, lutPath?: string): ColorPlan {
  const look = lutPath ? lutFilter(settings.lutData, lutPath) : namedLook(settings);
  const intensity = numberWithin(settings.lutIntensity ?? 100, 0, 100) / 100;
  if (!look || intensity <= 0.001) return { vf: chain };
  if (intensity >= 0.999) {
    return lutPath
      ? { filterComplex: `[0:v]${chain},${look}[vout]`, mapVideo: '[vout]' }
      : { vf: `${chain},${look}` };
  }
  // The first of the two lies on top, and the opacity is its own.
  const blended = `[lutgraded][lutbase]blend=all_mode=normal:all_opacity=${fixed(intensity, 3)}[vout]`;
  const filterComplex = `[0:v]${chain},split=2[lutbase][tolut];[tolut]${look}[lutgraded];${blended}`;
  return { filterComplex, mapVideo: '[vout]' };
}

/**
 * A colour style takes precedence over the name of a LUT. The order of the list decides between
 * several words: "warm film" is warm.
 */
function namedLook({ colorStyle, lutName }: JsonObject): string | undefined {
  const name = String(colorStyle || lutName || '').toLowerCase();
  return LOOKS.find(([word]) => name.includes(word))?.[1];
}

/**
 * The header of the data decides the filter, as ffmpeg has one for curves per channel and another
 * for a cube. Data that names both sizes, or neither, is treated as a cube.
 */
function lutFilter(data: unknown, path: string): string {
  const has = (size: string) => new RegExp(`^\\s*${size}\\s+\\d`, 'im').test(String(data ?? ''));
  const isFlat = has('LUT_1D_SIZE') && !has('LUT_3D_SIZE');
  const file = `file='${filterPath(path)}'`;
  return isFlat ? `lut1d=${file}:interp=linear` : `lut3d=${file}:interp=tetrahedral`;
}
