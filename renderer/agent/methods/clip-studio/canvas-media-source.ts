// The media of cards that an edit may put on the timeline.
import { cardMedium, UNKNOWN_SECONDS } from '../../../../config/canvas-model/kinds/card-medium.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { isNonBlank } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { TimelineMediaEntry } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';

export interface CanvasMediaSource extends Pick<TimelineMediaEntry, 'type'> {
  readonly assetId: string;
  readonly nodeId: string;
  /** By which an edit may name it. */
  readonly aliases: readonly string[];
  readonly name: string;
  readonly path: string;
  readonly duration: number;
}

/** By its asset or its card, where one is named; else by its file. */
export function findCanvasMediaSource(
  { nodes }: CanvasDocument,
  assetId: string | undefined,
  path: string | undefined,
): CanvasMediaSource | undefined {
  if (assetId === undefined && path === undefined) return undefined;
  for (const node of nodes) {
    const source = sourceOf(node);
    const isMeant = assetId === undefined ? source?.path === path : source?.aliases.includes(assetId);
    if (isMeant) return source;
  }
  return undefined;
}

/** As an edit names it: cards are also called by their plain id. */
export const mediaSourceFor = (
  document: CanvasDocument,
  { assetId, path }: { readonly assetId?: string; readonly path?: string },
): CanvasMediaSource | undefined =>
  findCanvasMediaSource(document, assetId, path) ??
  (assetId === undefined ? undefined : findCanvasMediaSource(document, `node:${assetId}`, undefined));

function sourceOf(node: CanvasNode): CanvasMediaSource | undefined {
  const medium = cardMedium(node);
  if (!medium?.path) return undefined;
  const { name = node.id, path, type, duration = UNKNOWN_SECONDS } = medium;
  const card = `node:${node.id}`;
  const { webAssetKey, sourceAssetId } = node.meta ?? {};
  const ids = [medium.assetId, dataOf(node).assetSourceId, webAssetKey, sourceAssetId];
  const assetId = ids.find(isNonBlank) ?? card;
  return { assetId, nodeId: node.id, aliases: [card, assetId], name, path, type, duration };
}
