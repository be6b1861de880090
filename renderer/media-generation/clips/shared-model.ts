// Shots that are made together come from one model: who has chosen it for one of them wants it for the others, too.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import {
  dataOf,
  type NodeData,
  type Stored,
  withData,
} from '../../../config/contracts/node-data/node-data.ts';
import { clipConfigurationNodes } from '../../media-actions/products/clip-product.ts';
import { nodeOwnMediaRoute, resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';
import { clipsByTime } from './clip-order.ts';

/** The model and the form of its pictures. */
const SHARED = ['mediaRoute', 'mediaProductSelection', 'ratio', 'aspectRatio', 'resolution'] as const;

/** Fails where none of them has a model. */
export function withSharedModel(document: CanvasDocument): CanvasDocument {
  const settings = objectOf(document.settings);
  const clips = clipsByTime(document);
  const lacking = clips.filter(
    (clip) =>
      !resolveNodeMediaRoute(clip, settings, 'video') &&
      !clipConfigurationNodes(document, clip).some(({ type }) => type === 'model'),
  );
  if (lacking.length === 0) return document;
  const chosen = clips.find(nodeOwnMediaRoute);
  if (chosen) {
    const data = dataOf(chosen);
    const shared: Stored<NodeData> = Object.fromEntries(SHARED.map((name) => [name, data[name]]));
    const ids = new Set(lacking.map(({ id }) => id));
    return {
      ...document,
      nodes: document.nodes.map((node) => (ids.has(node.id) ? withData(node, shared) : node)),
    };
  }
  if (lacking.length === clips.length) throw failure('clip_models_required');
  return document;
}
