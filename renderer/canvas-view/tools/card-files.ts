// The files of several cards, taken out of the program: one as it is, several in an archive.
import { nodesById, withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { distinctNames, fileArchive, plainFileName } from '../../media/file-archive.ts';
import { mediaFileName } from '../../media/media-file-name.ts';
import { mayLeave, nameOutside } from '../../media/name-outside.ts';
import { saveFile } from '../../media/save-file.ts';
import { readFileToSave } from '../../media/use-project-media-stream.ts';
import { textFileOf } from './text-file-of.ts';

/** With those inside of groups, in place of the groups. */
export function chosenCards(document: CanvasDocument, nodeIds: readonly string[]): CanvasNode[] {
  const members = withDescendants(document, nodeIds);
  return document.nodes.filter(({ id, type }) => members.has(id) && type !== 'group');
}

/** Looks at the cards alone: it is asked at each change of the canvas. */
export function haveFiles(document: CanvasDocument, nodeIds: readonly string[]): boolean {
  const nodes = nodesById(document);
  return withDescendants(document, nodeIds)
    .values()
    .some((id) => nodes.has(id) && holdsFile(nodes.get(id)!));
}

const holdsFile = (node: CanvasNode): boolean => currentProjectMediaAssetId(node) !== '' || isWritten(node);

const ENDING = /\.[a-z0-9]{1,5}$/i;

const isWritten = ({ type, data }: CanvasNode): boolean => type === 'text' && isNonBlank(data.text);

/**
 * Everything is called as its card is on the screen; an archive after the group, or after the first of its files. Whoever chose
 * cards without a file, as tables are, reads that they stay.
 */
export async function downloadCardFiles(
  projectId: string,
  cards: readonly CanvasNode[],
  group: CanvasNode | undefined,
  translate: (text: string) => string,
): Promise<void> {
  const titleOf = (node: CanvasNode) => {
    const { title, filename } = dataOf(node);
    return plainFileName(shownNodeTitle(title || filename || '', node.type, translate));
  };
  const files = cards.filter(holdsFile);
  const contents: Blob[] = [];
  const titles: string[] = [];
  for (const [index, node] of files.entries()) {
    const title = titleOf(node) || `${translate('文件')} ${index + 1}`;
    const text = isWritten(node) && textFileOf(node, title);
    const assetId = currentProjectMediaAssetId(node);
    const content =
      text ||
      (await readFileToSave(projectId, assetId, node.type).catch((error) => {
        throw failure('card_file_unreadable', { name: title, reason: failureOf(error) }, { cause: error });
      }));
    const name = text ? text.name : await nameOutside(mediaFileName(title, content.type), projectId, assetId);
    if (!text && !(await mayLeave(content, name, projectId, assetId))) return;
    contents.push(content);
    titles.push(name);
  }
  const names = distinctNames(titles);
  const [only, ...others] = contents;
  if (!only) return;
  const entries = names.map((name, index) => ({ name, read: async () => contents[index]! }));
  const title = (group && titleOf(group)) || (group ? translate('分组') : names[0]!.replace(ENDING, ''));
  const content = others.length === 0 ? only : await fileArchive(entries);
  const name = others.length === 0 ? names[0]! : `${title}.zip`;
  const count = cards.length - files.length;
  const inPart = (savedAs: string) => finding('cards_exported_in_part', { name: savedAs, count });
  await saveFile(content, name, count > 0 ? inPart : undefined);
}
