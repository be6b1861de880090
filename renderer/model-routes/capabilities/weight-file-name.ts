/** By which two places of one model file are told to be the same. */
export const weightFileName = (path: string): string =>
  path.replaceAll('\\', '/').split('/').at(-1)!.toLowerCase();
