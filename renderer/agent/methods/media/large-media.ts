// Sounds and pictures that are larger than a service makes them by itself: it takes more money for them. Not every model says that
// this can be set, and it is told all the same what stands on the card.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { mediaProviderProtocol } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import { textOf } from '../../../../config/contracts/json-values.ts';
import { isPaidRoute, type MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { cloudInput } from '../../../media-generation/roads/cloud-input.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import type { SaidByUser } from '../../intent/own-words.ts';
import { wantedBy } from '../../intent/wished-media.ts';

/** As a word or a number of its own. */
export const isSaid = (value: unknown, words: string): boolean =>
  new RegExp(`(?<![a-z\\d.])${RegExp.escape(String(value))}(?!\\.?\\d)`, 'iu').test(words);

/** In seconds, and in pixels. */
const USUAL = { length: 30, side: 2048 };

/** As its user reads it. `words` are his own. */
export function largeMedium(node: CanvasNode, route: MediaRoute, words = ''): string | undefined {
  const kind = mediaKindOfNode(node);
  if (!isPaidRoute(route) || (kind !== 'image' && kind !== 'audio')) return undefined;
  const { duration, width, height, resolution } = cloudInput(
    { node, kind, operation: 'generate' },
    route,
    [],
  );
  if (kind === 'image') {
    const sides = [width, height].map(Number);
    // Some are told "4K" instead.
    const named = /^[\d.]+k$/i.test(textOf(resolution)) ? [textOf(resolution)] : [];
    const isNamedLarge = named.some((size) => 1024 * Number.parseFloat(size) > USUAL.side);
    const isWished = /\b[48]k\b/i.test(words) || [...sides, ...named].some((size) => isSaid(size, words));
    if (isWished) return undefined;
    return Math.max(...sides) > USUAL.side ? sides.join(' × ') : isNamedLarge ? named[0] : undefined;
  }
  const seconds = Number(duration);
  // What is spoken lasts as long as its words.
  const isSpoken = mediaProviderProtocol(route.providerId, route.modelId, kind)?.audioTask === 'speech';
  const isWished = [seconds, seconds / 60].some((length) => isSaid(length, words));
  return seconds > USUAL.length && !isSpoken && !isWished ? `${seconds} s` : undefined;
}

/** `before` is the card as it stands. What an agent has set there that others may have led, its user hasn't. */
export function largerThanWished(
  before: CanvasNode | undefined,
  node: CanvasNode,
  route: MediaRoute,
  said: SaidByUser | undefined,
): string | undefined {
  const large = largeMedium(node, route, wantedBy(said));
  const isOwn = before && dataOf(before).ofOthers !== true && largeMedium(before, route) === large;
  return isOwn ? undefined : large;
}
