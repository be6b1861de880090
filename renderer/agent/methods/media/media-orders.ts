// What a call would have a service make for money, told before it is ordered.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { mediaProviderName } from '../../../../config/contracts/cloud-media/provider-names.ts';
import type { CloudMediaKind } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import {
  isPaidRoute,
  type MediaRoute,
  mayBePaidRoute,
} from '../../../../config/contracts/models/media-routes.ts';
import { withData } from '../../../../config/contracts/node-data/node-data.ts';
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { paidRouteOf } from '../../../media-generation/roads/paid-route.ts';
import { bringsWorkflow } from '../../../model-routes/brought-workflow.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import type { MethodCall, PaidOrder } from '../agent-method.ts';
import type { PlannedCard } from './planned-card.ts';
import { editedMedia, sentWords } from './sent-media.ts';

/**
 * What an order needs of a planned card. The digest is taken over from there as it is, so for a
 * card it is the planning that decides which changes call for a new question.
 */
type Made = Pick<
  PlannedCard,
  'configuration' | 'becomesPaid' | 'isOtherModel' | 'large' | 'words' | 'sent' | 'digest'
>;

/** All workflows of a service are run by the same one of its models. */
const modelIdOf = ({ modelId, workflowApi, workflowId }: MediaRoute): string =>
  workflowApi ? `${modelId} ${workflowId}` : modelId;

/**
 * Gives undefined where the route can't cost anything and the model is the expected one, for then
 * there is nothing to ask. A free route with another model still gives an order, so that the user
 * hears of the change.
 */
export function orderOfCard(
  kind: CloudMediaKind,
  { configuration, becomesPaid, isOtherModel, large, words, sent, digest }: Made,
): PaidOrder | undefined {
  const route = configuration.route as MediaRoute;
  if (!mayBePaidRoute(route) && !isOtherModel) return undefined;
  const { modelLabel: model } = configuration;
  // A route that may be paid but isn't known to be gets `mayBeFree`; with another model it
  // doesn't, as the question is then about the model too. `large` is both a flag and part of the
  // text: words "A boat" and a `large` text become one line with a dot between them.
  return {
    ...{ kind, model, modelId: modelIdOf(route), sent, digest },
    service: mediaProviderName(route.providerId),
    text: [words, large].filter(Boolean).join(' · '),
    isAlwaysAsked: becomesPaid || bringsWorkflow(kind, route),
    isOtherModel,
    isLarge: large !== undefined,
    mayBeFree: !isPaidRoute(route) && !isOtherModel,
  };
}

/** It may have got another model or other words since its user was asked, or nobody could tell then that it costs something. */
export function requireOrdered(order: PaidOrder | undefined, { paidTo, documentHash }: MethodCall): void {
  // A call without a hash is held only to the service. With a hash but no order any more,
  // undefined differs from it and the call is refused.
  const isAsAgreed = documentHash === undefined || order?.digest === documentHash;
  // Free work passes as well: no order and no paidTo are both undefined and so equal. A paid order
  // without paidTo doesn't pass.
  if (order?.service !== paidTo || !isAsAgreed) throw failure('GENERATION_SETTINGS_CHANGED');
}

/** A grid is told of each of its shots besides. */
export const wordsForTool = (label: string, { prompt, storyboardShots }: JsonObject): string =>
  [translateHere(label), prompt, ...listOf(storyboardShots).map((shot) => objectOf(shot).description)]
    .filter(isNonBlank)
    .join(' · ');

/** `node` with all that the tool is told. */
export async function orderOfTool(
  document: CanvasDocument,
  node: CanvasNode,
  told: string,
  { backend }: MethodCall,
): Promise<PaidOrder | undefined> {
  const kind = mediaKindOfNode(node);
  // The looser test is handed on, so a route whose price is uncertain is told too, and `mayBeFree`
  // marks it below.
  const route = await paidRouteOf(backend, document, node, mayBePaidRoute);
  if (!kind || !route) return undefined;
  const { providerId, modelId: model } = route;
  const sent = await editedMedia(document, node);
  const text = sentWords(document, withData(node, { operation: 'edit', editInstruction: told }));
  const inputs = sent.map(({ assetId }) => assetId);
  // Covers the card with its settings, the route, the words and the ids of the media in their
  // order. Swapping two inputs or changing the prompt gives another digest, and requireOrdered
  // then refuses what was agreed before.
  const digest = sha256Hex(JSON.stringify([node.id, node.data, route, text, inputs]));
  const isAlwaysAsked = bringsWorkflow(kind, route);
  const service = mediaProviderName(providerId);
  const mayBeFree = !isPaidRoute(route);
  return { kind, service, model, modelId: modelIdOf(route), text, sent, digest, isAlwaysAsked, mayBeFree };
}
