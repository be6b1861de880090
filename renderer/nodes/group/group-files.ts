// The files of everything in a group, taken out of the program one after another.
import { withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { readWrittenAssetBlob } from '../../media/resources/read-project-asset.ts';
import { saveFile } from '../../media/save-file.ts';

export function groupFiles(document: CanvasDocument, groupId: string): CanvasNode[] {
  const members = withDescendants(document, [groupId]);
  return document.nodes.filter((node) => members.has(node.id) && currentProjectMediaAssetId(node) !== '');
}

export async function downloadGroupFiles(projectId: string, files: readonly CanvasNode[]): Promise<void> {
  for (const [index, node] of files.entries()) {
    const { filename, title } = dataOf(node);
    const name = filename || title || `分组文件-${index + 1}`;
    saveFile(await readWrittenAssetBlob({ projectId, assetKey: currentProjectMediaAssetId(node) }), name);
  }
}
