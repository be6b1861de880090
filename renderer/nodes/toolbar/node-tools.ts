// Which tools of a toolbar show, and which wait in its menu.
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

export interface NodeToolbarTool {
  id: string;
  label: string;
  icon: LucideIcon;
  /** Shown in place of a button: a tool with a popover of its own. */
  content?: ReactNode;
  popup?: 'menu' | 'dialog' | 'listbox';
  actionUiId?: string;
  unavailableReason?: string;
  /** Works on a locked canvas as well. */
  readOnlySafe?: boolean;
  disabled?: boolean;
}

export interface ToolSlots<Tool> {
  shown: Tool[];
  overflow: Tool[];
}

const DOCKED_SLOTS = 7;
const DOCKED_EMPTY_SLOTS = 9;

/** The pinned tools in the order of the pins, then the others. */
export function splitPinnedTools<Tool extends { id: string }>(
  tools: readonly Tool[],
  pinned: readonly string[],
): ToolSlots<Tool> {
  const byId = new Map(tools.map((tool) => [tool.id, tool]));
  const shown = [...new Set(pinned)].flatMap((id) => byId.get(id) ?? []);
  return { shown, overflow: tools.filter((tool) => !shown.includes(tool)) };
}

/** A dock has a fixed number of places; one of them is the menu when not all tools fit. */
export function dockedTools<Tool extends { id: string }>(
  tools: readonly Tool[],
  pinned: readonly string[],
  hasExternalTools: boolean,
  hasEmptyActions: boolean,
): ToolSlots<Tool> {
  const { shown, overflow } = splitPinnedTools(tools, pinned);
  const ordered = [...shown, ...overflow];
  const slots = hasEmptyActions ? DOCKED_EMPTY_SLOTS : DOCKED_SLOTS;
  const places = ordered.length > slots || hasExternalTools ? slots - 1 : slots;
  return { shown: ordered.slice(0, places), overflow: ordered.slice(places) };
}

export function isToolDisabled(tool: NodeToolbarTool, isToolbarDisabled: boolean): boolean {
  return Boolean(tool.disabled || tool.unavailableReason || (isToolbarDisabled && !tool.readOnlySafe));
}
