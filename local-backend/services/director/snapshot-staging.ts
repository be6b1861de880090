// Puts pictures that a page has taken into a project's upload folder: all of a batch, or none.
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { SnapshotBatch, StagedSnapshots } from '../../../config/contracts/media/director-snapshots.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { makeFolderIn } from '../../files/folder-in.ts';

interface Snapshot {
  readonly id: string;
  readonly bytes: Buffer;
}

export const STAGING_PATH = '.vesk/.tmp/uploads';

const MAX_FILE_BYTES = 16 * 1024 ** 2;
const MAX_BATCH_BYTES = 64 * 1024 ** 2;
/**
 * Nothing but plain base64 may follow, at least one character of it and no line breaks.
 */
const JPEG_ADDRESS = /^data:image\/jpeg;base64,([A-Za-z0-9+/]+={0,2})$/;

export function createSnapshotStagingService({ projectsRoot }: { projectsRoot: string }) {
  return Object.freeze({
    async stage(request: SnapshotBatch): Promise<StagedSnapshots> {
      const project = join(projectsRoot, projectIdFrom(request));
      // Asked before anything else, as making the upload folder would otherwise bring a missing
      // project's folder into being.
      if (!existsSync(project)) throw failure('project_id_invalid');
      return stageIn(project, readSnapshots(request.captures));
    },
  });
}

async function stageIn(project: string, snapshots: readonly Snapshot[]): Promise<StagedSnapshots> {
  const folder = ensureContained(project, join(project, STAGING_PATH));
  await makeFolderIn(project, ...STAGING_PATH.split('/'));
  // Keeps the temporary names of two batches apart, even when both bring the same ids.
  const token = `${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`;
  const files = snapshots.map(({ id, bytes }) => ({
    bytes,
    temporary: join(folder, `.${id}.${token}.tmp`),
    final: join(folder, `${id}.jpg`),
  }));
  // All files that this batch may have to take away again, under their temporary or their final
  // names.
  const made: string[] = [];
  try {
    for (const { bytes, temporary, final } of files) {
      if (existsSync(final)) throw failure('TARGET_EXISTS');
      // Noted before the writing, so that a half-written file is removed too.
      made.push(temporary);
      await writeFile(temporary, bytes, { flag: 'wx' });
    }
    // Starts only when every picture is written in full. The temporary files lie in the same
    // folder, so this is a mere change of name.
    for (const { temporary, final } of files) {
      await rename(temporary, final);
      made.push(final);
    }
  } catch (error) {
    // If the third of three can't be renamed, the two already in place go as well. Names that are
    // gone are passed over, and trouble in clearing up doesn't hide the first error.
    await Promise.all(made.map((file) => rm(file, { force: true }).catch(() => {})));
    throw error;
  }
  return { ok: true, paths: snapshots.map(({ id }) => `${STAGING_PATH}/${id}.jpg`) };
}

/** Everything is looked at before anything is written. */
function readSnapshots(captures: SnapshotBatch['captures']): Snapshot[] {
  // Two equal ids would end in one file name.
  if (new Set(captures.map(({ id }) => id)).size !== captures.length) throw failure('DUPLICATE_ID');
  const snapshots = captures.map(({ id, dataUrl }) => ({ id, bytes: jpegOf(dataUrl) }));
  // Counts decoded bytes: four pictures of the full 16 MiB just fit, and any more is too much.
  const size = snapshots.reduce((total, { bytes }) => total + bytes.length, 0);
  if (size > MAX_BATCH_BYTES) throw failure('BATCH_TOO_LARGE');
  return snapshots;
}

function jpegOf(address: string): Buffer {
  // An address of another form gives no text, hence no bytes, and fails on the length before its
  // first bytes are read.
  const [, text = ''] = JPEG_ADDRESS.exec(address) ?? [];
  const bytes = Buffer.from(text, 'base64');
  const isJpeg =
    bytes.length >= 4 &&
    bytes.length <= MAX_FILE_BYTES &&
    bytes.readUInt16BE(0) === 0xffd8 &&
    bytes.readUInt16BE(bytes.length - 2) === 0xffd9;
  if (!isJpeg) throw failure('INVALID_JPEG');
  return bytes;
}
