const two = (value: number) => String(value).padStart(2, '0');

export function shortTime(seconds: number, withTenths = false): string {
  const tenths = Math.round(seconds * 10);
  const whole = Math.floor(tenths / 10);
  const text = `${Math.floor(whole / 60)}:${two(whole % 60)}`;
  return withTenths ? `${text}.${tenths % 10}` : text;
}

/** Down to the frame. */
export function frameTime(seconds: number, frameRate: number): string {
  const frames = Math.round(seconds * frameRate);
  const rate = Math.round(frameRate);
  const whole = Math.floor(frames / rate);
  return `${two(Math.floor(whole / 60))}:${two(whole % 60)}:${two(frames % rate)}`;
}
