// What the add menu offers beyond the built-in kinds of node.
import { Component, Settings2 } from 'lucide-react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CustomNodeDefinition } from '../../canvas-engine/custom-nodes/custom-node-definition.ts';
import { createCustomNodeFileNode } from '../../canvas-engine/custom-nodes/custom-node-snapshot.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';

/**
 * Maps each enabled definition to an entry that, on selection, builds a new file node from it and
 * hands that to onAdd. The entry for managing the types comes last and is there even when no
 * definition is offered.
 */
export function customNodeEntries(
  definitions: readonly CustomNodeDefinition[],
  onAdd: (node: CanvasNode) => void,
  onManage: () => void,
): MenuEntry[] {
  // Definitions that are switched off are left out of the menu, while the caller's array stays as
  // it is.
  const offered = definitions.filter(({ enabled }) => enabled);
  return [
    ...offered.map((definition) => ({
      id: definition.id,
      label: definition.name,
      icon: Component,
      onSelect: () => onAdd(createCustomNodeFileNode(definition)),
    })),
    {
      id: 'custom-node-types',
      label: '自定义节点类型…',
      icon: Settings2,
      actionId: 'canvas.custom-node-types',
      onSelect: onManage,
    },
  ];
}
