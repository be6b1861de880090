// What the relative addresses of a saved page go by.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

interface SavedPageFile {
  projectId: string;
  assetId: string;
}

/** A node that was placed from the project's assets has no record of its own; its asset does. */
export async function webPageAddress(
  node: Pick<CanvasNode, 'data'>,
  { projectId, assetId }: SavedPageFile,
  backend: Pick<LocalBackend, 'projectReadModels'>,
): Promise<string> {
  const { webPage = await recordOfAsset() } = dataOf(node);
  return textOf(webPage.finalUrl) || textOf(webPage.baseUrl) || textOf(webPage.sourceUrl);

  async function recordOfAsset() {
    // Without its address, a page can still be read.
    const models = await backend.projectReadModels({ projectId }).catch(() => undefined);
    return objectOf(objectOf(models?.assets[assetId]).webPage);
  }
}
