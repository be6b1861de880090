/*
 * Finds a library sound by its id, wraps its content in a file and hands that to the canvas's
 * importer.
 */
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { acquireLibrarySound, soundLibrary } from '../../media/sound-library.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { filesAt, fillEmptyNode } from '../../model/importing/imported-files.ts';

const GAP = 80;

/** Puts a sound that comes with the application into the node, or beside it where that has one already. */
export async function addLibrarySound(
  { canvasId, importFiles }: Pick<CanvasEditing, 'canvasId' | 'importFiles'>,
  node: CanvasNode,
  soundId: string,
  name?: string,
): Promise<void> {
  const sound = soundLibrary.find(({ id }) => id === soundId);
  // Checked before the content is fetched, since without an importer nothing could take it.
  if (!sound || !importFiles) throw failure('sound_storage_unavailable');
  const content = await acquireLibrarySound(sound);
  // The caller's name comes first, then the library's, then the id.
  const file = new File([content], `${name ?? sound.name ?? sound.id}.ogg`, { type: content.type });
  const { x, y } = node.position;
  // A node at x 100 that is 240 wide puts the new one at 100 + 240 + 80 = 420, at the same height.
  const beside = { x: x + node.size.width + GAP, y };
  const files = dataOf(node).assetId ? filesAt([file], beside) : [fillEmptyNode(node, 'audio', file)];
  await importFiles(files, canvasId);
}
