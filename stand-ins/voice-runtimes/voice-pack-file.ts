// A pack of voices as NumPy writes it, without the arrays: only its list of names is ever read.
import { closeSync, mkdirSync, openSync, truncateSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';

export interface PackChange {
  /** Where the list begins: as much lies before it. */
  readonly start?: number;
  readonly comment?: string;
  /** Of each entry: 0 or 8 for what may be in a pack. */
  readonly method?: number;
  readonly flags?: number;
  readonly size?: number;
  /** Bytes behind the end. */
  readonly more?: number;
  readonly disk?: number;
}

export function placeVoicePack(file: string, names: readonly string[], change: PackChange = {}): void {
  const { start = 64, comment = '', method = 0, flags = 0, size = 1, more = 0, disk = 0 } = change;
  const directory = Buffer.concat(
    names.map((name) => {
      const header = Buffer.alloc(46);
      header.writeUInt32LE(0x02014b50, 0);
      header.writeUInt16LE(flags, 8);
      header.writeUInt16LE(method, 10);
      header.writeUInt32LE(size, 24);
      header.writeUInt16LE(name.length, 28);
      return Buffer.concat([header, Buffer.from(name)]);
    }),
  );
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  end.writeUInt16LE(disk, 4);
  for (const at of [8, 10]) end.writeUInt16LE(names.length, at);
  end.writeUInt32LE(directory.length, 12);
  end.writeUInt32LE(start, 16);
  end.writeUInt16LE(comment.length, 20);
  const tail = Buffer.concat([directory, end, Buffer.from(comment), Buffer.alloc(more)]);
  mkdirSync(dirname(file), { recursive: true });
  const handle = openSync(file, 'w');
  writeSync(handle, tail, 0, undefined, start);
  closeSync(handle);
  truncateSync(file, start + tail.length);
}
