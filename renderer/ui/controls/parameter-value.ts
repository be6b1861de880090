/**
 * The nearest place on the grid `min + k × step` within the range, moved by whole steps; a maximum that
 * is not on the grid is never reached.
 */
export function snapParameterValue(
  value: number,
  moves: number,
  min: number,
  max: number,
  step: number,
): number {
  const size = Number.isFinite(step) && step > 0 ? step : 1;
  const from = Number.isFinite(value) ? value : min;
  // 0.3 / 0.1 is a little less than 3.
  const last = Math.max(0, Math.floor((max - min) / size + 1e-9));
  const index = Math.min(last, Math.max(0, Math.round((from - min + moves * size) / size)));
  const result = min + index * size;
  const decimals = Math.max(decimalsOf(size), decimalsOf(min));
  return Number(decimals > 100 ? result.toPrecision(15) : result.toFixed(decimals));
}

function decimalsOf(value: number): number {
  const [mantissa = '', exponent = '0'] = String(value).toLowerCase().split('e');
  return Math.max(0, (mantissa.split('.')[1] ?? '').length - Number(exponent));
}
