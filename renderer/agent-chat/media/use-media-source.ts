/*
 * Finds an address for a media card and recovers when reading or decoding fails. The project
 * asset's own URL is preferred and the fallback comes second; addresses that failed to decode are
 * remembered and skipped. Failed reads are retried on a timer first, then when the card is in
 * sight again.
 */
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';

export interface WantedMedia {
  assetId: string;
  projectId: string;
  contentVersion?: number;
  /** An address to fall back on. */
  fallback: string;
}

const MOST_RETRIES = 3;
const FIRST_PAUSE_MS = 250;
const MOST_DECODES = 2;
const REST_MS = 5000;

/** An address at which the media can be seen: read anew when that fails, when it comes back into sight, and by hand. */
export function useMediaSource(wanted: WantedMedia, card: RefObject<HTMLElement | null>) {
  const { assetId, projectId, contentVersion, fallback } = wanted;
  const node = useMemo(
    () => ({ id: assetId || 'agent-media-result', type: 'file', data: { assetId, contentVersion } }),
    [assetId, contentVersion],
  );
  const { url, state, retry } = useProjectAssetObjectUrl(projectId, node);
  const [refused, setRefused] = useState<readonly string[]>([]);
  const [readySource, setReadySource] = useState('');
  const [decodes, setDecodes] = useState(0);
  const tries = useRef({ count: 0, at: 0 });
  const hasFailed = state === 'failed';

  useEffect(() => {
    if (!hasFailed || tries.current.count >= MOST_RETRIES) return;
    // The pause doubles with each try: 250, 500, then 1000 ms. After three tries the timer stops,
    // and only `readAgain` sets the count back to 0.
    const timer = setTimeout(
      () => {
        tries.current.count += 1;
        retry();
      },
      FIRST_PAUSE_MS * 2 ** tries.current.count,
    );
    return () => clearTimeout(timer);
  }, [hasFailed, retry]);

  useEffect(() => {
    const element = card.current;
    if (!hasFailed || !element) return;
    const look = () => {
      const { top, bottom } = element.getBoundingClientRect();
      const isSeen = element.getClientRects().length > 0 && bottom > 0 && top < innerHeight;
      const isRested = performance.now() - tries.current.at >= REST_MS;
      // Stays out of the way until the timed retries are used up, then allows one read per 5
      // seconds at most.
      if (!isSeen || !isRested || tries.current.count < MOST_RETRIES) return;
      tries.current.at = performance.now();
      retry();
    };
    const observer = new IntersectionObserver(look);
    observer.observe(element);
    window.addEventListener('focus', look);
    return () => {
      observer.disconnect();
      window.removeEventListener('focus', look);
    };
  }, [hasFailed, retry, card]);

  // With `url` refused the fallback is taken; with both refused the result is an empty string.
  const source = [url, fallback].find((each) => each && !refused.includes(each)) ?? '';
  const isReading = state === 'loading';
  const isMissing = !source && !isReading && (hasFailed || refused.length > 0 || fallback !== '');
  return {
    source,
    readState: state === 'none' ? 'failed' : state,
    previewState: isMissing ? 'failed' : source !== '' && source === readySource ? 'ready' : 'loading',
    decodes,
    onReady: useCallback(() => {
      setReadySource(source);
      // A fallback that decodes doesn't clear the count, as the asset itself still hasn't been
      // shown.
      if (!assetId || source === url) setDecodes(0);
    }, [source, assetId, url]),
    onDecodeError: useCallback(() => {
      setRefused((before) => [...before, source]);
      // The source is refused in any case, but only the first two decode failures ask for a new
      // read.
      if (!assetId || decodes >= MOST_DECODES) return;
      setDecodes(decodes + 1);
      retry();
    }, [source, assetId, decodes, retry]),
    readAgain: useCallback(() => {
      tries.current = { count: 0, at: 0 };
      setRefused([]);
      setDecodes(0);
      retry();
    }, [retry]),
  } as const;
}
