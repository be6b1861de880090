// Canvases of any size, always the same for the same figures.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../config/contracts/canvas-document.ts';

const TEXT =
  '雨从黄昏开始下。她站在旧车站的屋檐下，数着第三班没有停靠的列车。\n\n灯亮了，又暗下去；远处有人喊她的名字，声音被雨打散。';

/** Cards in a grid, each linked to one or two before it. */
export function gridDocument(count: number, groups = 0): CanvasDocument {
  // Makes the grid wider than high: 150 cards give √210 ≈ 14.5, so 15 columns and 10 rows. A
  // single card already gives 2 columns, so the card before and the card above are never the same
  // one.
  const columns = Math.ceil(Math.sqrt(count * 1.4));
  const nodes: CanvasNode[] = Array.from({ length: count }, (_, index) => {
    // Rows fill from the left. With 15 columns, card 17 is in column 2 of row 1, at x = 860 and y
    // = 280. Cards of 350 × 200 leave 80 free in both directions.
    const position = { x: (index % columns) * 430, y: Math.floor(index / columns) * 280 };
    const size = { width: 350, height: 200 };
    return {
      id: `node-${index}`,
      type: 'text',
      position,
      size,
      sizesByMode: { freeform: size, workflow: size },
      sizeMode: 'manual',
      sizeModesByMode: { freeform: 'manual', workflow: 'manual' },
      data: { title: `场景 ${index + 1}`, text: TEXT, status: 'ready' },
    };
  });
  // The id is made of both ends, so it is the same on each run and unique as long as a pair is
  // linked once.
  const link = (from: number, to: number): CanvasEdge => ({
    id: `node-${from}->node-${to}`,
    sourceNodeId: `node-${from}`,
    targetNodeId: `node-${to}`,
    sourcePortId: 'canvas-source',
    targetPortId: 'canvas-target',
    dataType: 'asset',
    semanticType: 'derivation',
    purpose: 'input',
  });
  // The first card has no link. Each later one is linked from the card before it, and those with
  // an even index also from the card above, if there is one: with 15 columns, card 16 is linked
  // from 15 and 1, card 2 from 1 alone. Links run from lower to higher numbers, so there are no
  // cycles.
  const edges = nodes.flatMap((_, index) => {
    if (index === 0) return [];
    const above = index - columns;
    return index % 2 === 0 && above >= 0
      ? [link(index - 1, index), link(above, index)]
      : [link(index - 1, index)];
  });
  // Group i encloses card i by position alone, with no reference to it. It begins 24 to the left
  // and 48 above; 398 × 272 then leaves 24 on the right and below. More groups than cards would
  // leave some empty.
  const frames: CanvasNode[] = Array.from({ length: groups }, (_, index) => ({
    id: `group-${index}`,
    type: 'group',
    position: { x: (index % columns) * 430 - 24, y: Math.floor(index / columns) * 280 - 48 },
    size: { width: 398, height: 272 },
    sizeMode: 'manual',
    data: { title: `分组 ${index + 1}`, color: 'ivory', collapsed: false },
  }));
  // Groups stand before the cards, so with groups the index in `nodes` is no longer the number of
  // the card.
  return { nodes: [...frames, ...nodes], edges, canvasMode: 'freeform', canonicalCanvasId: 'canvas' };
}

/**
 * A function and not a constant, so each caller gets arrays of its own.
 */
export const emptyDocument = (): CanvasDocument => ({
  nodes: [],
  edges: [],
  canvasMode: 'freeform',
  canonicalCanvasId: 'canvas',
});

/** Image nodes in rows; each shows an asset of its own. */
export const pictureDocument = (count: number): CanvasDocument => ({
  ...emptyDocument(),
  nodes: Array.from({ length: count }, (_, index) => ({
    id: `picture-${index}`,
    type: 'image',
    position: { x: (index % 40) * 430, y: Math.floor(index / 40) * 430 },
    size: { width: 350, height: 350 },
    sizeMode: 'manual',
    data: { title: `图像 ${index + 1}`, status: 'ready', assetId: `asset:${index}`, slots: [] },
  })),
});
