/*
 * Tells below the composer how the last generation ended, and holds the dialog that offers a
 * product's download. There are two sources: what the node's data records, shown for a card with
 * media once nothing runs, and the failure that `useNodeGeneration` holds. A ref remembers which
 * of those failures the card has told itself, so that it isn't repeated here.
 */
import { useRef } from 'react';
import { modelDownloadId } from '../../../config/contracts/downloads/download-offer.ts';
import type { Failure } from '../../../config/contracts/failure.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { DownloadOfferDialog } from '../../downloads/download-offer-dialog.tsx';
import { useUnsolved } from '../../downloads/use-downloads.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { mediaKindOfNode } from '../../model-routes/media-routes.ts';
import { SaidText } from '../../ui/text/said-text.tsx';
import { holdsGenerationFailure, wasCancelled } from '../media/generation-failure.ts';
import { NodeGenerationFailure } from '../media/node-generation-failure.tsx';
import type { NodeGeneration } from './use-node-generation.ts';

export interface GenerationNoticesProps {
  node: ProjectedNode;
  generation: NodeGeneration;
}

/** What became of the last generation, below the composer: a card with media has no room for it. */
export function GenerationNotices({ node, generation }: GenerationNoticesProps) {
  const { isBusy, models } = generation;
  const failure = useUnsolved(generation.failure);
  // Without a product there is nothing to download, and the dialog isn't mounted even if the offer
  // is open.
  const product = models.option?.product;
  const data = dataOf(node);
  const t = useTranslate();
  const hasMedia = Boolean(data.assetId);
  // What the card has told and its user has put aside isn't said again.
  const told = useRef<Failure | null>(null);
  // Runs before the markup, so the alert is already silent in the render in which the card tells.
  // The failure is compared by identity: once the card's message is cleared, the same object stays
  // silent, while a new failure is said.
  if (generation.wasBegun && isToldByCard(data)) told.current = failure;
  return (
    <>
      {hasMedia && holdsGenerationFailure(data) && !isBusy && (
        <div className="composer-failure">
          <NodeGenerationFailure node={node} />
        </div>
      )}
      {hasMedia && wasCancelled(data) && !isBusy && (
        <p className="composer-failure" data-quiet="" role="status">
          {t('已取消')}
        </p>
      )}
      {failure && failure !== told.current && (
        <p className="composer-failure" role="alert">
          <SaidText said={failure} mediaKind={mediaKindOfNode(node)} />
        </p>
      )}
      {product && (
        <DownloadOfferDialog
          id={modelDownloadId(product.id)}
          open={generation.isOffering}
          onClose={generation.closeOffer}
        />
      )}
    </>
  );
}

/**
 * Either field is enough: the card shows a plain message or a described failure.
 */
const isToldByCard = ({ errorMessage, generationFailure }: NodeData): boolean =>
  Boolean(errorMessage || generationFailure);
