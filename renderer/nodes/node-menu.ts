// What the context menu offers for one node beyond what it offers for all.
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../model/canvas-editing.ts';
import type { MenuEntry } from '../ui/surfaces/menu.tsx';
import { mediaMenuEntries } from './media/media-menu.ts';
import { type SplitMode, slotsToSplit, splitNodeSlots } from './media/split-slots.ts';

/**
 * Media entries come first, then at most one entry for each split mode. A split entry is listed
 * only when slotsToSplit finds slots for that mode. A lock disables these two entries but doesn't
 * hide them, so the menu keeps its shape.
 */
export function nodeMenuEntries(node: CanvasNode, editing: CanvasEditing, locked: boolean): MenuEntry[] {
  const entry = (mode: SplitMode, id: string, label: string): MenuEntry[] =>
    slotsToSplit(node, mode).length > 0
      ? [{ id, label, disabled: locked, onSelect: () => splitNodeSlots(editing, node.id, mode) }]
      : [];
  return [
    ...mediaMenuEntries(node, editing),
    ...entry('all', 'split-others', '拆出其他结果'),
    ...entry('primary', 'split-shown', '拆出当前结果'),
  ];
}
