// Puts pictures that a page has taken into a project's upload folder: all of a batch, or none.
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { DEFAULT_PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isText, objectOf } from '../../../config/contracts/json-values.ts';
import type { StagedSnapshots } from '../../../config/contracts/media/director-snapshots.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { makeFolderIn } from '../../files/folder-in.ts';

interface Snapshot {
  readonly id: string;
  readonly bytes: Buffer;
}

export const STAGING_PATH = '.vesk/.tmp/uploads';

const MAX_FILES = 8;
const MAX_FILE_BYTES = 16 * 1024 ** 2;
const MAX_BATCH_BYTES = 64 * 1024 ** 2;
const ID = /^(?!\.)(?!.*\.\.)[A-Za-z0-9_.-]{1,120}$/;
const PROJECT = /^[A-Za-z0-9][A-Za-z0-9_-]{0,119}$/;
const JPEG_ADDRESS = /^data:image\/jpeg;base64,([A-Za-z0-9+/]+={0,2})$/;

export function createSnapshotStagingService({ projectsRoot }: { projectsRoot: string }) {
  return Object.freeze({
    async stage(request: unknown): Promise<StagedSnapshots> {
      const { projectId = DEFAULT_PROJECT_ID, captures } = objectOf(request);
      const isProject = isText(projectId) && PROJECT.test(projectId);
      if (!isProject || !existsSync(join(projectsRoot, projectId))) throw failure('project_id_invalid');
      return stageDirectorSnapshotBatch(join(projectsRoot, projectId), captures);
    },
  });
}

export async function stageDirectorSnapshotBatch(
  project: string,
  captures: unknown,
): Promise<StagedSnapshots> {
  if (
    !isAbsolute(project) ||
    !Array.isArray(captures) ||
    captures.length < 1 ||
    captures.length > MAX_FILES
  ) {
    throw failure('INVALID_BATCH');
  }
  const snapshots = readSnapshots(captures);
  const folder = ensureContained(project, join(project, STAGING_PATH));
  await makeFolderIn(project, ...STAGING_PATH.split('/'));
  const token = `${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`;
  const files = snapshots.map(({ id, bytes }) => ({
    bytes,
    temporary: join(folder, `.${id}.${token}.tmp`),
    final: join(folder, `${id}.jpg`),
  }));
  const made: string[] = [];
  try {
    for (const { bytes, temporary, final } of files) {
      if (existsSync(final)) throw failure('TARGET_EXISTS');
      made.push(temporary);
      await writeFile(temporary, bytes, { flag: 'wx' });
    }
    for (const { temporary, final } of files) {
      await rename(temporary, final);
      made.push(final);
    }
  } catch (error) {
    await Promise.all(made.map((file) => rm(file, { force: true }).catch(() => {})));
    throw error;
  }
  return { ok: true, paths: snapshots.map(({ id }) => `${STAGING_PATH}/${id}.jpg`) };
}

/** Everything is looked at before anything is written. */
function readSnapshots(captures: readonly unknown[]): Snapshot[] {
  const ids = captures.map((capture) => objectOf(capture).id);
  if (!ids.every((id) => isText(id) && ID.test(id))) throw failure('INVALID_ID');
  if (new Set(ids).size !== ids.length) throw failure('DUPLICATE_ID');
  const snapshots = captures.map((capture, index) => ({
    id: String(ids[index]),
    bytes: jpegOf(objectOf(capture).dataUrl),
  }));
  const size = snapshots.reduce((total, { bytes }) => total + bytes.length, 0);
  if (size > MAX_BATCH_BYTES) throw failure('BATCH_TOO_LARGE');
  return snapshots;
}

function jpegOf(address: unknown): Buffer {
  const [, text = ''] = (isText(address) && JPEG_ADDRESS.exec(address)) || [];
  const bytes = Buffer.from(text, 'base64');
  const isJpeg =
    bytes.length >= 4 &&
    bytes.length <= MAX_FILE_BYTES &&
    bytes.readUInt16BE(0) === 0xffd8 &&
    bytes.readUInt16BE(bytes.length - 2) === 0xffd9;
  if (!isJpeg) throw failure('INVALID_JPEG');
  return bytes;
}
