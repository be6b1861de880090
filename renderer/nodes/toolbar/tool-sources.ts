// A tool on a node without media works on what is connected to the node.
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';

export type ToolMediaKind = 'image' | 'video';

/** Each picture or film once. A frame that is taken out of a film is no material yet. */
export function toolSources(
  references: readonly ConnectedMediaReference[],
  kind: ToolMediaKind,
): ConnectedMediaReference[] {
  const own = references.filter((reference) => reference.kind === kind && !reference.derivedFrame);
  return own.filter(
    ({ assetId }, index) => own.findIndex((earlier) => earlier.assetId === assetId) === index,
  );
}
