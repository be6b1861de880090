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
  visible: Tool[];
  overflow: Tool[];
}

const DOCKED_SLOTS = 7;
const DOCKED_EMPTY_SLOTS = 9;

/** The pinned tools in the order of the pins, then the others. */
export function splitToolbarTools<Tool extends { id: string }>(
  tools: readonly Tool[],
  pinned: readonly string[],
): ToolSlots<Tool> {
  const byId = new Map(tools.map((tool) => [tool.id, tool]));
  const visible = [...new Set(pinned)].flatMap((id) => byId.get(id) ?? []);
  return { visible, overflow: tools.filter((tool) => !visible.includes(tool)) };
}

/** The moved one takes the place of the target. */
export function moveToolbarPin(pins: readonly string[], moved: string, target: string): string[] {
  const place = pins.indexOf(target);
  if (place < 0 || moved === target) return [...pins];
  return pins.filter((pin) => pin !== moved).toSpliced(place, 0, moved);
}

/** Pins of tools that the node doesn't offer at the moment stay for when it does. */
export function keptPins(
  stored: readonly string[],
  tools: readonly { id: string }[],
  chosen: readonly string[],
): string[] {
  return [...stored.filter((pin) => !tools.some(({ id }) => id === pin)), ...chosen];
}

/** A dock has a fixed number of places; one of them is the menu when not all tools fit. */
export function dockedTools<Tool extends { id: string }>(
  tools: readonly Tool[],
  pinned: readonly string[],
  hasExternalTools: boolean,
  hasEmptyActions: boolean,
): ToolSlots<Tool> {
  const { visible, overflow } = splitToolbarTools(tools, pinned);
  const ordered = [...visible, ...overflow];
  const slots = hasEmptyActions ? DOCKED_EMPTY_SLOTS : DOCKED_SLOTS;
  const places = ordered.length > slots || hasExternalTools ? slots - 1 : slots;
  return { visible: ordered.slice(0, places), overflow: ordered.slice(places) };
}

export function isToolDisabled(tool: NodeToolbarTool, isToolbarDisabled: boolean): boolean {
  return Boolean(tool.disabled || tool.unavailableReason || (isToolbarDisabled && !tool.readOnlySafe));
}
