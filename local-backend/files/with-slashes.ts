/** A path of Windows as every other system writes it. */
export const withSlashes = (path: string): string => path.replaceAll('\\', '/');
