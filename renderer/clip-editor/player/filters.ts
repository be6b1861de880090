// Filters for the pictures of clips, made of the steps that a browser knows. They calculate as the exported film does: with the
// light of a picture and its colours apart.

/** On `in` a step works, and leaves its own as the next `in`. Lengths are those of the surface. */
export type Step = (number: number) => string;

type Matrix = readonly (readonly number[])[];
type Curve = (light: number) => number;

/** How much of the light of a picture is red, green and blue. Films of fewer lines are stored in an older way. */
type Light = readonly [red: number, green: number, blue: number];
const LIGHT: Light = [0.2126, 0.7152, 0.0722];
const OLD_LIGHT: Light = [0.299, 0.587, 0.114];
const HIGH_DEFINITION = 720;
const ALIKE: Light = [1 / 3, 1 / 3, 1 / 3];

export const lightOf = (lines: number): Light => (lines < HIGH_DEFINITION ? OLD_LIGHT : LIGHT);

const POINTS = 65;

const short = (value: number) => String(Math.round(value * 1e5) / 1e5);
const input = (number: number) => (number === 0 ? 'SourceGraphic' : `step${number}`);

const matrixStep = (from: string, to: string, rows: Matrix) =>
  `<feColorMatrix in="${from}" result="${to}" values="${rows.flat().map(short).join(' ')}"/>`;

/** Each colour from red, green and blue. */
export const mixed =
  (rows: Matrix): Step =>
  (number) =>
    matrixStep(input(number), input(number + 1), [...rows.map((row) => [...row, 0, 0]), [0, 0, 0, 1, 0]]);

/** Colours farther from grey, or nearer, and turned around it. */
export function colours(own: Light, by: number, degrees = 0): Step {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180) * by, Math.sin((degrees * Math.PI) / 180) * by];
  const [red, green, blue] = own;
  const [ofBlue, ofRed] = [2 * (1 - blue), 2 * (1 - red)];
  const without = (colour: number) => own.map((share, index) => (index === colour ? 1 : 0) - share);
  const [fromRed, fromBlue] = [without(0), without(2)];
  const turned = own.map((_, index) => {
    const [u, v] = [fromBlue[index]! / ofBlue, fromRed[index]! / ofRed];
    return [u * cos - v * sin, u * sin + v * cos] as const;
  });
  return mixed([
    own.map((share, index) => share + ofRed * turned[index]![1]),
    own.map((share, index) => {
      const [u, v] = turned[index]!;
      return share - (blue * ofBlue * u + red * ofRed * v) / green;
    }),
    own.map((share, index) => share + ofBlue * turned[index]![0]),
  ]);
}

/** Adds to red, green and blue by how light a place is. */
export function lifted(curves: readonly [Curve, Curve, Curve], own: Light = ALIKE): Step {
  const table = (curve: Curve) =>
    Array.from({ length: POINTS }, (_, index) => short(curve(index / (POINTS - 1)) / 2 + 0.5)).join(' ');
  const [red, green, blue] = curves.map((curve, index) => {
    const name = ['R', 'G', 'B'][index];
    return `<feFunc${name} type="table" tableValues="${table(curve)}"/>`;
  });
  return (number) => {
    const to = input(number + 1);
    const row = [...own, 0, 0];
    return [
      matrixStep(input(number), `${to}light`, [row, row, row, [0, 0, 0, 1, 0]]),
      `<feComponentTransfer in="${to}light" result="${to}lift">${red}${green}${blue}</feComponentTransfer>`,
      `<feComposite in="${input(number)}" in2="${to}lift" operator="arithmetic" k2="1" k3="2" k4="-1" result="${to}"/>`,
    ].join('');
  };
}

/** The light alone goes along a curve, which speaks of it as films store it: black is 16, and white 235. */
export function lit(own: Light, curve: Curve): Step {
  const stored = (value: number) => (16 + 219 * value) / 255;
  const change: Curve = (value) => (255 * curve(stored(value)) - 16) / 219 - value;
  return lifted([change, change, change], own);
}

/** The share of it that is added again: below nothing it gets softer. */
export const sharpened =
  (by: number, softness: number): Step =>
  (number) => {
    const [from, to] = [input(number), input(number + 1)];
    return [
      `<feGaussianBlur in="${from}" stdDeviation="${short(softness)}" result="${to}soft"/>`,
      `<feComposite in="${from}" in2="${to}soft" operator="arithmetic" k2="${short(1 + by)}" k3="${short(-by)}" result="${to}"/>`,
    ].join('');
  };

/** The colours of a film are stored at half its size, and get twice as soft as its light. */
export function blurred(own: Light, softness: number): Step {
  const row = [...own, 0, 0];
  const grey = [row, row, row, [0, 0, 0, 1, 0]];
  return (number) => {
    const [from, to] = [input(number), input(number + 1)];
    return [
      `<feGaussianBlur in="${from}" stdDeviation="${short(softness)}" result="${to}once"/>`,
      `<feGaussianBlur in="${from}" stdDeviation="${short(2 * softness)}" result="${to}twice"/>`,
      matrixStep(`${to}once`, `${to}light`, grey),
      matrixStep(`${to}twice`, `${to}dim`, grey),
      `<feComposite in="${to}light" in2="${to}dim" operator="arithmetic" k2="0.5" k3="-0.5" k4="0.5" result="${to}edge"/>`,
      `<feComposite in="${to}twice" in2="${to}edge" operator="arithmetic" k2="1" k3="2" k4="-1" result="${to}"/>`,
    ].join('');
  };
}

/** Red to the right and blue to the left. */
export const parted =
  (by: number): Step =>
  (number) => {
    const [from, to] = [input(number), input(number + 1)];
    const only = (colour: number, name: string) => {
      const rows = [0, 1, 2].map((row) =>
        [0, 1, 2, 3, 4].map((column) => (row === colour && column === colour ? 1 : 0)),
      );
      return matrixStep(from, `${to}${name}`, [...rows, [0, 0, 0, 1, 0]]);
    };
    const add = (one: string, other: string, sum: string) =>
      `<feComposite in="${one}" in2="${other}" operator="arithmetic" k2="1" k3="1" result="${sum}"/>`;
    return [
      only(0, 'red'),
      only(1, 'green'),
      only(2, 'blue'),
      `<feOffset in="${to}red" dx="${short(by)}" result="${to}right"/>`,
      `<feOffset in="${to}blue" dx="${short(-by)}" result="${to}left"/>`,
      add(`${to}right`, `${to}green`, `${to}most`),
      add(`${to}most`, `${to}left`, to),
    ].join('');
  };

/** What is as green as a studio's cloth is seen through. */
export function keyed(tolerance: number, softness: number): Step {
  const table = (curve: Curve) =>
    Array.from({ length: POINTS }, (_, index) => short(curve(index / (POINTS - 1)))).join(' ');
  const kept: Curve = (square) => {
    const distance = Math.sqrt(square) - tolerance;
    return softness > 1e-4 ? Math.min(1, Math.max(0, distance / softness)) : Number(distance > 0);
  };
  const square = table((value) => value ** 2);
  return (number) => {
    const [from, to] = [input(number), input(number + 1)];
    const third = [1 / 3, 1 / 3, 1 / 3, 0, 0];
    return [
      `<feComponentTransfer in="${from}" result="${to}far"><feFuncR type="table" tableValues="${square}"/>`,
      `<feFuncG type="table" tableValues="${table((value) => (1 - value) ** 2)}"/>`,
      `<feFuncB type="table" tableValues="${square}"/></feComponentTransfer>`,
      matrixStep(`${to}far`, `${to}sum`, [[0, 0, 0, 0, 0], [0, 0, 0, 0, 0], [0, 0, 0, 0, 0], third]),
      `<feComponentTransfer in="${to}sum" result="${to}mask"><feFuncA type="table" tableValues="${table(kept)}"/></feComponentTransfer>`,
      `<feComposite in="${from}" in2="${to}mask" operator="in" result="${to}"/>`,
    ].join('');
  };
}

const MOST = 40;
const known = new Map<string, string>();
let place: SVGSVGElement | undefined;
let count = 0;

/** For the `filter` of a surface in this page. */
export function filterOf(steps: readonly Step[]): string {
  if (steps.length === 0) return 'none';
  const markup = steps.map((step, index) => step(index)).join('');
  const before = known.get(markup);
  if (before) return before;
  if (!place) {
    place = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
    place.style.cssText = 'position: absolute; width: 0; height: 0';
    document.body.append(place);
  }
  count += 1;
  const id = `film-filter-${count}`;
  place.insertAdjacentHTML(
    'beforeend',
    `<filter id="${id}" x="0" y="0" width="1" height="1" color-interpolation-filters="sRGB">${markup}</filter>`,
  );
  if (known.size >= MOST) {
    known.delete(known.keys().next().value!);
    place.firstElementChild!.remove();
  }
  known.set(markup, `url(#${id})`);
  return `url(#${id})`;
}
