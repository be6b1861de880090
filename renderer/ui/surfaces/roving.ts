/** The place that a list's arrow, Home or End key leads to, or nothing for any other key. */
export function rovingTarget(
  key: string,
  at: number,
  count: number,
  axis: 'vertical' | 'horizontal' = 'vertical',
) {
  if (count === 0) return undefined;
  const [back, on] = axis === 'vertical' ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight'];
  if (key === on) return (at + 1) % count;
  if (key === back) return at < 0 ? count - 1 : (at - 1 + count) % count;
  if (key === 'Home') return 0;
  if (key === 'End') return count - 1;
  return undefined;
}
