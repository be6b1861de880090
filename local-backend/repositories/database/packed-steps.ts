// Two steps of undo on one canvas differ in a few of thousands of cards. Steps of large canvases are therefore kept as differences from
// one of them, their base. Each has a file of its own and the base has two, so that no damaged file takes more than one step with it.
import { hash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { constants, type ZstdOptions, zstdCompress, zstdDecompressSync } from 'node:zlib';
import { optionalNames } from '../../files/optional-file.ts';

/** Where the database names each step, and where it lies until it is packed. */
export const STEPS_FOLDER = 'canvases/history/objects';
export const PACKED_FOLDER = 'canvases/history/packed';

/** Of any payload file, once it is whole. */
export const MAX_PAYLOAD_BYTES = 50 * 1024 * 1024;

const STEP = /^([0-9a-f]{64})\.([0-9a-f]{16})\.zst$/;
const BASE = /^([0-9a-f]{16})\.[12]\.zst$/;
const compress = promisify<Uint8Array, ZstdOptions, Buffer>(zstdCompress);

/** Steps are often read one after another, and those of one canvas share a base. */
let latestBase: { path: string; bytes: WeakRef<Buffer> } | undefined;

/** The step and the base that a packed file holds something of. */
export function partsOfPacked(name: string): { step?: string; base?: string } {
  const [, step, base = BASE.exec(name)?.[1]] = STEP.exec(name) ?? [];
  return { ...(step && { step }), ...(base && { base }) };
}

export const packedStepName = (step: string, base: string): string => `${step}.${base}.zst`;
export const baseNames = (base: string): string[] => [`${base}.1.zst`, `${base}.2.zst`];
export const baseNameOf = (step: string): string => step.slice(0, 16);

/** The paths of all steps in the folder of packed ones. */
export const packedSteps = (folder: string): ReadonlyMap<string | undefined, string> =>
  new Map(optionalNames(folder).map((name) => [partsOfPacked(name).step, join(folder, name)]));

/** Who looks through all steps of a project asks for thousands of them in one folder. */
let listed: { folder: string; paths: ReadonlyMap<string | undefined, string> } | undefined;

export function findPackedStep(folder: string, step: string): string | undefined {
  const known = listed?.folder === folder ? listed.paths.get(step) : undefined;
  if (known && existsSync(known)) return known;
  listed = { folder, paths: packedSteps(folder) };
  return listed.paths.get(step);
}

/** The step as it was stored, unless a file was damaged: its digest tells. */
export function readPackedStep(path: string): Buffer {
  return unpacked(readFileSync(path), readBase(dirname(path), partsOfPacked(basename(path)).base ?? ''));
}

export function readBase(folder: string, base: string): Buffer {
  const path = join(folder, base);
  const known = latestBase?.path === path ? latestBase.bytes.deref() : undefined;
  if (known) return known;
  let failure: unknown;
  for (const name of baseNames(base)) {
    try {
      const bytes = readBaseFile(join(folder, name), base);
      latestBase = { path, bytes: new WeakRef(bytes) };
      return bytes;
    } catch (error) {
      failure ??= error;
    }
  }
  throw failure;
}

/** Whether both of its files are sound, as the disk has them now. */
export function isSoundBase(folder: string, base: string): boolean {
  try {
    for (const name of baseNames(base)) readBaseFile(join(folder, name), base);
    return true;
  } catch {
    return false;
  }
}

function readBaseFile(path: string, base: string): Buffer {
  const bytes = unpacked(readFileSync(path));
  if (baseNameOf(hash('sha256', bytes)) !== base) throw new Error('project_payload_integrity_failed');
  return bytes;
}

/** With a base only what differs from it takes room. */
export function packed(bytes: Uint8Array, base?: Uint8Array): Promise<Buffer> {
  if (!base) return compress(bytes, {});
  // Both have to fit into the window, and all of the base into the table in which its texts are looked up.
  const windowLog = Math.ceil(Math.log2(2 * Math.max(bytes.length, base.length, 2 ** 16)));
  const params = {
    [constants.ZSTD_c_compressionLevel]: 1,
    [constants.ZSTD_c_windowLog]: windowLog,
    [constants.ZSTD_c_hashLog]: windowLog - 4,
  };
  return compress(bytes, { dictionary: base, params });
}

function unpacked(bytes: Uint8Array, dictionary?: Uint8Array): Buffer {
  try {
    return zstdDecompressSync(bytes, {
      maxOutputLength: MAX_PAYLOAD_BYTES,
      chunkSize: 2 ** 20,
      ...(dictionary && { dictionary }),
    });
  } catch (cause) {
    throw new Error('project_payload_integrity_failed', { cause });
  }
}
