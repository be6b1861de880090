import { useEffect } from 'react';
import { PROMOTE_NODE_ASSET_EVENT } from './place-asset.ts';

/** Answers the cards that ask for their asset to be kept. */
export function usePromoteNodeAsset(onPromote: (nodeId: string) => Promise<void>): void {
  useEffect(() => {
    const onRequest = (event: Event) =>
      void onPromote((event as CustomEvent<{ nodeId: string }>).detail.nodeId);
    window.addEventListener(PROMOTE_NODE_ASSET_EVENT, onRequest);
    return () => window.removeEventListener(PROMOTE_NODE_ASSET_EVENT, onRequest);
  }, [onPromote]);
}
