// The effects of a clip as the exported film has them, as far as a browser can: what needs other pictures of the same film it leaves
// out.
import {
  activeEffects,
  type EffectReader,
  effectReader,
  warmthIn,
} from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import type { FrameSize } from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import { blurred, colours, keyed, lifted, lightOf, lit, parted, type Step, sharpened } from './filters.ts';

/** One that is set here. */
export interface EffectKind {
  readonly type: string;
  readonly label: string;
  /**
   * The key under which an effect holds the value that is set.
   */
  readonly parameter: string;
  /** At which it changes nothing. */
  readonly usual: number;
  readonly least: number;
  readonly most: number;
  readonly step: number;
}

const kind = (
  type: string,
  label: string,
  parameter: string,
  [least, usual, most, step]: [least: number, usual: number, most: number, step: number],
): EffectKind => ({ type, label, parameter, usual, least, most, step });

export const EFFECTS: readonly EffectKind[] = [
  kind('brightness', '亮度', 'value', [-1, 0, 1, 0.05]),
  kind('contrast', '对比度', 'value', [0, 1, 3, 0.05]),
  kind('saturation', '饱和度', 'value', [0, 1, 3, 0.05]),
  kind('temperature', '色温', 'value', [-100, 0, 100, 5]),
  kind('tint', '色调', 'value', [-100, 0, 100, 5]),
  kind('hue', '色相', 'rotation', [-180, 0, 180, 1]),
  kind('blur', '模糊', 'radius', [0, 0, 20, 1]),
  kind('sharpen', '锐化', 'amount', [0, 0, 2, 0.1]),
  kind('vignette', '暗角', 'amount', [0, 0, 1.5, 0.1]),
  kind('grain', '颗粒', 'amount', [0, 0, 5, 0.25]),
];

/**
 * The first active effect of the type counts, and `usual` stands in where there is none. A stored
 * contrast of 5 is answered as 3.
 */
export function effectValue(effects: unknown, { type, parameter, usual, least, most }: EffectKind): number {
  const effect = activeEffects(effects).find((each) => each.type === type);
  return effect ? within(effectReader(effect)(parameter, usual), least, most) : usual;
}

/**
 * Steps take their lengths in pixels of the surface: where a film 1920 wide is seen on 960,
 * `pixel` is 0.5.
 */
interface Surface {
  /** How large a pixel of the film is on it. */
  readonly pixel: number;
  readonly light: ReturnType<typeof lightOf>;
}

/**
 * Stretched around the middle, then shifted: with `by` at 2, a light of 0.6 becomes 0.7. `lit`
 * hands over light as films store it, so the limits apply to that.
 */
const contrast = ({ light }: Surface, by: number, brightness = 0) =>
  lit(light, (value) => within(by * (value - 0.5) + 0.5 + brightness, 0, 1));
/** Dark places take on the colour. */
function toned(red: number, green: number, blue: number): Step {
  // Full up to a light of about 0.1 and gone from about 0.23, with a straight slope between them.
  const share = (value: number) => within((0.333 - 2 * value) * 4 + 0.5, 0, 1) * 0.7;
  const curve = (by: number) => (value: number) => by * share(value);
  return lifted([curve(red), curve(green), curve(blue)]);
}
/** What is neither dark nor light gets greener. */
function greened(by: number): Step {
  // Two slopes multiplied: nothing below about 0.1 or above 0.4, and the full 0.7 from about 0.23
  // to 0.27.
  const share = (value: number) =>
    within((2 * value - 0.333) * 4 + 0.5, 0, 1) * within((0.667 - 2 * value) * 4 + 0.5, 0, 1) * 0.7;
  return lifted([() => 0, (value) => by * share(value), () => 0]);
}
/** A box that is laid over it twice, as one soft edge. */
const boxed = ({ light, pixel }: Surface, radius: number) =>
  blurred(light, pixel * Math.sqrt(((2 * Math.floor(within(radius, 0, 20)) + 1) ** 2 - 1) / 6));

/**
 * A type without an entry gives no step; `vignette` and `grain` are left to `drawOver`.
 */
const STEPS: Readonly<Record<string, (read: EffectReader, surface: Surface) => Step>> = {
  brightness: (read, surface) => contrast(surface, 1, within(read('value', 0), -1, 1)),
  contrast: (read, surface) => contrast(surface, within(read('value', 1), 0, 3)),
  saturation: (read, { light }) => colours(light, within(read('value', 1), 0, 3)),
  hue: (read, { light }) => colours(light, 1, within(read('rotation', 0), -180, 180)),
  temperature: (read) => toned(0.3 * warmthIn(read), 0, -0.3 * warmthIn(read)),
  // Below nothing, the minus makes the amount positive again. So either sign adds green: a
  // negative one in dark places, a positive one in the middle ones.
  tint: (read) => (warmthIn(read) < 0 ? toned(0, -0.25 * warmthIn(read), 0) : greened(0.25 * warmthIn(read))),
  // A box of 2r + 1 pixels has a variance of ((2r + 1)² - 1) / 12, and laying it twice doubles
  // that: radius 2 gives √(24 / 6) = 2 pixels of the film.
  blur: (read, surface) => boxed(surface, read('radius', 0)),
  'radial-blur': (read, surface) => boxed(surface, read('amount', 1) / 5),
  sharpen: (read, { pixel }) => sharpened(within(read('amount', 1), 0, 2), pixel),
  // A negative share mixes the soft picture in: intensity 0.4 keeps 0.6 of the sharp one and adds
  // 0.4 of the soft one.
  glow: (read, { pixel }) => sharpened(-within(read('intensity', 1), 0.1, 1.5), 1.22 * pixel),
  // Above 1 it gets lighter: amount 2 lifts a light of 0.25 to 0.5. The lower limit also keeps the
  // division away from zero.
  tonal: (read, { light }) => lit(light, (value) => value ** (1 / within(read('amount', 1), 0.1, 3))),
  shadow: (read, surface) => contrast(surface, 1, -0.1 * Math.min(5, Math.abs(read('opacity', 0.8)))),
  // With 0.3 and 0.1, a colour nearer to pure green than 0.3 vanishes, one at 0.35 is half there,
  // and from 0.4 on it is whole.
  chromaKey: (read) =>
    keyed(within(read('tolerance', 0.3), 0.01, 1), within(read('edgeSoftness', 0.1), 0, 1)),
  'chromatic-aberration': (read, { pixel }) => parted(pixel * within(Math.round(read('amount', 1)), -20, 20)),
};

/** `lines` are those of the file. */
export const effectSteps = (effects: unknown, pixel: number, lines: number): Step[] =>
  activeEffects(effects).flatMap(
    (effect) => STEPS[String(effect.type)]?.(effectReader(effect), { pixel, light: lightOf(lines) }) ?? [],
  );

/**
 * `drawClip` asks this to decide whether the plain picture has to lie beneath the filtered one.
 */
export const isSoft = (effects: unknown): boolean =>
  activeEffects(effects).some(({ type }) => type === 'blur' || type === 'radial-blur');

/** What is drawn over its picture. */
export function drawOver(
  context: CanvasRenderingContext2D,
  effects: unknown,
  { x, y, width, height }: FrameSize & { x: number; y: number },
): void {
  for (const effect of activeEffects(effects)) {
    const amount = effectReader(effect)('amount', 1);
    if (effect.type === 'vignette') {
      // From the centre to a corner, so that the shade reaches the whole box.
      const far = Math.hypot(width, height) / 2;
      const [centreX, centreY] = [x + width / 2, y + height / 2];
      const shade = context.createRadialGradient(centreX, centreY, 0, centreX, centreY, far);
      // Amount 1 gives π / 4: halfway to a corner the cosine's fourth power is 0.73, and the black
      // is 1.09 × 0.27, about 0.3 opaque. The lower limit of 2 stops the angle at π / 2, before
      // the cosine turns negative.
      const angle = Math.PI / within(8 - 4 * amount, 2, 12);
      for (let share = 0; share <= 1; share += 0.05)
        shade.addColorStop(share, `rgb(0 0 0 / ${VIGNETTE * (1 - Math.cos(angle * share) ** 4)})`);
      context.fillStyle = shade;
      context.fillRect(x, y, width, height);
    } else if (effect.type === 'grain') {
      // Multiplied, so that grain fades with its clip. This and the shift below stay on the
      // context; the caller has to save and restore it.
      context.globalAlpha *= within(20 * amount, 0, 100) / 255;
      context.fillStyle = context.createPattern(grain(), 'repeat')!;
      context.translate(Math.random() * GRAIN, Math.random() * GRAIN);
      // The shift is less than one tile, so starting a tile early still covers the left and upper
      // edges.
      context.fillRect(x - GRAIN, y - GRAIN, width + GRAIN, height + GRAIN);
    }
  }
}

const GRAIN = 256;
/** A film's black isn't nothing, and gets darker, too. */
const VIGNETTE = 1.09;
/**
 * Made at the first need and then shared; the random shift in `drawOver` is what makes it move.
 */
let grains: HTMLCanvasElement | undefined;

function grain(): HTMLCanvasElement {
  if (grains) return grains;
  grains = Object.assign(document.createElement('canvas'), { width: GRAIN, height: GRAIN });
  const context = grains.getContext('2d')!;
  const picture = context.createImageData(GRAIN, GRAIN);
  for (let at = 0; at < picture.data.length; at += 4) {
    // The same value for red, green and blue: each grain is black or white, and differs from
    // others in its opacity.
    picture.data.fill(Math.random() < 0.5 ? 0 : 255, at, at + 3);
    picture.data[at + 3] = 255 * Math.random();
  }
  context.putImageData(picture, 0, 0);
  return grains;
}
