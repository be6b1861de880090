// Cards keep that others may have told an agent what to write there: whoever reads them later may be told the same.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { equalJson, type JsonObject, objectOf } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { currentProjectMediaAssetId } from '../kinds/media-references.ts';
import { nodesById } from './document-index.ts';

/** `after` with the mark on each card whose content isn't that of `before`: a link, which can hold words, too, belongs to its end. */
export function withWordsOfOthers(before: CanvasDocument, after: CanvasDocument): CanvasDocument {
  const old = nodesById(before);
  const links = new Set(before.edges.map(({ id }) => id));
  const linked = new Set(after.edges.flatMap(({ id, targetNodeId }) => (links.has(id) ? [] : targetNodeId)));
  const nodes = after.nodes.map((node) =>
    !linked.has(node.id) && equalJson(node.data, old.get(node.id)?.data)
      ? node
      : { ...node, data: { ...node.data, ofOthers: true } },
  );
  return { ...after, nodes };
}

const CLIPPED: readonly unknown[] = ['browser-extension', 'web-page-selection'];

/**
 * What its user has brought from a website, with the extension of his browser or out of a page on the canvas: a text, or a picture
 * with the title of its page; such a page itself; or what an agent has written that others may have led.
 */
export function isTheirs({ type, data }: Pick<CanvasNode, 'type' | 'data'>): boolean {
  const { ofOthers, provenance, webPage, transcription } = dataOf({ data });
  // Pages without an address its user may have made himself.
  const { source, originalSource = source, sourceUrl } = objectOf(provenance);
  const isOfWeb = type === 'text' || sourceUrl !== undefined;
  // Whoever speaks in a recording may be a stranger, also where its user has had it written down himself.
  const isSpoken = type === 'text' && transcription !== undefined;
  const isClipped = isOfWeb && CLIPPED.includes(originalSource);
  return ofOthers === true || isSpoken || webPage?.sourceUrl !== undefined || isClipped;
}

/**
 * Which media an agent may be told the names of. Others may have had one named, and where no card of its canvas says so, nobody there
 * would know whose words these are.
 */
export function namedOn({ nodes }: Pick<CanvasDocument, 'nodes'>): (asset: JsonObject) => boolean {
  const theirs = nodes.filter(isTheirs);
  const here = new Set<unknown>(theirs.flatMap((node) => [node.id, currentProjectMediaAssetId(node)]));
  return (asset) =>
    !isTheirs({ type: 'file', data: asset }) || here.has(asset.assetId) || here.has(asset.sourceNodeId);
}
