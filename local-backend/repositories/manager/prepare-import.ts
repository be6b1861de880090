// What an import needs time for and no lock: it is done while others go on working on the project.
import { basename, join } from 'node:path';
import type { SingleAssetImport } from '../../../config/contracts/asset-operations.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { kindMadeAnew } from '../../../config/contracts/media/made-anew.ts';
import { importMediaMetadata } from '../../assets/import-media-metadata.ts';
import { shownMedium, shownName } from '../../assets/shown-media.ts';
import { isFile } from '../../files/path-facts.ts';
import { stageImport } from '../imports/staged-content.ts';
import { isKeptOutput, requireKeptFile } from './owned-imports.ts';
import type { ProjectAccess } from './project-access.ts';

export interface PreparedImport {
  /** Those of the call, with the payload that is to be imported in place of the given one. */
  args: unknown[];
  /** Once the import has ended, however it did. */
  end(): void;
}

/** Its payload comes after the basis. */
const GUARDED = 'importGeneratedAsset';
const IMPORTS: ReadonlySet<string> = new Set(['importAsset', 'importAssets', GUARDED]);

/** Nothing for other operations, and for imports that do their own preparation. */
export async function prepareImport(
  access: ProjectAccess,
  method: string,
  args: readonly unknown[],
): Promise<PreparedImport | undefined> {
  const position = method === GUARDED ? 2 : 1;
  const projectId = args[0] as string;
  const given = args[position];
  if (!IMPORTS.has(method) || !isObject(given) || !access.projectExists(projectId)) return undefined;
  const directory = access.projectDirectory(projectId);
  for (const item of [given, ...listOf(given.items)].filter(isObject)) {
    requireKeptFile(item as unknown as SingleAssetImport, directory);
  }
  if (isKeptOutput(given as unknown as SingleAssetImport)) return undefined;
  const payload = await importMediaMetadata(await withShownMedia(given));
  const end = await stageImport(payload, {
    projectsRoot: access.projectsRoot,
    assetDirectory: join(directory, 'assets'),
    store: access.stores.get(projectId),
  });
  return { args: args.with(position, payload), end };
}

async function withShownMedia(payload: JsonObject): Promise<JsonObject> {
  if (!Array.isArray(payload.items)) return shown(payload);
  const items = payload.items.map((item) => (isObject(item) ? shown(item) : item));
  return { ...payload, items: await Promise.all(items) };
}

/** What is wrong with a file is told by the import. */
async function shown(item: JsonObject): Promise<JsonObject> {
  const { sourcePath, metadata, kind, replaceEmptyNode } = item;
  if (typeof sourcePath !== 'string' || !isFile(sourcePath)) return item;
  const medium = await shownMedium(sourcePath);
  if (!medium) {
    // Nobody can look at it, but it is there.
    const isKept = kindMadeAnew(sourcePath) === kind && !replaceEmptyNode;
    return isKept ? { ...item, kind: 'file' } : item;
  }
  const { sha256: _, byteSize: __, ...given } = item;
  const { name } = objectOf(metadata);
  return {
    ...given,
    sourcePath: medium.path,
    mimeType: medium.mimeType,
    label: shownName(textOf(item.label) || basename(sourcePath), medium),
    ...(isText(name) && { metadata: { ...objectOf(metadata), name: shownName(name, medium) } }),
  };
}
