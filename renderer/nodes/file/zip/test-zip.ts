// Small archives for tests: names and sizes are there, contents are not.

export interface TestZipOptions {
  /** What the end record claims. */
  count?: number;
  /**
   * 0 by default, since the first header is the first byte of the archive.
   */
  offset?: number;
  comment?: string;
}

/**
 * Joins one directory header for each entry, then the end record and the comment. A single "a.txt"
 * without extras gives 46 + 5 + 22 = 73 bytes. count and offset can be set to disagree with the
 * entries, for tests of damaged archives.
 */
export function testZip(
  entries: readonly { name: string | Uint8Array; size?: number; flags?: number; extra?: Uint8Array }[],
  { count = entries.length, offset = 0, comment = '' }: TestZipOptions = {},
): Uint8Array {
  const headers = entries.map(({ name, size = 0, flags = 0, extra = new Uint8Array() }) => {
    const bytes = typeof name === 'string' ? new TextEncoder().encode(name) : name;
    const header = new DataView(new ArrayBuffer(46));
    // The true here and below means little-endian, as ZIP requires. Fields that aren't set stay
    // zero.
    header.setUint32(0, 0x02014b50, true);
    header.setUint16(8, flags, true);
    header.setUint32(24, size, true);
    header.setUint16(28, bytes.length, true);
    header.setUint16(30, extra.length, true);
    return [new Uint8Array(header.buffer), bytes, extra];
  });
  const end = new DataView(new ArrayBuffer(22));
  end.setUint32(0, 0x06054b50, true);
  end.setUint16(10, count, true);
  end.setUint32(16, offset, true);
  end.setUint16(20, comment.length, true);
  const parts = [...headers.flat(), new Uint8Array(end.buffer), new TextEncoder().encode(comment)];
  // The full length is summed first because a Uint8Array can't grow; the loop then lays the parts
  // end to end.
  const zip = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    zip.set(part, at);
    at += part.length;
  }
  return zip;
}
