import { createContext } from 'react';
import type { CanvasDirectoryEntry, ProjectSummary } from '../../../config/contracts/project-answers.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import type { Anchor } from '../../ui/surfaces/use-popover-placement.ts';
import type { SidebarOperations } from './sidebar-operations.ts';

/** The name that is edited in place: a project's or a canvas's, in one of the two rows that a pinned one has. */
export type RenameTarget = { projectId: string; canvasId?: string; inPinned: boolean };

export interface SidebarMenu {
  label: string;
  entries: readonly MenuEntry[];
  anchor: Anchor;
}

/** What the rows of the sidebar share. */
export interface SidebarRowsContext {
  operations: SidebarOperations;
  titleOf(project: ProjectSummary): string;
  isExpanded(rowId: string): boolean;
  toggle(rowId: string): void;
  isOpen(projectId: string, canvasId: string): boolean;
  isRenaming(target: RenameTarget): boolean;
  rename(target: RenameTarget | null): void;
  pinProject(projectId: string, pinned: boolean): void;
  showMenu(menu: SidebarMenu): void;
  projectEntries(project: ProjectSummary, target: RenameTarget): MenuEntry[];
  canvasEntries(project: ProjectSummary, canvas: CanvasDirectoryEntry, target: RenameTarget): MenuEntry[];
}

export const SidebarContext = createContext<SidebarRowsContext | null>(null);
