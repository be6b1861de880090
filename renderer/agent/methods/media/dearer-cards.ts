// Cards for which their user may have to pay more with his next press. Nobody here knows prices: of what a paid model lets one set,
// all but a smaller number may be dearer. He is asked only where others may have told the agent to do it, and not about what he has
// said himself: "make it 10 seconds".
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { costlierId } from '../../../../config/contracts/agents/trust-changes.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { mediaProviderName } from '../../../../config/contracts/cloud-media/provider-names.ts';
import {
  isFiniteNumber,
  isSameText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import {
  isFarRoute,
  isPaidRoute,
  isSameModel,
  type MediaRoute,
} from '../../../../config/contracts/models/media-routes.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../../../model-routes/media-routes.ts';
import { nodeGenerationConfiguration } from '../../../model-routes/node-parameters/node-configuration.ts';
import { schemaFor } from '../../../model-routes/node-parameters/parameter-schema.ts';
import { createNodeParameterPlatformRequest } from '../../../model-routes/node-parameters/platform-request.ts';
import { isNamedBy } from '../../intent/own-words.ts';
import { wantedBy } from '../../intent/wished-media.ts';
import type { ApprovalTarget, MethodCall } from '../agent-method.ts';
import { tellingTitle } from '../canvas/card-in-brief.ts';
import { isSaid, largeMedium } from './large-media.ts';

/** As its user reads them. What is only written costs the same. `words` are his own. */
export function dearerSettings(schema: unknown, before: JsonObject, after: JsonObject, words = ''): string[] {
  const { properties } = objectOf(schema);
  return Object.entries(objectOf(properties)).flatMap(([name, declared]) => {
    const { type, enum: choices, title } = objectOf(declared);
    const [was, is] = [before[name], after[name]];
    const isWritten = type === 'string' && choices === undefined;
    const isLess = isFiniteNumber(was) && isFiniteNumber(is) && is < was;
    return isWritten || isLess || is === undefined || isSameText(was, is) || isSaid(is, words)
      ? []
      : [
          `${translateHere(textOf(title) || name)} ${[was, is].map((value) => JSON.stringify(value) ?? '–').join(' → ')}`,
        ];
  });
}

type Edited = readonly [before: CanvasDocument, after: CanvasDocument];

const paidBy = (node: CanvasNode, { providerId, modelId }: MediaRoute): ApprovalTarget => ({
  id: costlierId('paid', node.id),
  title: [tellingTitle(node), mediaProviderName(providerId), modelId].join(' · '),
});

/** New cards for a paid model by which their user has nothing made here, and which he hasn't named: what they say would go there. */
function cardsOfOtherServices([before, after]: Edited, { media, said }: MethodCall): ApprovalTarget[] {
  const known = nodesById(before);
  const settings = objectOf(before.settings);
  return after.nodes.flatMap((node) => {
    if (known.has(node.id)) return [];
    const is = resolveNodeMediaRoute(node, settings);
    const kind = mediaKindOfNode(node);
    if (!is || !kind || !isFarRoute(is)) return [];
    const next = resolveNodeMediaRoute({ type: node.type, data: {} }, settings);
    const usual = [next, media?.paidModel(kind)].filter((route) => route !== undefined);
    const isHis =
      usual.length === 0 ||
      usual.some((route) => isSameModel(route, is)) ||
      isNamedBy(said, [is.modelId, mediaProviderName(is.providerId)]) ||
      before.nodes.some((other) => isSameModel(resolveNodeMediaRoute(other, settings), is));
    return isHis ? [] : [paidBy(node, is)];
  });
}

/** Made for nothing so far, or by another service. Which model a card follows isn't always named in what is written on it. */
function newlyPaidCards([before, after]: Edited, isAsked = isPaidRoute): ApprovalTarget[] {
  const known = nodesById(before);
  return after.nodes.flatMap((node) => {
    const former = known.get(node.id);
    if (!former || former.data === node.data) return [];
    const was = resolveNodeMediaRoute(former, objectOf(before.settings));
    const is = resolveNodeMediaRoute(node, objectOf(after.settings));
    return !is || !isAsked(is) || isSameModel(was, is) ? [] : [paidBy(node, is)];
  });
}

/** Also those that are dearer, where others may have asked for it. */
export async function costlierCards(edited: Edited, call: MethodCall): Promise<ApprovalTarget[]> {
  const isLed = await call.hasReadOthers?.();
  const ofLed = isLed ? [...cardsOfOtherServices(edited, call), ...(await dearerCards(...edited, call))] : [];
  return [...newlyPaidCards(edited, isLed ? isFarRoute : isPaidRoute), ...ofLed];
}

async function dearerCards(
  before: CanvasDocument,
  after: CanvasDocument,
  { backend, said }: MethodCall,
): Promise<ApprovalTarget[]> {
  const known = nodesById(before);
  const words = wantedBy(said);
  const request = createNodeParameterPlatformRequest(backend);
  const settingsOf = (document: CanvasDocument, node: CanvasDocument['nodes'][number]) =>
    nodeGenerationConfiguration((path, sent) => request('', path, sent), document, node);
  const found = await Promise.all(
    after.nodes.map(async (node) => {
      const former = known.get(node.id);
      if (!former || former.data === node.data) return [];
      const route = resolveNodeMediaRoute(node, objectOf(after.settings));
      if (!route || !isPaidRoute(route)) return [];
      const [was, is] = await Promise.all([settingsOf(before, former), settingsOf(after, node)]);
      const large = largeMedium(node, route, words);
      const dearer = [
        ...dearerSettings(schemaFor(is), was.value, is.value, words),
        ...(large && large !== largeMedium(former, route) ? [large] : []),
      ];
      return dearer.length > 0
        ? [{ id: costlierId('dearer', node.id), title: [tellingTitle(node), ...dearer].join(' · ') }]
        : [];
    }),
  );
  return found.flat();
}
