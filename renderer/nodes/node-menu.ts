// What the context menu offers for one node beyond what it offers for all.
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../model/canvas-editing.ts';
import type { MenuEntry } from '../ui/surfaces/menu.tsx';
import { type SplitMode, slotsToSplit, splitSlots } from './media/split-slots.ts';

export function nodeMenuEntries(node: CanvasNode, editing: CanvasEditing, locked: boolean): MenuEntry[] {
  const split = (mode: SplitMode) => () =>
    void editing.updateCanvas((document) => splitSlots(document, node.id, mode), {
      action: 'canvas.media.split',
      summary: '拆分生成结果',
      payload: { nodeId: node.id },
    });
  const entry = (mode: SplitMode, id: string, label: string): MenuEntry[] =>
    slotsToSplit(node, mode).length > 0 ? [{ id, label, disabled: locked, onSelect: split(mode) }] : [];
  return [
    ...entry('all', 'split-others', '拆出其他结果'),
    ...entry('primary', 'split-shown', '拆出当前结果'),
  ];
}
