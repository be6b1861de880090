/*
 * Ties nodes of kind `asset` to their icon and the card drawing them.
 */
import { Images } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { AssetNodeCard } from './asset-node-card.tsx';

export const assetKindView: NodeKindView = { kinds: ['asset'], icon: Images, Card: AssetNodeCard };
