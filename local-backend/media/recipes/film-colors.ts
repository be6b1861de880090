// Which colours the numbers of a film mean. Players and ffmpeg differ where a film doesn't say it, and both would show one that
// is written without a word as they think right.
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProbeReport } from '../../assets/probe-report.ts';

const BT709 = 'colorspace=bt709:color_primaries=bt709:color_trc=bt709';
/** From so many lines on, players take a film without a word for one of BT.709. ffmpeg never does. */
const HIGH_DEFINITION = 720;

/** The last filters of every film: it is of BT.709, and says so. */
export const WRITTEN_COLORS = `scale=out_color_matrix=bt709:out_range=tv,format=yuv420p,setparams=range=tv:${BT709}`;

/** The last filter of a PNG that is taken from a film: with the film's own words ffmpeg gives it a gamma that makes it brighter. */
export const PICTURE_COLORS = 'setparams=color_primaries=bt709:color_trc=iec61966-2-1';

/** The first filters wherever a film is read, so that its colours are those that people see. */
export function shownColors({ raw }: Pick<ProbeReport, 'raw'>): readonly string[] {
  const film = objectOf(listOf(raw.streams).find((stream) => objectOf(stream).codec_type === 'video'));
  const toLight = LIGHT.get(film.color_transfer);
  if (toLight) return [onScreen(toLight)];
  const isUnmarked = (film.color_space ?? 'unknown') === 'unknown';
  return isUnmarked && Number(film.height) >= HIGH_DEFINITION ? [`setparams=${BT709}`] : [];
}

/** How bright white paper is in a film with high dynamic range, in candelas per square metre. */
const PAPER = 203;

/** From the numbers of such a film to light, where paper is 1; and the brightest that it may hold. */
const LIGHT: ReadonlyMap<unknown, { light: string; brightest: number }> = new Map([
  [
    'smpte2084',
    {
      light: [
        'st(0,pow(val/maxval,1/78.84375))',
        `10000/${PAPER}*pow(max(ld(0)-0.8359375,0)/(18.8515625-18.6875*ld(0)),1/0.1593017578125)`,
      ].join(';'),
      brightest: 10_000 / PAPER,
    },
  ],
  [
    'arib-std-b67',
    {
      light: [
        'st(0,val/maxval)',
        'st(0,if(lte(ld(0),0.5),ld(0)*ld(0)/3,(exp((ld(0)-0.55991073)/0.17883277)+0.28466892)/12))',
        `1000/${PAPER}*pow(ld(0),1.2)`,
      ].join(';'),
      brightest: 1000 / PAPER,
    },
  ],
]);

/**
 * What is brighter than the screen comes down on a curve, so that light still differs from light. Only filters that every
 * ffmpeg has take part.
 */
function onScreen({ light, brightest }: { light: string; brightest: number }): string {
  const curve = `st(1,${light});maxval*ld(1)*(1+ld(1)/${(brightest ** 2).toFixed(3)})/(1+ld(1))`;
  const display = 'st(0,val/maxval);maxval*if(lt(ld(0),0.0031308),12.92*ld(0),1.055*pow(ld(0),1/2.4)-0.055)';
  const each = (expression: string) => `lutrgb=r='${expression}':g='${expression}':b='${expression}'`;
  // From the wide colours of BT.2020 to those of the screen.
  const narrowed = [1.6605, -0.5876, -0.0728, 0, -0.1246, 1.1329, -0.0083, 0, -0.0182, -0.1006, 1.1187];
  return `format=gbrp16,${each(curve)},colorchannelmixer=${narrowed.join(':')},${each(display)},${WRITTEN_COLORS}`;
}
