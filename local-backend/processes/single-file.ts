// ffmpeg takes a picture whose path has "%d" in it for a numbered series, and looks for others than the one that is meant.
const MAY_NAME_SERIES = /%(?:\d*d|[*?[\]{}])/;

/** The name by which ffmpeg and ffprobe read this one file. */
export const singleFile = (path: string): string =>
  MAY_NAME_SERIES.test(path) && !path.includes('|') ? `concat:${path}|` : path;

/** Whoever does mean a series says so with "-f". */
export const withSingleFiles = (args: readonly string[]): string[] =>
  args.map((argument, index) =>
    args[index - 1] === '-i' && args[index - 3] !== '-f' ? singleFile(argument) : argument,
  );
