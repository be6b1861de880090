import { useCallback, useState, useSyncExternalStore } from 'react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { thumbnailsOf } from './page-thumbnails.ts';
import { nodeThumbnailRequest } from './thumbnail-request.ts';

const NOTHING = () => {};

/** The small picture of a medium where there is one, until the medium itself can be seen; and what one sees through it. */
export function useFirstGlance(projectId: string, node: CanvasNode, url: string | undefined) {
  const thumbnails = thumbnailsOf(document);
  const key = nodeThumbnailRequest(projectId, node)?.key;
  const [seen, setSeen] = useState<string>();
  const isSeen = url !== undefined && seen === url;
  const glance = useSyncExternalStore(
    useCallback((tell) => (key ? thumbnails.observe(key, tell) : NOTHING), [thumbnails, key]),
    () => (key && !isSeen ? thumbnails.peek(key) : undefined),
  );
  return {
    glance,
    style: glance
      ? { background: `var(--picture-ground) center / contain no-repeat url("${glance}")` }
      : isSeen
        ? { background: 'var(--picture-ground)' }
        : undefined,
    onSeen: () => setSeen(url),
  };
}
