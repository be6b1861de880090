/*
 * Ties the group node type to its icon, its card and the tools for its selection.
 */
import { Group } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { GroupNodeFrame } from './group-node-frame.tsx';
import { GroupTools } from './group-tools.tsx';

export const groupKindView: NodeKindView = {
  kinds: ['group'],
  icon: Group,
  Card: GroupNodeFrame,
  SelectionTools: GroupTools,
};
