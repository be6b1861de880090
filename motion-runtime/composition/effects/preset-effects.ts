// What each effect that comes along does to the content beneath it: a filter, a mask or something laid over it.
import type { CSSProperties } from 'react';

export interface PresetEffect {
  type: string;
  enabled?: boolean;
  intensity?: unknown;
  params?: Readonly<Record<string, unknown>>;
}

export interface EffectFilter {
  noise: { baseFrequency: number; numOctaves: number; seed: number };
  /** How far the noise moves the content; without it the noise itself is shown. */
  displacement?: number;
}

/**
 * `wrapper` styles the content itself and `overlay` what lies above it. `filter` describes an SVG
 * filter that one of the two refers to by the effect's id, so it has to be in the page under that
 * id.
 */
export interface EffectLayers {
  wrapper?: CSSProperties;
  overlay?: CSSProperties;
  filter?: EffectFilter;
}

/**
 * `image` is a function so that only the effects that call it fail when the asset is missing.
 */
interface EffectInput {
  id: string;
  image(): string;
}

type Params = Readonly<Record<string, unknown>>;
type Layers = (params: Params, strength: number, input: EffectInput) => EffectLayers;

/**
 * Only a value left out gets the default; null counts as 0.
 */
const amount = (value: unknown, otherwise: number): number =>
  value === undefined ? otherwise : Number(value);
const colorOf = ({ color }: Params): string => String(color ?? 'black');
/**
 * Unlike `amount` this passes over null as well, from `radius` to `blur` to 8. A radius of 10 at
 * strength 0.5 gives 5. CSS takes no negative blur, hence the lower bound.
 */
const blurOf = ({ radius, blur }: Params, strength: number): number =>
  Math.max(0, Number(radius ?? blur ?? 8)) * strength;
/**
 * Strength thins the colour: at 0.5 half of it is mixed with transparent.
 */
const mixed = (params: Params, strength: number): string =>
  `color-mix(in srgb, ${colorOf(params)} ${strength * 100}%, transparent)`;
/**
 * Strength acts on blur and colour but leaves the offset alone. There is no spread, so the same
 * text serves `box-shadow` and `drop-shadow`, which doesn't accept one.
 */
const shadow = (params: Params, strength: number): string =>
  `${amount(params.x, 0)}px ${amount(params.y, 4)}px ${blurOf(params, strength)}px ${mixed(params, strength)}`;
const blend = (mode: unknown, otherwise: string) =>
  String(mode ?? otherwise) as CSSProperties['mixBlendMode'];

/**
 * Strength arrives here above 0 and at most 1, as `effectLayers` has already sent the rest away.
 */
const PRESETS: Readonly<Record<string, Layers>> = {
  blur: (params, strength) => ({ wrapper: { filter: `blur(${blurOf(params, strength)}px)` } }),
  'backdrop-blur': (params, strength) => ({
    wrapper: { backdropFilter: `blur(${blurOf(params, strength)}px)` },
  }),
  'color-adjust': (params, strength) => {
    // In percent around the unchanged 1: brightness 20 at strength 0.5 gives 1.1, and -200 at full
    // strength stops at 0.
    const change = (name: string) => Math.max(0, 1 + (amount(params[name], 0) * strength) / 100);
    // These are fractions and not percent, with 0 for no change: sepia 0.5 at strength 0.5 gives
    // 0.25.
    const share = (name: string) => Math.max(0, amount(params[name], 0) * strength);
    const filter = `brightness(${change('brightness')}) contrast(${change('contrast')}) saturate(${change('saturation')}) hue-rotate(${amount(params.hue, 0) * strength}deg) grayscale(${share('grayscale')}) sepia(${share('sepia')})`;
    return { wrapper: { filter } };
  },
  // `drop-shadow` follows the visible outline of the content, `box-shadow` the edge of its box.
  shadow: (params, strength) =>
    params.mode === 'alpha' || params.alpha === true
      ? { wrapper: { filter: `drop-shadow(${shadow(params, strength)})` } }
      : { wrapper: { boxShadow: shadow(params, strength) } },
  'inner-shadow': (params, strength) => ({ overlay: { boxShadow: `inset ${shadow(params, strength)}` } }),
  glow: (params, strength) => ({
    wrapper: { filter: `drop-shadow(0 0 ${blurOf(params, strength)}px ${mixed(params, strength)})` },
  }),
  'blend-mode': ({ mode }) => ({ wrapper: { mixBlendMode: blend(mode, 'normal') } }),
  'gradient-overlay': (params, strength) => {
    // The start falls back to `color` and then to black; strength works through the opacity of the
    // whole layer.
    const { angle, from = colorOf(params), to = 'transparent' } = params;
    const background = `linear-gradient(${amount(angle, 90)}deg, ${from}, ${to})`;
    return { overlay: { background, opacity: strength } };
  },
  // `size` is how far out the middle stays clear, before the colour sets in.
  vignette: (params, strength) => {
    const background = `radial-gradient(ellipse, transparent ${amount(params.size, 45)}%, ${colorOf(params)})`;
    return { overlay: { background, opacity: strength } };
  },
  'effect-mask': ({ mask, size }, _strength, { image }) => ({
    wrapper: {
      maskImage: typeof mask === 'string' ? mask : image(),
      maskSize: String(size ?? '100% 100%'),
      maskRepeat: 'no-repeat',
    },
  }),
  'texture-overlay': ({ mode }, strength, { image }) => ({
    overlay: {
      backgroundImage: image(),
      backgroundSize: 'cover',
      opacity: strength,
      mixBlendMode: blend(mode, 'multiply'),
    },
  }),
  // The border style must not be `none`, or no border image is drawn. `border-box` keeps the
  // border within the size of the overlay, and `fill` keeps the middle part of the picture.
  frame: ({ width, slice }, strength, { image }) => ({
    overlay: {
      boxSizing: 'border-box',
      // One by one: `border` as a whole takes the picture away when its width changes.
      borderWidth: `${amount(width, 12)}px`,
      borderStyle: 'solid',
      borderColor: 'transparent',
      borderImageSource: image(),
      borderImageSlice: `${amount(slice, 16)} fill`,
      opacity: strength,
    },
  }),
  // x and y place the centre in percent, and `size` is where the light has faded out. With
  // `screen` the layer can brighten the content but not darken it.
  light: (params, strength) => {
    const place = `${amount(params.x, 50)}% ${amount(params.y, 50)}%`;
    const background = `radial-gradient(circle at ${place}, ${colorOf(params)}, transparent ${amount(params.size, 55)}%)`;
    return { overlay: { background, opacity: strength, mixBlendMode: 'screen' } };
  },
  'svg-distortion': ({ frequency, seed, scale }, strength, { id }) => ({
    wrapper: { filter: `url(#${id})` },
    filter: {
      noise: { baseFrequency: amount(frequency, 0.025), numOctaves: 2, seed: amount(seed, 1) },
      displacement: amount(scale, 16) * strength,
    },
  }),
  // No displacement, so the noise itself is what the overlay shows, and strength sets its opacity.
  // In `svg-distortion` strength scales the displacement instead.
  grain: ({ frequency, seed }, strength, { id }) => ({
    overlay: { filter: `url(#${id})`, opacity: strength, mixBlendMode: 'soft-light' },
    filter: { noise: { baseFrequency: amount(frequency, 0.75), numOctaves: 3, seed: amount(seed, 1) } },
  }),
};

/**
 * Own names only, or `toString` would pass for an effect.
 */
export const isPresetEffect = (type: unknown): type is string =>
  typeof type === 'string' && Object.hasOwn(PRESETS, type);

/** From 0 to 1; what is no number shows nothing. */
export function effectStrength({ intensity = 1 }: Pick<PresetEffect, 'intensity'>): number {
  // 1.7 becomes 1 and -2 becomes 0, but NaN passes through both bounds and needs the next line.
  const strength = Math.min(1, Math.max(0, Number(intensity)));
  return Number.isNaN(strength) ? 0 : strength;
}

/** Nothing for an effect that is switched off. */
export function effectLayers(
  effect: PresetEffect,
  id: string,
  address: (asset: unknown) => string | undefined,
): EffectLayers | undefined {
  const strength = effectStrength(effect);
  // Comes before the check of the type, so an unknown effect that is switched off or at strength 0
  // doesn't throw.
  if (effect.enabled === false || strength === 0) return undefined;
  const { type, params = {} } = effect;
  if (!isPresetEffect(type)) {
    throw new Error(`Fabrio暂不能执行预设特效 ${type}。可在工程中使用自定义 CSS、SVG 或 Canvas 实现该效果。`);
  }
  // Quoting by `JSON.stringify` keeps brackets, spaces and quotes in an address from ending the
  // `url()` early.
  const image = () => {
    const found = address(params.source ?? params.asset ?? params.src);
    if (!found) throw new Error(`此特效需要工程内的图像素材 ${type}`);
    return `url(${JSON.stringify(found)})`;
  };
  return PRESETS[type]!(params, strength, { id, image });
}
