// The pictures of the media that drawn cards show.
import type { ThumbnailRequest } from '../../media/thumbnails/thumbnail-request.ts';
import { mayHaveThumbnail, nodeThumbnailRequest } from '../../media/thumbnails/thumbnail-request.ts';
import type { ThumbnailService } from '../../media/thumbnails/thumbnail-service.ts';
import type { SceneCard } from '../scene/canvas-scene.ts';
import type { CardPicture } from './node-raster-cache.ts';

/**
 * Holds thumbnail leases for the cards it is given and answers a read with whatever has arrived so
 * far. An update compares the cards with the leases held: an unchanged key keeps its lease, a
 * changed one is replaced, and the rest are cancelled. When the service answers, the entry is
 * changed in place and the owner is told which node to draw anew.
 */
export interface NodeThumbnails {
  read(nodeId: string): { image: CardPicture; missing: boolean };
  update(cards: readonly SceneCard[]): void;
  dispose(): void;
}

interface Shown {
  key: string;
  type: ThumbnailRequest['type'];
  image: CardPicture;
  missing: boolean;
  cancel(): void;
}

const NOTHING = Object.freeze({ image: null, missing: false });

export function createNodeThumbnails(
  service: ThumbnailService,
  projectId: string,
  onChange: (nodeId: string) => void,
): NodeThumbnails {
  const shown = new Map<string, Shown>();

  function show(nodeId: string, request: ThumbnailRequest): void {
    const state: Shown = {
      key: request.key,
      type: request.type,
      image: null,
      missing: false,
      cancel: () => {},
    };
    // Stored before the lease is asked for, with a cancel that does nothing yet: an answer given
    // during the call itself already finds its entry.
    shown.set(nodeId, state);
    state.cancel = service.lease(
      request,
      ({ url, missing }) => {
        // An answer for a replaced or removed entry is dropped; the object itself is compared, as
        // the node id may have a newer entry.
        if (shown.get(nodeId) !== state) return;
        state.image = url ? (service.decoded(request.key) ?? null) : null;
        state.missing = missing === true;
        onChange(nodeId);
      },
      nodeId,
    );
  }

  return Object.freeze<NodeThumbnails>({
    read: (nodeId) => shown.get(nodeId) ?? NOTHING,
    update(cards) {
      const taken = new Set<string>();
      for (const { node } of cards) {
        if (!mayHaveThumbnail(node)) continue;
        const request = nodeThumbnailRequest(projectId, node);
        if (!request) continue;
        taken.add(node.id);
        const known = shown.get(node.id);
        if (known?.key === request.key) continue;
        known?.cancel();
        show(node.id, request);
      }
      for (const [nodeId, state] of shown) {
        if (taken.has(nodeId)) continue;
        state.cancel();
        shown.delete(nodeId);
      }
    },
    dispose() {
      for (const state of shown.values()) state.cancel();
      shown.clear();
    },
  });
}
