/*
 * Registers the table card and its icon for nodes of type 'table'.
 */
import { Table2 } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { TableNodeCard } from './table-node-card.tsx';

export const tableKindView: NodeKindView = { kinds: ['table'], icon: Table2, Card: TableNodeCard };
