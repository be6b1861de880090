import { useMemo, useRef } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { TensionPoint } from '../../../config/contracts/story-vocabulary.ts';

export type TensionPoints = ReadonlyMap<string, TensionPoint>;

/**
 * What the shots were rated. A stored review holds those of one sequence: whoever looks at another one, and comes back, finds his
 * ratings again, unless he has taken them back.
 */
export function useTensionPoints(
  document: CanvasDocument,
  cardId: string | undefined,
): { points: TensionPoints; saved: TensionPoints } {
  const known = useRef<{ canvasId?: string; revision: number; points: TensionPoints }>({
    revision: 0,
    points: new Map(),
  });
  return useMemo(() => {
    const { canonicalCanvasId: canvasId, storyReview } = document;
    const revision = storyReview?.revision ?? 0;
    const own = cardId && dataOf(nodesById(document).get(cardId)).tensionArc;
    const stored = [storyReview?.tensionArc, own || undefined].flatMap(
      (arc) => (arc?.points ?? []) as TensionPoint[],
    );
    const saved = new Map(stored.map((point) => [point.shotId, point]));
    const { current: before } = known;
    const isLater = before.canvasId === canvasId && before.revision <= revision;
    const points = new Map([...(isLater ? before.points : []), ...saved]);
    known.current = { ...(canvasId !== undefined && { canvasId }), revision, points };
    return { points, saved };
  }, [document, cardId]);
}
