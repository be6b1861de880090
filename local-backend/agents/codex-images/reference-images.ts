// The pictures that a request goes by. They are handed to the tool, and have to be the same when its work comes back.

import { lstatSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { withoutWhereabouts } from '../../assets/without-whereabouts.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';

export interface AssetSource {
  readonly repository: {
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  };
  readonly storage: Pick<ProjectFileStorage, 'resolveAsset'>;
}

export interface Conditioning extends JsonObject {
  readonly assetId: string;
  readonly sha256: string;
  readonly size: number;
  readonly contentVersion: number;
  readonly kind: 'image';
}

/**
 * Both limits count bytes on disk and are themselves allowed: four pictures of 8 MiB make exactly
 * 32 MiB and pass, and one more byte in a fifth fails.
 */
const MAX_FILE_BYTES = 8 * 1024 ** 2;
const MAX_TOTAL_BYTES = 32 * 1024 ** 2;
const READY: readonly unknown[] = ['ready', 'saved'];

const changed = () => failure('CODEX_IMAGE_REFERENCE_CHANGED');

/**
 * Gives nothing for an asset that is gone, tombstoned, without a file or no image; `available`
 * counts against it only when it is exactly false. The status is left to the caller:
 * `readReferenceImages` asks for it, `requireSameReferences` doesn't. An asset without a version
 * counts as version 1.
 */
async function imageAsset(
  { repository, storage }: AssetSource,
  projectId: string,
  assetId: string,
): Promise<{ asset: ProjectAsset; file: string; contentVersion: number } | undefined> {
  const asset = await repository.getAsset(projectId, assetId);
  const isThere = asset?.artifactPath && !asset.tombstoned && asset.available !== false;
  if (!isThere || asset.kind !== 'image') return undefined;
  const file = storage.resolveAsset(projectId, asset.artifactPath!);
  return { asset, file, contentVersion: asset.contentVersion ?? 1 };
}

/**
 * Goes through the ids one by one, so both lists keep their order. An id given twice is read twice
 * and counts twice towards the total. One bad picture fails the whole request.
 */
export async function readReferenceImages(
  source: AssetSource & { mediaProbe: Pick<MediaProbeService, 'inspect'> },
  projectId: string,
  assetIds: readonly string[],
): Promise<{ imageInputs: object[]; conditioning: Conditioning[] }> {
  const imageInputs: object[] = [];
  const conditioning: Conditioning[] = [];
  let total = 0;
  for (const assetId of assetIds) {
    const found = await imageAsset(source, projectId, assetId);
    if (!found || !READY.includes(found.asset.status)) throw failure('CODEX_IMAGE_REFERENCE_NOT_FOUND');
    const { file, contentVersion } = found;
    // Asked before the file is read into memory, so that an oversized one is never loaded.
    // `lstatSync` doesn't follow links: a link is no file here and is refused with the size code.
    const status = lstatSync(file);
    total += status.size;
    if (!status.isFile() || status.size > MAX_FILE_BYTES || total > MAX_TOTAL_BYTES) {
      throw failure('CODEX_IMAGE_REFERENCE_SIZE_INVALID');
    }
    const { mimeType } = await source.mediaProbe.inspect(file, 'image');
    // Hashes the file as it is stored, not the bytes that go out, which pass through
    // `withoutWhereabouts` first. `requireSameReferences` hashes the stored file again, so both
    // have to keep to it.
    const { sha256, size } = await hashInBlocks(file);
    const bytes = withoutWhereabouts(await readFile(file));
    imageInputs.push({ type: 'image', url: `data:${mimeType};base64,${bytes.toString('base64')}` });
    conditioning.push({ assetId, sha256, size, contentVersion, kind: 'image' });
  }
  return { imageInputs, conditioning };
}

/** Against what was noted of them. Of one without a note, only the first version is known to be the same. */
export async function requireSameReferences(
  source: AssetSource,
  projectId: string,
  assetIds: readonly string[],
  conditioning: readonly unknown[],
): Promise<void> {
  const notes = conditioning.map(objectOf);
  for (const assetId of assetIds) {
    const found = await imageAsset(source, projectId, assetId);
    if (!found) throw changed();
    const { asset, file, contentVersion } = found;
    const noted = notes.find((note) => note.assetId === assetId) ?? {
      contentVersion: 1,
      sha256: asset.sha256,
    };
    // The version is compared first, so a file with another version isn't hashed at all. Noted as
    // 2 and now 3, it has changed; without a note it is held against 1, so an asset at version 2
    // fails even if its bytes match its own `sha256`.
    const isSame =
      contentVersion === noted.contentVersion && (await hashInBlocks(file)).sha256 === noted.sha256;
    if (!isSame) throw changed();
  }
}
