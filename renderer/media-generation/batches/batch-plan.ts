// What a batch makes: by itself only what is missing. Finished cards, and orders that cost money, are asked about.
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, finding } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, isSameText, objectOf } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { isPaidRoute, type MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import { translateHere } from '../../i18n/translate.ts';
import { wishedLength } from '../../model-routes/capabilities/wished-length.ts';
import {
  mediaKindOfNode,
  nodeOwnMediaRoute,
  resolveNodeMediaRoute,
} from '../../model-routes/media-routes.ts';
import type { ChoiceOptions } from '../../ui/notices/alerts.ts';
import type { ShotLength } from '../clips/shot-length.ts';
import { hasNodeMedia } from './plan-video-queue.ts';

export interface BatchPlan {
  readonly nodeIds: readonly string[];
  readonly again: ReadonlySet<string>;
  /** By which model each would be made. */
  readonly routes: ReadonlyMap<string, MediaRoute | undefined>;
}

/**
 * The card with the model that it had when its user agreed to the batch. Meanwhile he may have used another one elsewhere, which
 * costs money. Nothing where it is made so anyway. Where the card itself was given one since, nobody has agreed to pay for that.
 */
export function asPlanned(
  { settings }: CanvasDocument,
  node: CanvasNode,
  mediaRoute: MediaRoute | undefined,
): CanvasNode | undefined {
  const now = resolveNodeMediaRoute(node, objectOf(settings));
  if (isSameText(now, mediaRoute)) return undefined;
  if (mediaRoute && !nodeOwnMediaRoute(node)) return withData(node, { mediaRoute });
  if (isPaidRoute(now)) throw failure('GENERATION_SETTINGS_CHANGED');
  return undefined;
}

/** As its user reads it. */
export function cardName(node: CanvasNode): string {
  const { title, clipTitle, name } = dataOf(node);
  return shownNodeTitle(title || clipTitle || name || '', node.type, translateHere);
}

/** How long a film was wished for and how long its service makes it. */
export type FilmLengths = (node: CanvasNode) => Promise<ShotLength | undefined>;

/** Nothing when the user thinks better of it. */
export async function planBatch(
  { settings }: CanvasDocument,
  nodes: readonly CanvasNode[],
  choose: (options: ChoiceOptions) => Promise<readonly string[] | null>,
  lengthOf?: FilmLengths,
): Promise<BatchPlan | undefined> {
  if (nodes.length === 0) return undefined;
  const missing = nodes.filter((node) => !hasNodeMedia(node));
  const routeOf = (node: CanvasNode) => resolveNodeMediaRoute(node, objectOf(settings));
  const isPaid = (node: CanvasNode) => isPaidRoute(routeOf(node));
  const paid = nodes.filter(isPaid).length;
  const orderOf = async (node: CanvasNode): Promise<Said> => {
    const model = routeOf(node)?.modelId ?? '';
    const length = await lengthOf?.(node);
    if (!length) {
      // By the second, a film or a song may cost a hundred times as much.
      const seconds = mediaKindOfNode(node) === 'image' ? undefined : wishedLength(dataOf(node));
      return isFiniteNumber(seconds) && seconds > 0
        ? finding('clip_order_length', { model, seconds })
        : model;
    }
    const { wished, seconds, lengths } = length;
    if (wished === seconds) return finding('clip_order_length', { model, seconds });
    return finding('clip_order_other_length', { model, seconds, wished, lengths });
  };
  const idsOf = (chosen: readonly CanvasNode[]) => chosen.map(({ id }) => id);
  const routes = new Map(nodes.map((node) => [node.id, routeOf(node)]));
  if (missing.length > 0 && !missing.some(isPaid))
    return { nodeIds: idsOf(missing), again: new Set(), routes };

  const chosen = await choose({
    title: '生成哪些内容？',
    text:
      paid === 0 ? '都已生成。请选择要重新生成的内容。' : finding('generation_batch_costs', { count: paid }),
    confirmLabel: '生成 {count} 个',
    choices: await Promise.all(
      nodes.map(async (node) => ({
        id: node.id,
        label: cardName(node) || '未命名',
        note: hasNodeMedia(node) ? '已完成' : isPaid(node) ? await orderOf(node) : '',
        isChosen: missing.includes(node),
      })),
    ),
  });
  if (!chosen || chosen.length === 0) return undefined;
  const wanted = nodes.filter(({ id }) => chosen.includes(id));
  return { nodeIds: idsOf(wanted), again: new Set(idsOf(wanted.filter(hasNodeMedia))), routes };
}
