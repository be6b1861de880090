import { useEffect } from 'react';
import { PROMOTE_NODE_ASSET_EVENT } from './place-asset.ts';

interface PromotionRequest {
  nodeId: string;
  /** For who wants to know whether it stands there now. */
  onPlaced?(isPlaced: boolean): void;
}

/** Answers the cards that ask for their asset to be kept. */
export function usePromoteNodeAsset(onPromote: (nodeId: string) => Promise<boolean>): void {
  useEffect(() => {
    const onRequest = (event: Event) => {
      const { nodeId, onPlaced } = (event as CustomEvent<PromotionRequest>).detail;
      void onPromote(nodeId).then(onPlaced);
    };
    window.addEventListener(PROMOTE_NODE_ASSET_EVENT, onRequest);
    return () => window.removeEventListener(PROMOTE_NODE_ASSET_EVENT, onRequest);
  }, [onPromote]);
}
