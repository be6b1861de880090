// What the canvas asks of a kind of node: its card, and what stands for it in menus and toolbars.
import type { LucideIcon } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import type { CanvasMode, CanvasNode } from '../../../config/contracts/canvas-document.ts';

/** The node as the surface shows it: at the origin, with the drawn size. Never write these members back. */
export type ProjectedNode = CanvasNode & { __flowNative?: true; __canvasMode?: CanvasMode };

/**
 * A card is told which node it draws. Whatever else it shows or does, it takes from the hooks of
 * `canvas-cards.ts`, and renders again only when that changes.
 */
export interface NodeCardProps {
  node: ProjectedNode;
  isSelected: boolean;
  /** The canvas is zoomed out: show a reduced body. */
  compactPreview: boolean;
}

export interface NodeKindView {
  /** The kinds of node that it draws: one, and what earlier versions called the same thing. */
  kinds: readonly string[];
  icon: LucideIcon;
  Card: ComponentType<NodeCardProps>;
  /** For a kind whose tools stand in the toolbar of the selection, not on its card. */
  SelectionTools?: ComponentType<{ node: CanvasNode }>;
}

/** Nothing for a kind without a card of its own: it is not offered for new nodes. */
export type FindKindView = (type: string) => NodeKindView | undefined;

/** Draws the content of a card. Keep it the same function: cards render again when it changes. */
export type RenderCard = (node: ProjectedNode, selected: boolean, compact: boolean) => ReactNode;
