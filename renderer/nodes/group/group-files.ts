// The files of everything in a group, taken out of the program: one as it is, several in an archive.
import { withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { distinctNames, fileArchive, plainFileName } from '../../media/file-archive.ts';
import { mediaFileName } from '../../media/media-file-name.ts';
import { saveFile } from '../../media/save-file.ts';
import { readFileToSave } from '../../media/use-project-media-stream.ts';
import { textFileOf } from '../text/text-file-of.ts';

/**
 * Picks from the group and its descendants at any depth the nodes that have a media asset or
 * non-blank text. Filtering document.nodes keeps the document's order, which the numbering of
 * untitled files follows.
 */
export function groupFiles(document: CanvasDocument, groupId: string): CanvasNode[] {
  const members = withDescendants(document, [groupId]);
  return document.nodes.filter(
    (node) => members.has(node.id) && (currentProjectMediaAssetId(node) !== '' || isWritten(node)),
  );
}

const isWritten = ({ type, data }: CanvasNode): boolean => type === 'text' && isNonBlank(data.text);

/** Everything is called as its card is on the screen. */
export async function downloadGroupFiles(
  projectId: string,
  group: CanvasNode,
  files: readonly CanvasNode[],
  translate: (text: string) => string,
): Promise<void> {
  // Gives an empty string when nothing usable is left of the title, and the callers then put their
  // own fallback in its place.
  const titleOf = (node: CanvasNode) => {
    const { title, filename } = dataOf(node);
    return plainFileName(shownNodeTitle(title || filename || '', node.type, translate));
  };
  // Filled in step with titles: the same index must mean the same file in both, because names and
  // contents are paired by index below.
  const contents: Blob[] = [];
  const titles: string[] = [];
  for (const [index, node] of files.entries()) {
    // An untitled first file becomes "文件 1", since the index starts at 0.
    const title = titleOf(node) || `${translate('文件')} ${index + 1}`;
    // False for a node without written text, which sends it on to its stored media file.
    const text = isWritten(node) && textFileOf(node, title);
    const content = text || (await readFileToSave(projectId, currentProjectMediaAssetId(node), node.type));
    contents.push(content);
    titles.push(text ? text.name : mediaFileName(title, content.type));
  }
  const names = distinctNames(titles);
  const [only, ...others] = contents;
  // An empty list of files saves nothing.
  if (!only) return;
  if (others.length === 0) return saveFile(only, names[0]!);
  // The contents are already in memory, so read only hands them over.
  const entries = names.map((name, index) => ({ name, read: async () => contents[index]! }));
  saveFile(await fileArchive(entries), `${titleOf(group) || translate('分组')}.zip`);
}
