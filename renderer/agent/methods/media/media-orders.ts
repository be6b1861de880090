// What a call would have a service make for money, told before it is ordered.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { mediaProviderName } from '../../../../config/contracts/cloud-media/provider-names.ts';
import type { CloudMediaKind } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { textOf } from '../../../../config/contracts/json-values.ts';
import { isPaidRoute, type MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';
import { paidRouteOf } from '../../../media-generation/roads/paid-route.ts';
import { bringsWorkflow } from '../../../model-routes/brought-workflow.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import type { MethodCall, PaidOrder } from '../agent-method.ts';
import type { PlannedCard } from './planned-card.ts';
import { editedMedia } from './sent-media.ts';

type Made = Pick<
  PlannedCard,
  'node' | 'configuration' | 'becomesPaid' | 'isOtherModel' | 'large' | 'sent' | 'digest'
>;

export function orderOfCard(
  kind: CloudMediaKind,
  { node, configuration, becomesPaid, isOtherModel, large, sent, digest }: Made,
): PaidOrder | undefined {
  const route = configuration.route as MediaRoute;
  if (!isPaidRoute(route)) return undefined;
  const { prompt, text } = dataOf(node);
  const { modelLabel: model } = configuration;
  return {
    ...{ kind, model, sent, digest },
    service: mediaProviderName(route.providerId),
    text: [textOf(prompt) || textOf(text), large].filter(Boolean).join(' · '),
    isAlwaysAsked: becomesPaid || bringsWorkflow(kind, route),
    isOtherModel,
    isLarge: large !== undefined,
  };
}

/** It may have got another model since its user was asked, or nobody could tell then that it costs something. */
export function requireOrdered(order: PaidOrder | undefined, { paidTo }: MethodCall): void {
  if (order?.service !== paidTo) throw failure('GENERATION_SETTINGS_CHANGED');
}

/** `node` with all that the tool is told. */
export async function orderOfTool(
  document: CanvasDocument,
  node: CanvasNode,
  told: string,
  { backend }: MethodCall,
): Promise<PaidOrder | undefined> {
  const kind = mediaKindOfNode(node);
  const route = await paidRouteOf(backend, document, node);
  if (!kind || !route) return undefined;
  const { providerId, modelId: model } = route;
  const sent = await editedMedia(document, node);
  const digest = sha256Hex(JSON.stringify([node.id, node.data, route, sent.map(({ assetId }) => assetId)]));
  const isAlwaysAsked = bringsWorkflow(kind, route);
  return { kind, service: mediaProviderName(providerId), model, text: told, sent, digest, isAlwaysAsked };
}
