// The effects and transitions of a timeline, as ffmpeg makes them.
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  listOf,
} from '../../../config/contracts/json-values.ts';
import type { IgnoredEffect } from '../../../config/contracts/media/desktop-media.ts';
import { numberWithin } from '../../../local-backend/media/recipes/filter-text.ts';

/**
 * Rounds a value down to a multiple of 32, so 100 becomes 96. The quotes keep the commas from
 * ending the filter. It has to stand above the map, which calls it while the module loads.
 */
const steps = (plane: string) => `'trunc(${plane}(X,Y)/32)*32'`;

/**
 * These strengths are fixed; an amount changes only temperature and tint, in videoEffectFilter.
 * Being a Map, it finds nothing for names that plain objects inherit.
 */
export const VIDEO_EFFECTS: ReadonlyMap<string, string> = new Map([
  ['brightness', 'eq=brightness=0.06'],
  ['contrast', 'eq=contrast=1.22'],
  ['saturation', 'eq=saturation=1.28'],
  ['blur', 'gblur=sigma=3'],
  ['vignette', 'vignette=PI/4'],
  ['grain', 'noise=alls=7:allf=t'],
  ['glow', 'eq=brightness=0.05:saturation=1.12'],
  ['motion-blur', 'tmix=frames=3:weights=1 1 1'],
  ['sharpen', 'unsharp=5:5:0.8:5:5:0.0'],
  ['denoise', 'hqdn3d=1.5:1.5:6:6'],
  ['sepia', 'colorchannelmixer=.393:.769:.189:0:.349:.686:.168:0:.272:.534:.131'],
  ['grayscale', 'hue=s=0'],
  ['invert', 'negate'],
  ['posterize', `geq=lum=${steps('lum')}:cb=${steps('cb')}:cr=${steps('cr')}`],
  ['chromatic', 'eq=saturation=1.45:contrast=1.08'],
  ['fade', 'fade=t=in:st=0:d=0.25'],
  ['flicker', 'eq=brightness=0.04'],
  ['film', 'noise=alls=5:allf=t:all_seed=7'],
  ['bloom', 'eq=brightness=0.08:saturation=1.18'],
  ['temperature_warm', 'colorbalance=rs=.06:bs=-.04'],
  ['temperature_cool', 'colorbalance=rs=-.04:bs=.06'],
  ['hue', 'hue=H=4'],
  ['temperature', 'colorbalance=rs=.05:bs=-.03'],
  ['tint', 'colorbalance=gs=.04'],
  ['tonal', 'eq=gamma=1.08'],
  ['chromaKey', 'chromakey=0x00FF00:0.12:0.05'],
  ['shadow', 'eq=brightness=-.04:contrast=1.12'],
  ['radial-blur', 'gblur=sigma=5'],
  ['chromatic-aberration', 'eq=saturation=1.38:contrast=1.06'],
]);

/** Any other one crossfades. */
export const XFADE_TRANSITIONS: ReadonlyMap<string, string> = new Map([
  ['crossfade', 'fade'],
  ['dip_black', 'fadeblack'],
  ['dip_white', 'fadewhite'],
  ['wipe', 'wipeleft'],
  ['slide', 'slideleft'],
  ['zoom', 'zoomin'],
  ['push', 'coverleft'],
  ['whip', 'fadefast'],
]);

/** Nothing for what no filter can do. */
export function videoEffectFilter(effect: unknown): string | undefined {
  // The type comes from the document and may be anything; past this line it is text.
  if (!isObject(effect) || !isText(effect.type)) return undefined;
  const { type, amount } = effect;
  if (isFiniteNumber(amount) && type === 'temperature') {
    // An amount of 50 gives 50 / 1250 = 0.04 for red, and -0.72 × 0.04 = -0.0288 for blue. Beyond
    // 100 either way nothing grows further.
    const warmth = numberWithin(amount, -100, 100) / 1250;
    // Blue moves against red. With an amount of 0 the product is -0, one of the values that share
    // has to write without its sign.
    return `colorbalance=rs=${share(warmth)}:bs=${share(-0.72 * warmth)}`;
  }
  if (isFiniteNumber(amount) && type === 'tint') {
    // The full amount of 100 gives 100 / 1500, written as 0.0667.
    return `colorbalance=gs=${share(numberWithin(amount, -100, 100) / 1500)}`;
  }
  // Temperature and tint without a finite amount get their fixed strength here; an unknown type
  // gives undefined, which effectsOf relies on.
  return VIDEO_EFFECTS.get(type);
}

export function effectsOf(
  { effects }: { effects?: unknown },
  clip: string,
): { filters: string[]; ignored: IgnoredEffect[] } {
  // Keeps each effect beside its filter, so that both lists below follow from one decision and
  // keep the order of the clip.
  const given = listOf(effects).map((effect) => ({ effect, filter: videoEffectFilter(effect) }));
  // An effect without a filter is reported only if it is an object with a type to name; a bare
  // text such as 'blur' appears in neither list.
  return {
    filters: given.flatMap(({ filter }) => filter ?? []),
    ignored: given.flatMap(({ effect, filter }) =>
      filter === undefined && isObject(effect) && isNonEmptyText(effect.type)
        ? { clip, effect: effect.type }
        : [],
    ),
  };
}

/** ffmpeg gets "0.0000", never "-0.0000". */
const share = (value: number): string => value.toFixed(4).replace(/^-(?=0\.0000$)/, '');
