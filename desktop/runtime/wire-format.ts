// How values travel between the host and a page: as JSON, with byte arrays and absent values kept.

export interface WireFormat {
  /** With a list for them, long byte arrays are put there in place of the text. */
  encode(value: unknown, long?: Uint8Array[]): string;
  /** The long byte arrays are given in their order. */
  decode(text: string, long?: readonly Uint8Array[]): unknown;
  /** The browser takes many small messages several times faster than a large one. */
  pieces(text: string): string[];
}

/**
 * The page gets this very function as text, so it uses nothing from outside itself.
 * A text is two lines: what JSON can't hold, each with the path of its place, and the JSON itself.
 */
export function wireFormat(): WireFormat {
  type Path = (string | number)[];
  type Extra = [path: Path, bytes?: string | number];
  const longText = 1 << 27;
  const longBytes = 1 << 20;

  const bytesOf = (value: unknown): Uint8Array | null =>
    value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : ArrayBuffer.isView(value)
        ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
        : null;

  /** Answers whether one of the texts is very long. */
  function collect(value: unknown, path: Path, extras: Extra[], long?: Uint8Array[]): boolean {
    if (typeof value === 'string') return value.length > longText;
    if (value === undefined) extras.push([[...path]]);
    if (typeof value !== 'object' || value === null) return false;
    const bytes = bytesOf(value);
    let isLong = false;
    if (bytes && long && bytes.length > longBytes) {
      extras.push([[...path], long.push(bytes) - 1]);
    } else if (bytes) {
      const text = bytes.toBase64();
      extras.push([[...path], text]);
      return text.length > longText;
    } else if (Array.isArray(value)) {
      for (let index = 0; index < value.length; index++) {
        path.push(index);
        if (collect(value[index], path, extras, long)) isLong = true;
        path.pop();
      }
    } else {
      for (const [key, member] of Object.entries(value)) {
        // An absent member stays absent by itself.
        if (member === undefined || member === null) continue;
        path.push(key);
        if (collect(member, path, extras, long)) isLong = true;
        path.pop();
      }
    }
    return isLong;
  }

  function withoutBytes(this: Record<string, unknown>, key: string, value: unknown): unknown {
    return bytesOf(this[key]) ? null : value;
  }

  return {
    encode(value, long) {
      const extras: Extra[] = [];
      const isLong = collect([value], [], extras, long);
      // A text of 256 MiB ends the whole process where JSON is written without a function of our own.
      const first = JSON.stringify(extras, isLong ? withoutBytes : undefined);
      return `${first}\n${JSON.stringify([value], isLong || extras.length ? withoutBytes : undefined)}`;
    },
    decode(text, long = []) {
      const line = text.indexOf('\n');
      const root = JSON.parse(text.slice(line + 1)) as unknown[];
      for (const [path, bytes] of JSON.parse(text.slice(0, line)) as Extra[]) {
        const last = path.pop() ?? 0;
        let place = root as unknown as Record<string | number, unknown>;
        for (const step of path) {
          if (!Object.hasOwn(place, step)) throw new Error('Damaged message');
          place = place[step] as typeof place;
        }
        if (!Object.hasOwn(place, last)) throw new Error('Damaged message');
        place[last] = typeof bytes === 'string' ? Uint8Array.fromBase64(bytes) : long[bytes ?? -1];
      }
      return root[0];
    },
    pieces(text) {
      const size = 1 << 17;
      const pieces: string[] = [];
      for (let start = 0; start < text.length || !start; ) {
        let end = Math.min(text.length, start + size);
        // Half a character would not arrive.
        if (end < text.length && /[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end--;
        pieces.push(text.slice(start, end));
        if (end === text.length) break;
        start = end;
      }
      return pieces;
    },
  };
}
