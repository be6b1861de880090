import { splitScriptIntoClips } from '../../../config/canvas-model/story/shot-script.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import type { TextNodeEditor } from './text-node-editor.ts';

/** Makes a clip of each shot of the script, and answers their ids. Fails while the script can't be stored. */
export async function splitShots(
  editor: Pick<TextNodeEditor, 'settle'>,
  editing: Pick<CanvasEditing, 'getDocument' | 'updateCanvas'>,
  nodeId: string,
): Promise<string[]> {
  // The newest words may be on their way.
  await editor.settle();
  const before = new Set(editing.getDocument().nodes.map(({ id }) => id));
  editing.updateCanvas((document) => splitScriptIntoClips(document, nodeId), {
    action: 'canvas.shots.split',
    summary: '拆分镜头',
    payload: { nodeId },
  });
  return editing.getDocument().nodes.flatMap(({ id }) => (before.has(id) ? [] : id));
}
