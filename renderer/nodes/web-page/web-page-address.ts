// Where a saved page comes from: what its relative addresses go by, and whether its user has brought it himself.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { isProjectOfOthers, isWrittenByOther } from '../../media/running-pages.ts';

interface SavedPageFile {
  projectId: string;
  assetId: string;
  /** Of what was read. */
  sha256: string;
}

/** A node that was placed from the project's assets has no record of its own; its asset does. */
export async function webPageOrigin(
  node: Pick<CanvasNode, 'data'>,
  { projectId, assetId, sha256 }: SavedPageFile,
  backend: Pick<LocalBackend, 'projectReadModels' | 'projectHoldsWordsOfOthers'>,
): Promise<{ sourceUrl: string; isForeign: boolean }> {
  // Without its address, a page can still be read; of whom it is, nobody knows then.
  const models = await backend.projectReadModels({ projectId }).catch(() => undefined);
  const isOfOthers = await isProjectOfOthers(projectId, backend);
  const { webPage = objectOf(objectOf(models?.assets[assetId]).webPage) } = dataOf(node);
  return {
    sourceUrl: textOf(webPage.finalUrl) || textOf(webPage.baseUrl) || textOf(webPage.sourceUrl),
    isForeign: isOfOthers || isWrittenByOther(models, assetId, sha256),
  };
}
