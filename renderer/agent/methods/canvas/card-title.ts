// What a card is called on the screen: whoever speaks with its user about it says the same.
import { nodeTypeLabel } from '../../../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { nodeDisplayTitle } from '../../../canvas-engine/scene/card-entries.ts';
import { type Translate, translateHere } from '../../../i18n/translate.ts';

export const cardTitle = (node: CanvasNode, t: Translate = translateHere): string =>
  shownNodeTitle(nodeDisplayTitle(node, nodeTypeLabel(node.type)), node.type, t);
