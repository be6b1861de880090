// The words of a text file, whichever letters it is written in.

/** Many Chinese texts are no UTF-8. One that was cut may end within a letter. */
export function decodedText(bytes: Uint8Array, isCut = false): string {
  const options = { stream: isCut };
  try {
    return new TextDecoder(encodingByMark(bytes), { fatal: true }).decode(bytes, options);
  } catch {
    return new TextDecoder('gb18030').decode(bytes, options);
  }
}

export const encodingByMark = ([first, second]: Uint8Array): string | undefined => {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
};
