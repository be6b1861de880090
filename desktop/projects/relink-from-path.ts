// Links an asset to another file of this machine, under the codes that pages know.
import { lstatSync } from 'node:fs';
import { basename, extname, isAbsolute } from 'node:path';
import type { AssetUpdateAnswer } from '../../config/contracts/asset-operations.ts';
import { renamed, thrown } from '../../config/contracts/failure.ts';
import type { FileServiceContext } from '../../local-backend/services/files/project-asset-access.ts';
import { relinkAsset } from '../../local-backend/services/files/relink-asset.ts';

/** Of what a page sends, or has an asset linked to. */
export const MAX_GIVEN_BYTES = 100 * 1024 ** 2;

const MAX_LABEL = 160;

const CODES: Readonly<Record<string, string>> = {
  asset_not_found: 'ASSET_RELINK_NOT_FOUND',
  asset_relink_extension_invalid: 'ASSET_RELINK_EXTENSION_INVALID',
};

export async function relinkFromPath(
  context: FileServiceContext,
  request: {
    projectId: string;
    assetId: string;
    expectedRevision: number;
    sourcePath: unknown;
    name?: string;
  },
): Promise<AssetUpdateAnswer> {
  const { sourcePath, name, ...target } = request;
  const isNamed = typeof sourcePath === 'string' && isAbsolute(sourcePath);
  const found = isNamed && lstatSync(sourcePath, { throwIfNoEntry: false });
  if (!found) throw new Error('ASSET_RELINK_SOURCE_MISSING');
  if (!found.isFile() || found.size < 1 || found.size > MAX_GIVEN_BYTES) {
    throw new Error('ASSET_RELINK_SIZE_INVALID');
  }
  try {
    return await relinkAsset(context, {
      ...target,
      content: {
        sourcePath,
        label: labelOf(name) || labelOf(sourcePath),
        extension: extname(sourcePath).toLowerCase(),
      },
      withoutFacts: 'accept',
    });
  } catch (error) {
    throw thrown(renamed(error, CODES));
  }
}

/** Only shown: the project gives the file a name of its own. */
const labelOf = (path = ''): string =>
  basename(path)
    .replaceAll(/\p{Cc}/gu, '')
    .trim()
    .slice(0, MAX_LABEL);
