/*
 * Draws a small card with a title and, below it, a thumbnail or a word in its place. A thumbnail
 * that is there already is shown at the first render; after that a lease, held by an effect,
 * reports results into the state. The lease ends through the function that the effect returns.
 */
import { memo, useEffect, useState } from 'react';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { thumbnailsOf } from '../../media/thumbnails/page-thumbnails.ts';
import type { ThumbnailRequest, ThumbnailResult } from '../../media/thumbnails/thumbnail-request.ts';
import '../frame/node-frame.css';

/** The reduced card of a medium on a canvas that is zoomed out. */
export const CanvasMediaOverview = memo(function CanvasMediaOverview({
  node,
  request,
}: {
  node: ProjectedNode;
  request: ThumbnailRequest;
}) {
  const t = useTranslate();
  // This is an effect dependency too: if it were another object at each render, the lease would be
  // given up and taken anew each time.
  const thumbnails = thumbnailsOf(document);
  // Runs at the first render only. When the key changes later, the former result stays in view
  // until the new lease reports.
  const [result, setResult] = useState<ThumbnailResult | null>(() => {
    const url = thumbnails.peek(request.key);
    return url ? { url } : null;
  });
  // A new request object with the same key keeps the running lease; only another key replaces it.
  const { key } = request;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the whole request
  useEffect(
    () =>
      thumbnails.lease(
        request,
        (next) =>
          setResult((before) =>
            before?.url === next.url && before?.missing === next.missing ? before : next,
          ),
        node.id,
      ),
    [thumbnails, key, node.id],
  );
  // A result that has a url shows its picture even if this is true; the words appear only without
  // one.
  const isMissing = result?.missing === true;
  return (
    <article
      className="node-card media-overview"
      data-node-kind={node.type}
      data-missing={isMissing || undefined}
      style={{ width: node.size.width, height: node.size.height }}
    >
      <header className="node-card-header">
        <span className="node-card-title">
          {shownNodeTitle(nodeDisplayTitle(node, nodeTypeLabel(node.type)), node.type, t)}
        </span>
      </header>
      <div
        className="media-overview-picture"
        data-ready={result?.url ? '' : undefined}
        style={result?.url ? { backgroundImage: `url("${result.url}")` } : undefined}
      >
        {!result?.url && t(isMissing ? '素材不可用' : nodeTypeLabel(node.type))}
      </div>
    </article>
  );
});
