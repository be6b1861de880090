// The file that an edit began with. Nothing made of it may be stored once it, or what shows it, is another one.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { contentVersionOf, isPresentAsset } from '../../../config/contracts/project-asset.ts';
import type { FileIdentity } from '../../files/file-identity.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { AssetFiles } from '../transform/transform-source.ts';

export interface FrozenSource {
  readonly assetId: string;
  readonly sha256: string | undefined;
  readonly contentVersion: number;
  readonly artifactPath: string;
  readonly kind: string | undefined;
  readonly file: string;
  /** With its content, it is still the same asset. */
  isUnchanged(): Promise<boolean>;
  /** Reads the whole file. */
  hash(): Promise<FileIdentity>;
}

/** Nothing when the asset is gone, or has no file that can be read. */
export async function freezeSource(
  { repository, storage }: AssetFiles,
  projectId: string,
  assetId: string,
): Promise<FrozenSource | undefined> {
  const read = async () => {
    const asset = await repository.getAsset(projectId, assetId);
    return isPresentAsset(asset) && asset.artifactPath ? asset : undefined;
  };
  const found = await read();
  if (!found?.artifactPath) return undefined;
  const { sha256, artifactPath, kind } = found;
  const contentVersion = contentVersionOf(found);
  const file = storage.resolveAsset(projectId, artifactPath);
  return {
    assetId,
    sha256,
    contentVersion,
    artifactPath,
    kind,
    file,
    async isUnchanged() {
      const now = await read();
      return now !== undefined && now.sha256 === sha256 && contentVersionOf(now) === contentVersion;
    },
    hash: () => hashInBlocks(file),
  };
}

export function showsSource(
  { document }: Pick<ProjectSnapshot, 'document'>,
  nodeId: string | undefined,
  assetId: string,
): boolean {
  const node = document.nodes.find(({ id }) => id === nodeId);
  return node !== undefined && currentProjectMediaAssetId(node) === assetId;
}
