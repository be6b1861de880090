/*
 * Draws an asset node as a group of view tiles above its description, inside the shared node
 * frame. The tiles report how reading their asset went, and the card gathers the failed ids in a
 * set. The frame gets that set in place of the stored missing ids. A retry from the frame raises a
 * number that the tiles watch, which makes them read again.
 */
import { Images } from 'lucide-react';
import { useCallback, useState } from 'react';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { useAutoNodeSize } from '../frame/use-auto-node-size.ts';
import { CardActionBar } from '../toolbar/card-action-bar.tsx';
import { AssetViewTile } from './asset-view-tile.tsx';

/**
 * A view without an entry here is shown under its own name.
 */
const LABELS: Readonly<Record<string, string | undefined>> = { front: '正面', side: '侧面', back: '背面' };

/** A character or scene that a canvas of an earlier version holds, seen from its sides. */
export function AssetNodeCard(props: NodeCardProps) {
  const { node } = props;
  const { title, promptDescription, assetViews = [], assetMissingIds = [] } = dataOf(node);
  const t = useTranslate();
  const { projectId } = useCanvasCards().editing;
  // Zero means that no retry was asked for; the first one makes it 1.
  const [attempt, setAttempt] = useState(0);
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set());
  useAutoNodeSize(node);
  // Tiles call this from an effect that depends on it, so it has to stay the same function between
  // renders. Returning the same set when nothing changed spares a render. With {a} failed, another
  // 'failed' for a changes nothing, while any other state takes a out.
  const onReadState = useCallback(
    (assetId: string, state: string) =>
      setFailed((before) =>
        before.has(assetId) === (state === 'failed')
          ? before
          : before.symmetricDifference(new Set([assetId])),
      ),
    [],
  );
  const body = (
    <div className="asset-card">
      <div className="asset-views">
        {assetViews.map((view) => (
          <AssetViewTile
            key={`${view.view} ${view.assetId}`}
            projectId={projectId}
            view={view}
            label={LABELS[view.view] ?? view.view}
            retryEpoch={attempt}
            knownMissingIds={assetMissingIds}
            onReadState={onReadState}
          />
        ))}
      </div>
      <p dir="auto">{promptDescription}</p>
    </div>
  );
  // What is looked for again is what can't be read, not the first of the views.
  const shown = { ...node, data: { ...node.data, assetMissingIds: [...failed] } };
  return renderNodeFrame({ ...props, node: shown }, title || t('资产锚点'), Images, body, 'asset', {
    assetMissing: failed.size > 0,
    onRetryAssetRead: () => setAttempt(attempt + 1),
    renderToolbarTools: () => (
      <CardActionBar
        node={node}
        actionPrefix="canvas.asset-node"
        content=".asset-views"
        hasContent={assetViews.length > 0}
      />
    ),
  });
}
