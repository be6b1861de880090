// Words may stand in a picture. One that was made here holds none but those of its user; one that came from elsewhere may hold anybody's,
// also after it was cropped or brightened.
import { isNonEmptyText, listOf, objectOf } from '../json-values.ts';
import type { ProjectAsset } from '../project-asset.ts';

/** Files of the user's own say nothing of where they are from. */
const FROM_ELSEWHERE: readonly unknown[] = [
  undefined,
  'local-file',
  'project-owned-file',
  'agent.suggestion',
  'browser-extension',
  'web-page',
  'web-page-selection',
];

export async function isImportedMedia(
  asset: ProjectAsset,
  read: (assetId: string) => Promise<ProjectAsset | null | undefined>,
): Promise<boolean> {
  const seen = new Set([asset.assetId]);
  const open: (ProjectAsset | null | undefined)[] = [asset];
  for (const each of open) {
    const { source, originalSource = source, sourceAssetId, sourceReferences } = objectOf(each?.provenance);
    if (FROM_ELSEWHERE.includes(originalSource)) return true;
    for (const id of [sourceAssetId, ...listOf(sourceReferences).map((from) => objectOf(from).assetId)]) {
      if (!isNonEmptyText(id) || seen.has(id)) continue;
      seen.add(id);
      open.push(await read(id));
    }
  }
  return false;
}
