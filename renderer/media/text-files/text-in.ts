// The words of a text file, whichever letters it is written in.

/** Many Chinese texts are no UTF-8. `most` is the number of bytes to read: the end may then cut a letter in two. */
export async function textIn(file: Blob, most = file.size): Promise<string> {
  const bytes = new Uint8Array(await file.slice(0, most).arrayBuffer());
  const stream = most < file.size;
  try {
    return new TextDecoder(encodingByMark(bytes), { fatal: true }).decode(bytes, { stream });
  } catch {
    return new TextDecoder('gb18030').decode(bytes, { stream });
  }
}

export const encodingByMark = ([first, second]: Uint8Array): string | undefined => {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
};
