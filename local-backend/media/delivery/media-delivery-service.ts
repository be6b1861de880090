// Decides which file may be sent for an asset, under which type, and whether it is still the one that the project has on
// record. It sends no bytes itself.

import { lstat } from 'node:fs/promises';
import type {
  FileDelivery,
  FileReading,
  ReadabilityCheck,
  TextPreview,
} from '../../../config/contracts/asset-requests.ts';
import { projectIdFrom, requireIdentifier } from '../../../config/contracts/identifiers.ts';
import { isPresentAsset, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { mimeEssence } from '../../../config/contracts/values/mime-essence.ts';
import type { FileDigests } from '../../files/file-digests.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { mediaFileVersion, mediaIdentity } from './media-identity.ts';
import { mimeFor } from './mime-for.ts';

export interface MediaDeliveryDescriptor {
  projectId: string;
  assetId: string;
  filePath: string;
  size: number;
  sha256: string;
  mimeType: string;
  label?: string;
}

/** Without a digest: a long film starts at once, and `version` tells whether its file was changed. */
export interface MediaStreamDescriptor {
  projectId: string;
  assetId: string;
  filePath: string;
  size: number;
  version: string;
  mimeType: string;
}

/**
 * `readable` tells the two apart: only a file that passed every check has a path and a size, and
 * only a failure has a reason. `input` is repeated as it was asked, so that answers can be matched
 * to questions.
 */
export type ReadabilityObservation =
  | { input: string; readable: true; path: string; bytes: number }
  | { input: string; readable: false; reason: string };

export interface AssetTextPreview {
  projectId: string;
  assetId: string;
  text: string;
  truncated: boolean;
}

type StoredAsset = Pick<
  ProjectAsset,
  'artifactPath' | 'mimeType' | 'sha256' | 'label' | 'tombstoned' | 'available'
>;

export interface AssetReader {
  getAsset(projectId: string, assetId: string): Promise<StoredAsset | null | undefined>;
  /** Reads the covers in the project list, without opening the project. */
  getProjectCoverAsset(projectId: string, assetId: string): Promise<StoredAsset | null | undefined>;
}

export type MediaDeliveryService = ReturnType<typeof createMediaDeliveryService>;

/**
 * Lengths of text in UTF-16 units, as `slice` counts them: the first where the request names no
 * usable number, the second as a ceiling.
 */
const PREVIEW = { usual: 200, longest: 4000 };

export function createMediaDeliveryService(
  repository: AssetReader,
  storage: Pick<ProjectFileStorage, 'resolveAsset' | 'readText'>,
  digests: FileDigests,
) {
  // Reads the record, finds the file and takes its digest, which costs a pass over the content
  // unless the digest service already knows it. `thumbnail`, `textPreview` and `observed` build on
  // this, so a check added here holds for them too.
  async function descriptor(request: FileDelivery): Promise<MediaDeliveryDescriptor> {
    const projectId = projectIdFrom(request);
    const { assetId, previewOnly } = request;
    // The flag counts as a boolean and as the text 'true'; any other value, 'false' or 1 included,
    // goes to the ordinary lookup.
    const isCover = previewOnly === true || previewOnly === 'true';
    const asset = present(
      await repository[isCover ? 'getProjectCoverAsset' : 'getAsset'](projectId, assetId),
    );
    const filePath = storage.resolveAsset(projectId, String(asset.artifactPath ?? ''));
    const { size, sha256 } = await digests.digestOf(filePath);
    // A record without a digest has nothing to compare, and its file passes with the digest just
    // taken.
    if (asset.sha256 && asset.sha256 !== sha256) throw new Error('asset_integrity_mismatch');
    const mimeType = mimeFor(filePath, asset.mimeType);
    return { projectId, assetId, filePath, size, sha256, mimeType, label: asset.label };
  }

  // The way for players. The request is unknown here, so `mediaIdentity` checks it first and also
  // accepts a key scoped to the project.
  async function streamDescriptor(request: unknown): Promise<MediaStreamDescriptor> {
    const { projectId, assetId } = mediaIdentity(request);
    const asset = present(await repository.getAsset(projectId, assetId));
    const filePath = storage.resolveAsset(projectId, String(asset.artifactPath ?? ''));
    // `lstat` doesn't follow a symbolic link, so a link is no regular file to `mediaFileVersion`,
    // which refuses it just as it refuses an empty file.
    const status = await lstat(filePath);
    const version = mediaFileVersion(status);
    const mimeType = mimeFor(filePath, asset.mimeType);
    // A record without a type is judged by the extension: "clip.mp4" becomes video/mp4 and passes,
    // "notes.txt" becomes text/plain and is refused.
    if (!/^(?:video|audio)\//i.test(mimeType)) throw new Error('project_media_type_invalid');
    return { projectId, assetId, filePath, size: status.size, version, mimeType };
  }

  // Turns a failure into an answer, a malformed identifier included, so that one bad input doesn't
  // end the whole list.
  async function observed(projectId: string, input: string): Promise<ReadabilityObservation> {
    try {
      const { filePath, size } = await descriptor({
        projectId,
        assetId: requireIdentifier(input, 'asset_id'),
      });
      return { input, readable: true, path: filePath, bytes: size };
    } catch (error) {
      return { input, readable: false, reason: (error as Error).message };
    }
  }

  return Object.freeze({
    descriptor,
    streamDescriptor,

    /** One after another: an agent asks for many, and somebody may be watching a film. */
    async readability(request: ReadabilityCheck): Promise<ReadabilityObservation[]> {
      const projectId = projectIdFrom(request);
      const observations: ReadabilityObservation[] = [];
      // The set drops repeated inputs and keeps the order of first mention: a, b, a gives two
      // observations, a and b.
      for (const input of new Set(request.inputs)) observations.push(await observed(projectId, input));
      return observations;
    },

    async thumbnail(request: FileReading): Promise<MediaDeliveryDescriptor> {
      // Nothing is scaled down: the descriptor is that of the full picture.
      const found = await descriptor(request);
      if (!found.mimeType.startsWith('image/')) throw new Error('asset_thumbnail_unavailable');
      return found;
    },

    async textPreview(request: TextPreview): Promise<AssetTextPreview> {
      const { projectId, assetId, filePath, mimeType } = await descriptor(request);
      // Missing, unreadable and zero all become 200, and so does 0.7, which is cut to 0 first. The
      // next line then bounds the rest: -5 becomes 1 and 9000 becomes 4000.
      const asked = Math.trunc(Number(request.chars)) || PREVIEW.usual;
      const length = Math.max(1, Math.min(PREVIEW.longest, asked));
      // JSON is compared by its essence because `mimeFor` may answer it with a charset behind it.
      if (!mimeType.startsWith('text/') && mimeEssence(mimeType) !== 'application/json') {
        throw new Error('asset_text_preview_unavailable');
      }
      // The whole text is read, since its full length decides `truncated`: at a length of 200, a
      // text of 200 is complete and one of 201 is not.
      const text = storage.readText(filePath);
      return { projectId, assetId, text: text.slice(0, length), truncated: text.length > length };
    },
  });
}

/**
 * Every lookup here passes through this, so a missing record and one that doesn't count as present
 * end in the same error.
 */
function present(asset: StoredAsset | null | undefined): StoredAsset {
  if (!isPresentAsset(asset)) throw new Error('asset_not_found');
  return asset;
}
