// Gives an asset the content of another file. Every door that offers it comes here.
import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { extname, join } from 'node:path';
import type { AssetUpdateAnswer } from '../../../config/contracts/asset-operations.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { kindMadeAnew } from '../../../config/contracts/media/made-anew.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { inferAssetMimeType, MAX_IMPORTED_ASSET_BYTES } from '../../assets/media-types.ts';
import { shownMedium, shownName } from '../../assets/shown-media.ts';
import { discardFile, flushNames } from '../../files/atomic-file.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { copyMetered } from '../../files/metered-copy.ts';
import { mimeFor, UNKNOWN_TYPE } from '../../media/delivery/mime-for.ts';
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
  /** What the asset is called from now on. */
  label: string;
  /** With its dot, in small letters. */
  extension: string;
  mimeType?: string;
}

export interface RelinkRequest extends NamedAsset {
  expectedRevision: number;
  canvasId?: string;
  content: NewContent;
  /** Of an asset of another project that it is a copy of from now on. */
  origin?: JsonObject;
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
  given: RelinkRequest,
): Promise<AssetUpdateAnswer> {
  const asset = await liveAsset(context, given);
  // Nobody waits for a film to be made anew that can't be taken then. Photos of phones are made anew under any name.
  const isMadeAnew = asset.kind === 'image' || kindMadeAnew(given.content.extension) === asset.kind;
  if (!isMadeAnew) requireExtension(asset, given.content.extension);
  const request = { ...given, content: await shownContent(given.content) };
  const { projectId, assetId, expectedRevision, canvasId, content, origin } = request;
  const { label, extension } = content;
  requireExtension(asset, extension);
  const facts = await factsOf(context, asset, request);
  const contentVersion = nextVersion(asset);
  const assets = await makeFolderIn(context.storage.roots(projectId).project, 'assets');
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
        ...origin,
        label,
        artifactPath,
        size,
        sha256,
        mimeType: typeOf(asset, content),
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

async function shownContent(content: NewContent): Promise<NewContent> {
  const shown = await shownMedium(content.sourcePath, `file${content.extension}`);
  if (!shown) return content;
  const { path: sourcePath, extension, mimeType } = shown;
  return { sourcePath, label: shownName(content.label, shown), extension, mimeType };
}

const isUsual = ({ kind }: ProjectAsset, extension: string): boolean =>
  EXTENSIONS[kind ?? '']?.includes(extension) === true;

/** Refuses a file that can't be what the asset is. */
function requireExtension(asset: ProjectAsset, extension: string): void {
  const isAsBefore = extname(asset.artifactPath ?? '').toLowerCase() === extension;
  if (asset.kind !== 'file' && !isUsual(asset, extension) && !isAsBefore) {
    throw new Error('asset_relink_extension_invalid');
  }
}

/** A film that is only said to be some file is not played: then it is still of the type that it was. */
function typeOf({ mimeType }: ProjectAsset, { extension, mimeType: declared }: NewContent): string {
  const name = `file${extension}`;
  const types = [mimeFor(name, declared), inferAssetMimeType(undefined, name), mimeType];
  return types.find((type) => type && type !== UNKNOWN_TYPE) ?? UNKNOWN_TYPE;
}

/** Null takes away what the earlier file said: a wrong length is worse than none. */
async function factsOf(
  { mediaProbe }: FileServiceContext,
  asset: ProjectAsset,
  { content, withoutFacts }: RelinkRequest,
): Promise<{ [Fact in keyof MediaFacts]: MediaFacts[Fact] | null }> {
  const { kind } = asset;
  const isPlayed = kind === 'video' || kind === 'audio';
  const refuses = withoutFacts === 'refuse' && isUsual(asset, content.extension);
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
