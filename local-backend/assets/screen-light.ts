// How pictures and films with more light or more colours than a screen has are shown on one.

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

/** From the wide colours of BT.2020, or of newer phones, to those of the screen. */
const OF_FILMS = [1.6605, -0.5876, -0.0728, 0, -0.1246, 1.1329, -0.0083, 0, -0.0182, -0.1006, 1.1187];
const OF_PHONES = [1.2249, -0.2249, 0, 0, -0.042, 1.042, 0, 0, -0.0196, -0.0786, 1.0983];

const DISPLAY = 'st(0,val/maxval);maxval*if(lt(ld(0),0.0031308),12.92*ld(0),1.055*pow(ld(0),1/2.4)-0.055)';
const DISPLAYED = 'st(0,val/maxval);maxval*if(lt(ld(0),0.04045),ld(0)/12.92,pow((ld(0)+0.055)/1.055,2.4))';

const inLight = (toLight: string, colors: readonly number[]): string => {
  const each = (expression: string) => `lutrgb=r='${expression}':g='${expression}':b='${expression}'`;
  return `format=gbrp16,${each(toLight)},colorchannelmixer=${colors.join(':')},${each(DISPLAY)}`;
};

/** The filter for a photo with the wide colours of phones. */
export const PHONE_COLORS_ON_SCREEN = inLight(DISPLAYED, OF_PHONES);

/**
 * The filter for a picture with high dynamic range; nothing for any other. What is brighter than the screen comes down on a
 * curve, so that light still differs from light. Only filters that every ffmpeg has take part.
 */
export function lightOnScreen(transfer: unknown): string | undefined {
  const found = LIGHT.get(transfer);
  if (!found) return undefined;
  const { light, brightest } = found;
  const curve = `st(1,${light});maxval*ld(1)*(1+ld(1)/${(brightest ** 2).toFixed(3)})/(1+ld(1))`;
  return inLight(curve, OF_FILMS);
}
