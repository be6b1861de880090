// The kinds of node that the menus of the canvas offer.
import {
  AudioLines,
  File,
  Film,
  Group,
  Image,
  LayoutTemplate,
  LineChart,
  type LucideIcon,
  Puzzle,
  Type,
} from 'lucide-react';
import {
  listNodeCatalogEntries,
  type NodeCatalogEntry,
  nodeTypeLabel,
} from '../../config/canvas-model/kinds/node-catalog.ts';
import { addMenuNodeTypes } from '../canvas-engine/gestures/canvas-interaction.ts';
import { hasNodeCard } from '../nodes/card-components.ts';
import type { MenuEntry } from '../ui/surfaces/menu.tsx';

/**
 * Keyed by node type. A type that has no entry here still gets into the menu, with the Puzzle
 * icon.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = {
  text: Type,
  image: Image,
  video: Film,
  audio: AudioLines,
  file: File,
  placeholder: LayoutTemplate,
  group: Group,
  story_tension: LineChart,
};

/**
 * Offers the base types that have a card and are not explicitly kept out: a catalog entry that
 * leaves showInAddMenu undefined is offered.
 */
export function addMenuEntries(onAdd: (type: string) => void): MenuEntry[] {
  const offered = listNodeCatalogEntries().filter(
    ({ sourceType, nodeType, showInAddMenu }) =>
      sourceType === 'base' && showInAddMenu !== false && hasNodeCard(nodeType),
  );
  // The set keeps the order in which the categories first appear, and that becomes the order of
  // the groups. Entries of the categories a, b, a give the groups a and b.
  const categories = [...new Set(offered.map(({ menuCategory }) => menuCategory))];
  return categories.flatMap((category, index) => {
    const entries = offered
      .filter(({ menuCategory }) => menuCategory === category)
      .map((entry) => item(entry, onAdd));
    // The separator goes before each group but the first, so the menu neither begins nor ends with
    // one. The example above becomes two entries of a, '-', and one of b.
    return index === 0 ? entries : ['-' as const, ...entries];
  });
}

/** What may continue a link from a node of this kind. */
export function connectMenuEntries(sourceType: string, onAdd: (type: string) => void): MenuEntry[] {
  // The order is that of addMenuNodeTypes, without groups or separators. The labels are looked up
  // by type, since there is no catalog entry at hand here.
  return addMenuNodeTypes(sourceType)
    .filter(hasNodeCard)
    .map((nodeType) => item({ nodeType, label: nodeTypeLabel(nodeType) }, onAdd));
}

function item(
  { nodeType, label }: Pick<NodeCatalogEntry, 'nodeType' | 'label'>,
  onAdd: (type: string) => void,
): MenuEntry {
  // The node type serves as the id, picks the icon and ends the action id, so a type offered twice
  // in one menu would give two entries with the same id.
  return {
    id: nodeType,
    label,
    icon: ICONS[nodeType] ?? Puzzle,
    actionId: `canvas.add.${nodeType}`,
    onSelect: () => onAdd(nodeType),
  };
}
