// Unpacks the archive of a package into a folder of its own, and writes nothing anywhere else.
import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { extract } from 'tar-stream';
import { failure } from '../../../config/contracts/failure.ts';
import { archivePath } from '../../../config/contracts/motion/motion-archive.ts';

const MAX_UNPACKED_BYTES = 160 * 1024 * 1024;
const MAX_ENTRIES = 20_000;

/** `room` is what all packages of a project may still take together. Answers what this one takes. */
export async function unpackPackage(
  archive: Uint8Array,
  name: string,
  target: string,
  room: number,
): Promise<number> {
  const roots = ['package', name.split('/').at(-1)];
  const unpacked = await promisify(gunzip)(archive, { maxOutputLength: MAX_UNPACKED_BYTES });
  // One small archive, locked under many names, would fill the disk.
  if (unpacked.length > room) throw failure('motion_packages_large');
  const entries = extract();
  entries.end(unpacked);
  let root: string | undefined;
  let count = 0;
  for await (const entry of entries) {
    const { name: written, type } = entry.header;
    const path = written.replace(/^\.\//, '').replace(/\/$/, '');
    const [top = ''] = path.split('/', 1);
    if (root === undefined && roots.includes(top)) root = top;
    if (path === root && type === 'directory') {
      entry.resume();
      continue;
    }
    const below = top === root ? path.slice(top.length + 1) : '';
    count += 1;
    const isFitting =
      below !== '' &&
      archivePath(`work/${below}`) &&
      (type === 'file' || type === 'directory') &&
      count <= MAX_ENTRIES;
    if (!isFitting) throw failure('motion_package_files', { path: written });
    const place = join(target, ...below.split('/'));
    if (type === 'directory') {
      await mkdir(place, { recursive: true });
      entry.resume();
    } else {
      await mkdir(dirname(place), { recursive: true });
      await pipeline(entry, createWriteStream(place, { flags: 'wx' }));
    }
  }
  return unpacked.length;
}
