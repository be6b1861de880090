// Which cards are mounted: those that one can work in at the current view, a few more at a time.
import type { CanvasViewport, Point, Size } from '../../../config/contracts/canvas-document.ts';
import type { CanvasScene, SceneCard } from '../scene/canvas-scene.ts';
import { containsRect, type Rect } from '../scene/rect-index.ts';
import { isCompact } from './card-size-on-screen.ts';

export interface CardWindowInputs {
  scene: CanvasScene;
  viewport: CanvasViewport;
  surface: Size;
  motion: Point;
  moving: boolean;
  /** Small cards are drawn, and hide what lies beneath them. */
  drawsCompact: boolean;
}

export interface VisibleCards {
  visible: ReadonlySet<string>;
  wanted: readonly string[];
}

/** However many cards a screen holds, no more are mounted. Groups come on top. */
const MAX_LIVE_CARDS = 150;
const MAX_LIVE_GROUPS = 120;
const FRAMES_AHEAD = 3;

export function createCardWindow(): (inputs: CardWindowInputs) => VisibleCards {
  let last: { inputs: CardWindowInputs; answer: VisibleCards } | null = null;
  return (inputs) => {
    if (last && sameInputs(last.inputs, inputs)) return last.answer;
    const answer = computeCardWindow(inputs);
    last = { inputs, answer };
    return answer;
  };
}

export function computeCardWindow(inputs: CardWindowInputs): VisibleCards {
  const { scene, viewport, surface, motion, moving, drawsCompact } = inputs;
  const view = viewRect(viewport, surface);
  const query = extended(view, motion, viewport.zoom);
  const groups = scene.groups.filter((card) => overlaps(card, query)).slice(-MAX_LIVE_GROUPS);
  const groupIds = groups.map(({ node }) => node.id);
  // On a canvas of small cards nobody has to look at each of them.
  if (drawsCompact && isCompact(scene.largestCard, viewport.zoom)) {
    return { visible: new Set(groupIds), wanted: groupIds };
  }
  const candidates = scene.query(query);
  const visible = new Set(candidates.filter((card) => overlaps(card, view)).map(({ node }) => node.id));
  const isSmall = (card: SceneCard) => drawsCompact && isCompact(card, viewport.zoom);
  const wanted = wantedLiveCards(candidates, view, query, moving, () => true, isSmall);
  return { visible, wanted: [...groupIds, ...wanted.slice(-MAX_LIVE_CARDS)] };
}

/**
 * From the topmost down. A card under another one is not mounted, nor is one that a picture can stand for while the
 * view moves or outside it. Answers the ids from the bottom up.
 */
export function wantedLiveCards(
  candidates: readonly SceneCard[],
  view: Rect,
  query: Rect,
  moving: boolean,
  mayBeOverview: (card: SceneCard) => boolean,
  isDrawnCompact: (card: SceneCard) => boolean,
): string[] {
  const taken: SceneCard[] = [];
  const wanted: string[] = [];
  for (const card of candidates.toReversed()) {
    if (card.node.type === 'group') continue;
    const isSmall = isDrawnCompact(card);
    if (!isSmall && mayBeOverview(card) && (moving || !overlaps(card, view))) continue;
    if (!overlaps(card, query) || taken.some((above) => containsRect(above, card))) continue;
    taken.push(card);
    if (!isSmall) wanted.push(card.node.id);
  }
  return wanted.reverse();
}

export interface MountLimitInputs {
  wanted: readonly string[];
  mounted: ReadonlySet<string>;
  visible: ReadonlySet<string>;
  limit: number;
  frozen: boolean;
}

/** Mounts no more than a few new cards in one frame; what is in view comes first. */
export function limitCardMounts({ wanted, mounted, visible, limit, frozen }: MountLimitInputs): {
  ids: string[];
  pending: boolean;
} {
  const waiting = wanted.filter((id) => !mounted.has(id));
  const ordered = [...waiting.filter((id) => visible.has(id)), ...waiting.filter((id) => !visible.has(id))];
  const added = new Set(ordered.slice(0, limit));
  const ids = wanted.filter((id) => mounted.has(id) || added.has(id));
  if (!frozen) return { ids, pending: waiting.length > limit };
  const known = new Set(wanted);
  const leaving = [...mounted].filter((id) => !known.has(id)).slice(limit);
  return { ids: [...ids, ...leaving], pending: waiting.length > limit || leaving.length > 0 };
}

const viewRect = ({ x, y, zoom }: CanvasViewport, { width, height }: Size): Rect => ({
  left: -x / zoom,
  top: -y / zoom,
  right: (width - x) / zoom,
  bottom: (height - y) / zoom,
});

/** Reaches to where the view is going. */
function extended(view: Rect, motion: Point, zoom: number): Rect {
  const [dx, dy] = [(-motion.x * FRAMES_AHEAD) / zoom, (-motion.y * FRAMES_AHEAD) / zoom];
  return {
    left: view.left + Math.min(0, dx),
    top: view.top + Math.min(0, dy),
    right: view.right + Math.max(0, dx),
    bottom: view.bottom + Math.max(0, dy),
  };
}

/** Touching is not enough. */
const overlaps = (card: Rect, view: Rect): boolean =>
  card.left < view.right && card.right > view.left && card.top < view.bottom && card.bottom > view.top;

function sameInputs(one: CardWindowInputs, other: CardWindowInputs): boolean {
  return (
    one.scene === other.scene &&
    one.viewport === other.viewport &&
    one.surface === other.surface &&
    one.motion === other.motion &&
    one.moving === other.moving &&
    one.drawsCompact === other.drawsCompact
  );
}
