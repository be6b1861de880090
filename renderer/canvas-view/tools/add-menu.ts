// The kinds of node that the menus of the canvas offer.
import { Puzzle } from 'lucide-react';
import {
  listNodeCatalogEntries,
  type NodeCatalogEntry,
  nodeTypeLabel,
} from '../../../config/canvas-model/kinds/node-catalog.ts';
import { addMenuNodeTypes } from '../../canvas-engine/gestures/canvas-interaction.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import type { FindKindView } from '../cards/node-kind-view.ts';

/** No link leads on to a table, so the catalogue keeps it out of its menus; on the canvas it is as good as any. */
const ALSO_OFFERED = 'table';

/** A kind without a card of its own is not offered. */
export function addMenuEntries(viewOf: FindKindView, onAdd: (type: string) => void): MenuEntry[] {
  const offered = listNodeCatalogEntries().filter(
    ({ sourceType, nodeType, showInAddMenu }) =>
      sourceType === 'base' &&
      (showInAddMenu !== false || nodeType === ALSO_OFFERED) &&
      viewOf(nodeType) !== undefined,
  );
  const categories = [...new Set(offered.map(({ menuCategory }) => menuCategory))];
  return categories.flatMap((category, index) => {
    const entries = offered
      .filter(({ menuCategory }) => menuCategory === category)
      .map((entry) => item(entry, viewOf, onAdd));
    return index === 0 ? entries : ['-' as const, ...entries];
  });
}

/** What may continue a link from a node of this kind. */
export function connectMenuEntries(
  viewOf: FindKindView,
  sourceType: string,
  onAdd: (type: string) => void,
): MenuEntry[] {
  return addMenuNodeTypes(sourceType)
    .filter((type) => viewOf(type) !== undefined)
    .map((nodeType) => item({ nodeType, label: nodeTypeLabel(nodeType) }, viewOf, onAdd));
}

function item(
  { nodeType, label }: Pick<NodeCatalogEntry, 'nodeType' | 'label'>,
  viewOf: FindKindView,
  onAdd: (type: string) => void,
): MenuEntry {
  return {
    id: nodeType,
    label,
    icon: viewOf(nodeType)?.icon ?? Puzzle,
    actionId: `canvas.add.${nodeType}`,
    onSelect: () => onAdd(nodeType),
  };
}
