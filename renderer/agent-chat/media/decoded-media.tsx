/*
 * Loads a source into an image, audio or video element and tells the caller once the browser could
 * read it or failed to.
 */
import { useState } from 'react';

export type DecodeState = 'loading' | 'ready' | 'failed';

export interface DecodedMediaProps {
  source: string;
  /** Anything else is a film. */
  kind: string;
  label: string;
  onError(): void;
  onReady(): void;
  controls?: boolean;
}

/** Tells when its source can really be seen or heard. */
export function DecodedMedia({ source, kind, label, onError, onReady, controls = true }: DecodedMediaProps) {
  // The state is stored with its source. When `source` changes, the old result no longer matches
  // and the attribute reads "loading" again without an effect to reset it.
  const [decoded, setDecoded] = useState({ source, state: 'loading' as DecodeState });
  // Returns the event handler, bound to the source of this render.
  const settle = (state: DecodeState, tell: () => void) => () => {
    setDecoded({ source, state });
    tell();
  };
  const shared = {
    src: source,
    'aria-label': label,
    'data-media-decode-state': decoded.source === source ? decoded.state : 'loading',
    onError: settle('failed', onError),
  };
  if (kind === 'image') return <img {...shared} alt={label} onLoad={settle('ready', onReady)} />;
  if (kind === 'audio') {
    return (
      <audio {...shared} controls={controls} preload="metadata" onLoadedMetadata={settle('ready', onReady)} />
    );
  }
  return (
    <video
      {...shared}
      controls={controls}
      muted
      playsInline
      preload="auto"
      onLoadedData={settle('ready', onReady)}
    />
  );
}
