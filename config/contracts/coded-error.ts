/** An error that callers tell apart by its code, which is also its message unless another one is given. */
export function codedError(
  code: string,
  { message = code, ...details }: { message?: string; [detail: string]: unknown } = {},
): Error & { code: string } {
  return Object.assign(new Error(message), details, { code });
}
