/**
 * Treats launch arguments as text with one argument a line, and switches single flags by
 * splitting, filtering and joining it again. Blank lines and outer spaces are lost on the way.
 */
const MEMORY_MODES = ['--lowvram', '--highvram', '--novram', '--cpu'];

export const COMFY_LAUNCH_FLAG_PRESETS: readonly string[] = [
  ...MEMORY_MODES,
  '--preview-method auto',
  '--preview-method taesd',
  '--disable-auto-launch',
  '--fast-disk',
  '--disable-smart-memory',
];

/** One argument a line. */
export function splitLaunchArgs(text: string): string[] {
  return text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
}

/** Switches a flag in the text. At most one memory mode holds. */
export function toggleLaunchFlag(text: string, flag: string, on: boolean): string {
  const lines = splitLaunchArgs(text);
  // Compares whole lines, so '--preview-method auto' is one flag. With -1 for an absent flag,
  // switching off removes nothing.
  const at = lines.indexOf(flag);
  if (!on) return lines.filter((_, index) => index !== at).join('\n');
  const others = MEMORY_MODES.includes(flag)
    ? lines.filter((line) => line === flag || !MEMORY_MODES.includes(line))
    : lines;
  // A flag already present keeps its place; a new one goes last.
  return (at < 0 ? [...others, flag] : others).join('\n');
}
