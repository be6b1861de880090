// Who would be paid for what a tool does to a card: most tools work on this machine, whichever model makes its pictures.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { isPaidRoute, type MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { resolveRegisteredActionProduct } from '../../media-actions/edits/action-product.ts';
import { isNativeMediaActionRequest } from '../../media-actions/registry/native-execution.ts';
import { routeCanEdit } from '../../media-actions/workflows/media-product-bundles.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';
import { isVoiceWeight } from '../../voices/voice-catalog-view.ts';

/** `node` with all that the tool is told. Nothing where it is free. */
export async function paidRouteOf(
  backend: LocalBackend,
  { settings }: CanvasDocument,
  node: CanvasNode,
  isPaid = isPaidRoute,
): Promise<MediaRoute | undefined> {
  const kind = mediaKindOfNode(node);
  const route = resolveNodeMediaRoute(node, objectOf(settings), kind);
  if (!kind || !isPaid(route)) return undefined;
  const data = dataOf(node);
  const { operation = 'generate', mediaActionId = '' } = data;
  // The program that changes voices stands on this machine.
  if (operation === 'voice-change' && isVoiceWeight(data.speakerVoicePath)) return undefined;
  if (operation !== 'edit') return route;
  if (isNativeMediaActionRequest(kind, operation, data, routeCanEdit(route), true)) return undefined;
  const found = await resolveRegisteredActionProduct(backend, kind, mediaActionId, route, data);
  const used = found?.route ?? route;
  return isPaid(used) ? used : undefined;
}
