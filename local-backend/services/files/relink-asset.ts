// Gives an asset the content of another file. Every door that offers it comes here.
import { randomUUID } from 'node:crypto';
import { createReadStream, mkdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { AssetUpdateAnswer } from '../../../config/contracts/asset-operations.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { MAX_IMPORTED_ASSET_BYTES } from '../../assets/media-types.ts';
import { discardFile, flushNames } from '../../files/atomic-file.ts';
import { copyMetered } from '../../files/metered-copy.ts';
import { safeName } from '../../files/safe-file-name.ts';
import { mimeFor } from '../../media/delivery/mime-for.ts';
import {
  type FileServiceContext,
  liveAsset,
  type MediaFacts,
  type NamedAsset,
  nextVersion,
  undoingUnlessTaken,
} from './project-asset-access.ts';

export interface NewContent {
  sourcePath: string;
  /** What the file is called; without it the asset keeps its name. */
  name?: string;
  mimeType?: string;
}

export interface RelinkRequest extends NamedAsset {
  expectedRevision: number;
  canvasId?: string;
  content: NewContent;
  /** Sound and video whose length can't be found out: refused, or taken without one. */
  withoutFacts: 'refuse' | 'accept';
}

const EXTENSIONS: Readonly<Record<string, readonly string[] | undefined>> = {
  video: ['.mp4', '.mov', '.mkv', '.webm'],
  audio: ['.wav', '.mp3', '.m4a', '.aac', '.ogg', '.flac'],
  image: ['.png', '.jpg', '.jpeg', '.webp', '.gif'],
};
const SAFE_EXTENSION = /^\.[a-z0-9]{1,10}$/;

export async function relinkAsset(
  context: FileServiceContext,
  request: RelinkRequest,
): Promise<AssetUpdateAnswer> {
  const { projectId, assetId, expectedRevision, canvasId, content } = request;
  const asset = await liveAsset(context, request);
  const name = relinkedName(asset, content.name);
  const facts = await factsOf(context, asset, request);
  const contentVersion = nextVersion(asset);
  const { assets } = context.storage.roots(projectId);
  mkdirSync(assets, { recursive: true });
  const extension = extname(name).toLowerCase();
  const fileName = `${assetId.replaceAll(/[^A-Za-z0-9_-]/g, '_')}.v${contentVersion}-${randomUUID()}`;
  const artifactPath = join(assets, `${fileName}${SAFE_EXTENSION.test(extension) ? extension : ''}`);
  return undoingUnlessTaken(
    async () => {
      const { sha256, size } = await copyMetered(createReadStream(content.sourcePath), artifactPath, {
        maxBytes: MAX_IMPORTED_ASSET_BYTES,
        tooLarge: 'asset_import_size_invalid',
        flush: true,
      });
      flushNames(assets);
      const patch = {
        label: name,
        artifactPath,
        size,
        sha256,
        mimeType: mimeFor(name, content.mimeType),
        available: true,
        tombstoned: false,
        status: 'ready',
        contentVersion,
        previousBlobId: asset.blobId,
        provenance: relinkProvenance(asset, sha256),
        ...facts,
      };
      return context.repository.updateManagedAsset(projectId, {
        assetId,
        ...(canvasId !== undefined && { canvasId }),
        expectedRevision,
        patch: patch as Partial<ProjectAsset>,
        action: 'asset.relink',
        summary: `重新链接资产 ${assetId}`,
      });
    },
    () => discardFile(artifactPath),
  );
}

/** Refuses a file that can't be what the asset is. */
export function relinkedName(asset: ProjectAsset, given?: string): string {
  const name = safeName(given || asset.label || 'relinked.bin');
  const accepted =
    asset.kind === 'file' || EXTENSIONS[asset.kind ?? '']?.includes(extname(name).toLowerCase());
  if (!accepted) throw new Error('asset_relink_extension_invalid');
  return name;
}

/** Null takes away what the earlier file said: a wrong length is worse than none. */
async function factsOf(
  { mediaProbe }: FileServiceContext,
  { kind }: ProjectAsset,
  { content, withoutFacts }: RelinkRequest,
): Promise<{ [Fact in keyof MediaFacts]: MediaFacts[Fact] | null }> {
  const isPlayed = kind === 'video' || kind === 'audio';
  const refuses = withoutFacts === 'refuse';
  let found: MediaFacts | undefined;
  try {
    found = isPlayed ? await mediaProbe?.probe(content.sourcePath) : undefined;
  } catch (error) {
    if (refuses) throw error;
  }
  if (isPlayed && !found && refuses) throw new Error('asset_relink_probe_unavailable');
  const { duration = null, width = null, height = null, codec = null } = found ?? {};
  // The picture of a song is its cover.
  return kind === 'audio' ? { duration, codec } : { duration, width, height, codec };
}

function relinkProvenance({ provenance, blobId }: ProjectAsset, sha256: string) {
  const before = objectOf(provenance);
  const originalProducer = before.originalProducer || before.producer;
  const originalRenderMode = before.originalRenderMode || before.renderMode;
  return {
    producer: 'user-relink',
    source: 'local-file',
    sha256,
    previousBlobId: blobId,
    ...(originalProducer ? { originalProducer } : {}),
    ...(originalRenderMode ? { originalRenderMode } : {}),
  };
}
