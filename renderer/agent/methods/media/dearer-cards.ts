// Cards for which their user may have to pay more with his next press. Nobody here knows prices: of what a paid model lets one set,
// all but a smaller number may be dearer. He is asked only where others may have told the agent to do it, and not about what he has
// said himself: "make it 10 seconds".
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { mediaProviderName } from '../../../../config/contracts/cloud-media/provider-names.ts';
import {
  isFiniteNumber,
  isSameText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { isPaidRoute } from '../../../../config/contracts/models/media-routes.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { resolveNodeMediaRoute } from '../../../model-routes/media-routes.ts';
import { nodeGenerationConfiguration } from '../../../model-routes/node-parameters/node-configuration.ts';
import { schemaFor } from '../../../model-routes/node-parameters/parameter-schema.ts';
import { createNodeParameterPlatformRequest } from '../../../model-routes/node-parameters/platform-request.ts';
import { wantedBy } from '../../intent/wished-media.ts';
import type { ApprovalTarget, MethodCall } from '../agent-method.ts';
import { tellingTitle } from '../canvas/card-in-brief.ts';

/** As a word or a number of its own. */
const isSaid = (value: unknown, words: string): boolean =>
  new RegExp(`(?<![a-z\\d.])${RegExp.escape(String(value))}(?!\\.?\\d)`, 'iu').test(words);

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

/** Made for nothing so far, or by another service. Which model a card follows isn't always named in what is written on it. */
function newlyPaidCards([before, after]: Edited): ApprovalTarget[] {
  const known = nodesById(before);
  return after.nodes.flatMap((node) => {
    const former = known.get(node.id);
    if (!former || former.data === node.data) return [];
    const was = resolveNodeMediaRoute(former, objectOf(before.settings));
    const is = resolveNodeMediaRoute(node, objectOf(after.settings));
    if (!is || !isPaidRoute(is) || (was?.providerId === is.providerId && was.modelId === is.modelId))
      return [];
    const title = [tellingTitle(node), mediaProviderName(is.providerId), is.modelId].join(' · ');
    return [{ id: `paid-${node.id}`, title }];
  });
}

/** Also those that are dearer, where others may have asked for it. */
export async function costlierCards(edited: Edited, call: MethodCall): Promise<ApprovalTarget[]> {
  const isLed = await call.hasReadOthers?.();
  return [...newlyPaidCards(edited), ...(isLed ? await dearerCards(...edited, call) : [])];
}

async function dearerCards(
  before: CanvasDocument,
  after: CanvasDocument,
  { backend, said }: MethodCall,
): Promise<ApprovalTarget[]> {
  const known = nodesById(before);
  const request = createNodeParameterPlatformRequest(backend);
  const settingsOf = (document: CanvasDocument, node: CanvasDocument['nodes'][number]) =>
    nodeGenerationConfiguration((path, sent) => request('', path, sent), document, node);
  const found = await Promise.all(
    after.nodes.map(async (node) => {
      const former = known.get(node.id);
      if (!former || former.data === node.data) return [];
      if (!isPaidRoute(resolveNodeMediaRoute(node, objectOf(after.settings)))) return [];
      const [was, is] = await Promise.all([settingsOf(before, former), settingsOf(after, node)]);
      const dearer = dearerSettings(schemaFor(is), was.value, is.value, wantedBy(said));
      return dearer.length > 0
        ? [{ id: `dearer-${node.id}`, title: [tellingTitle(node), ...dearer].join(' · ') }]
        : [];
    }),
  );
  return found.flat();
}
