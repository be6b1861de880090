// New sounds beside the one that asked for them: empty nodes that know already what they are for.
import { placeDerived } from '../../../config/canvas-model/geometry/node-placement.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEdits } from '../../canvas-engine/edits/canvas-edits.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';

/**
 * The keys are the kinds a caller may ask for, and each value becomes the first data of the new
 * node. A new entry here widens EmptySound by itself.
 */
const SOUNDS = {
  narrate: { title: '旁白', voiceGenerationMode: 'native' },
  explain: { title: '解说', voiceGenerationMode: 'native' },
  'background-music': { title: '背景音乐', voiceGenerationMode: 'music' },
} as const;

export type EmptySound = keyof typeof SOUNDS;

export function addSoundBeside(
  edits: Pick<CanvasEdits, 'addNodes'>,
  document: CanvasDocument,
  beside: CanvasNode | undefined,
  sound: EmptySound,
): string | undefined {
  // Undefined means that nothing was added, either because there is no node to stand beside or
  // because the edit was refused.
  if (!beside) return undefined;
  const node = newNodeGeometry('audio', undefined, { ...SOUNDS[sound] });
  // The geometry is made first, because finding a place needs the new node's size.
  const isAdded = edits.addNodes([{ ...node, position: placeDerived(document, beside, node.size) }]);
  return isAdded ? node.id : undefined;
}
