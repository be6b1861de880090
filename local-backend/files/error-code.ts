/** The system's code of a failed call ("ENOENT"), when the error has one. */
export function errorCode(error: unknown): string | undefined {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return typeof code === 'string' ? code : undefined;
}

/** An error of the system, other than a file that is missing: it says nothing about what the file holds. */
export function isAccessError(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error && errorCode(error) !== 'ENOENT';
}
