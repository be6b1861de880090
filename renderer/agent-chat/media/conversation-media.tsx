/*
 * Shows a conversation as a film, a picture or a placeholder icon, tried in that order, and plays
 * the film only while animation is active.
 */
import { MessageSquare } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { Icon } from '../../ui/controls/icon.tsx';
import { isPictureAddress } from './media-address.ts';

export interface ConversationMediaProps {
  coverUrl?: string | undefined;
  previewUrl?: string | undefined;
  /** What moves, moves now. */
  animationActive?: boolean;
}

/** What a conversation looks like in a list of them. */
export function ConversationMedia({
  coverUrl = '',
  previewUrl = '',
  animationActive = false,
}: ConversationMediaProps) {
  const film = useRef<HTMLVideoElement>(null);
  // Any preview address not recognised as a picture counts as a film, so one without a file
  // extension does too.
  const isFilm = previewUrl !== '' && !isPictureAddress(previewUrl);
  useEffect(() => {
    // It may be gone before it has begun.
    if (isFilm && animationActive) film.current?.play().catch(() => {});
    else film.current?.pause();
  }, [isFilm, animationActive]);
  if (isFilm) {
    return (
      <video
        ref={film}
        src={previewUrl}
        poster={coverUrl || undefined}
        muted
        loop
        playsInline
        preload="none"
        data-conversation-media="video"
      />
    );
  }
  // A picture used as preview may move by itself, as a GIF does, so it appears only while active.
  // At rest the cover stands in, or the placeholder if there is none.
  const picture = animationActive && previewUrl ? previewUrl : coverUrl;
  if (!picture) {
    return (
      <span data-conversation-media-placeholder="">
        <Icon icon={MessageSquare} size="menu" />
      </span>
    );
  }
  return (
    <img src={picture} alt="" loading={animationActive ? 'eager' : 'lazy'} data-conversation-media="image" />
  );
}
