// Tells whether media can be read, without decoding or changing anything.
import { lstat } from 'node:fs/promises';
import { isAbsolute, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import { failure } from '../../config/contracts/failure.ts';
import { isNonBlank, isText } from '../../config/contracts/json-values.ts';
import type { ReadabilityObservation } from '../../config/contracts/media/desktop-media.ts';
import type { ProjectAsset } from '../../config/contracts/project-asset.ts';
import { readStart } from '../../local-backend/assets/probe-report.ts';
import { isOnOtherServer } from '../../local-backend/files/contained-path.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';

/**
 * Either answer without an asset, null or undefined, ends below as asset_not_found.
 */
type GetAsset = (
  projectId: string,
  assetId: string,
) => Promise<Pick<ProjectAsset, 'artifactPath' | 'tombstoned' | 'available'> | null | undefined>;

const MOST = 500;
/**
 * The prefix is followed by 1 to 114 characters, of which the first is a letter or digit, so an id
 * has at most 120 characters.
 */
const ASSET_ID = /^asset:[a-zA-Z0-9][a-zA-Z0-9:_-]{0,113}$/;

/** Nothing for what can't mean a file of this machine. */
export function toLocalPath(value: unknown): string | undefined {
  if (!isNonBlank(value)) return undefined;
  // Text without the file scheme counts as a path already. It is only normalized, so a relative
  // path stays relative and the caller still has to ask whether it is absolute.
  if (!/^file:\/\//i.test(value)) return normalize(value);
  try {
    // A host in the URL would mean another machine. Both constructing the URL and converting it
    // can throw on malformed input, which the catch turns into undefined.
    return new URL(value).host === '' ? fileURLToPath(value) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Problems with the file itself come back as an observation with a reason, so one bad file doesn't
 * end a batch.
 */
export async function inspectMediaReadability(
  input: string,
  ownFolders: readonly string[] = [],
): Promise<ReadabilityObservation> {
  const path = toLocalPath(input);
  const unreadable = (reason: string) => ({ input, readable: false, reason }) as const;
  // What a project of somebody else's names may lie on his server.
  const isNear = path !== undefined && isAbsolute(path) && !isOnOtherServer(path, ownFolders);
  if (!isNear) return unreadable('invalid_local_path');
  try {
    // lstat looks at the link itself. With stat the target would be described instead, and the
    // check for links below could never succeed.
    const status = await lstat(path);
    if (status.isSymbolicLink()) return unreadable('symlink_rejected');
    // Kind and size come first, so a folder or an empty file is never opened. Reading one byte
    // then proves that the content can be had, which the status alone doesn't tell.
    const isThere = status.isFile() && status.size > 0 && (await readStart(path, 1)).length === 1;
    return isThere ? { input, readable: true, path, bytes: status.size } : unreadable('no_readable_bytes');
  } catch (error) {
    return unreadable(errorCode(error) ?? 'unreadable');
  }
}

export async function inspectMediaReadabilityBatch(
  values: unknown,
  ownFolders?: readonly string[],
): Promise<ReadabilityObservation[]> {
  if (!Array.isArray(values)) throw failure('media_readability_list_required');
  // The limit counts the values as given, before those that aren't text are dropped.
  if (values.length > MOST) throw failure('media_readability_limit');
  const observations: ReadabilityObservation[] = [];
  // Values that aren't text get no observation, so the answer can be shorter than the list; match
  // the two by input, not by position.
  for (const value of values.filter(isText))
    observations.push(await inspectMediaReadability(value, ownFolders));
  return observations;
}

/** A page hears of a project's files without their places. */
export async function inspectProjectAssetReadabilityBatch(
  values: unknown,
  projectId: string,
  { getAsset, ownFolders }: { getAsset: GetAsset; ownFolders?: readonly string[] },
): Promise<ReadabilityObservation[]> {
  // Stricter than the batch above: a single malformed id refuses the whole list before any asset
  // is looked up.
  const isValid =
    Array.isArray(values) &&
    values.length <= MOST &&
    values.every((value) => isText(value) && ASSET_ID.test(value));
  if (!isValid) throw new Error('project media readability payload invalid');
  const observations: ReadabilityObservation[] = [];
  // An id that is given twice is looked up and answered once, at its first place.
  for (const input of new Set<string>(values)) {
    const asset = await getAsset(projectId, input);
    // Only an explicit false makes an asset unavailable; one whose availability isn't set is still
    // inspected.
    const path = asset && !asset.tombstoned && asset.available !== false && asset.artifactPath;
    if (!isNonBlank(path)) {
      observations.push({ input, readable: false, reason: 'asset_not_found' });
      continue;
    }
    // The inspection names the file twice, as path and as input. The first is taken out here, and
    // the second is replaced by the asset id in the next statement; without both, the place would
    // reach the page.
    const { path: _, ...observed } = { path: '', ...(await inspectMediaReadability(path, ownFolders)) };
    observations.push({ ...observed, input } as ReadabilityObservation);
  }
  return observations;
}
