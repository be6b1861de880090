/** For people: "335 MB", "1.4 GB". */
export function formatByteCount(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB', 'TB'];
  // Below 1 the logarithm is negative or -Infinity, hence power 0; 1536 gives power 1 and "1.5
  // KB".
  const power = bytes < 1 ? 0 : Math.min(units.length - 1, Math.floor(Math.log(bytes) / Math.log(1024)));
  const value = bytes / 1024 ** power;
  return `${power === 0 || value >= 100 ? Math.round(value) : value.toFixed(1)} ${units[power]}`;
}
