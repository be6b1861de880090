/** The system's code of a failed call ("ENOENT"), when the error has one. */
export function errorCode(error: unknown): string | undefined {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return typeof code === 'string' ? code : undefined;
}

/** An error of the system, other than a file that is missing: it says nothing about what the file holds. */
export function isAccessError(error: unknown): boolean {
  const code = errorCode(error);
  return code !== undefined && code !== 'ENOENT' && /^E[A-Z0-9]+$/.test(code);
}

/** Somebody has to make room first. */
export const isDiskFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(errorCode(error) ?? '');

/** Nothing can be written now: the disk is full, or closed to this user. What is there can still be read. */
export function isWriteRefusal(error: unknown): boolean {
  return isDiskFull(error) || ['EROFS', 'EACCES', 'EPERM'].includes(errorCode(error) ?? '');
}
