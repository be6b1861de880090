/*
 * Draws one card of a landing page and plays its film while the card is pointed at, focused by
 * keyboard, or animated by its owner. Being wanted turns the card active, which mounts the film in
 * place of the cover; the film takes a lease from a cache shared by the cards and turns the
 * fetched blob into an object URL. A failure travels back to the card, which then shows its cover
 * again. Unmounting the film gives back both the lease and the URL.
 */
import { Box, FolderOpen, Lightbulb, Sparkles, Workflow } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { createPreviewFetchCache } from './preview-fetch-cache.ts';

export interface LandingCard {
  readonly id: string;
  readonly title: string;
  readonly description?: string;
  readonly detail?: string;
  readonly actionLabel: string;
  readonly disabled?: boolean;
  readonly coverUrl?: string;
  readonly videoUrl?: string;
  /** In place of a cover that has an address. */
  readonly art?: ReactNode;
  onActivate(): void;
}

export type LandingView = 'showcase' | 'projects' | 'skills' | 'workflows' | 'models';

/**
 * The last resort for the picture: used when the card has neither film, cover nor art. A card with
 * a film but no cover leaves the place empty while idle.
 */
const ICONS = {
  showcase: Lightbulb,
  projects: FolderOpen,
  skills: Sparkles,
  workflows: Workflow,
  models: Box,
} as const;

/**
 * One cache for the whole module, so cards with the same film share a request, and a film pointed
 * at again may come without a new one.
 */
const landingPreviewCache = createPreviewFetchCache();

/** Something to start from. Its film plays while one points at it. */
export function LandingCatalogCard({
  card,
  view,
  animated = false,
}: {
  card: LandingCard;
  view: LandingView;
  /**
   * When true, the film plays without waiting for pointer or focus.
   */
  animated?: boolean;
}) {
  const t = useTranslate();
  const { id, title, description, detail, actionLabel, disabled, coverUrl, videoUrl, art, onActivate } = card;
  // Set by a mouse or by visible focus, not by touch. It falls when the pointer leaves, or when
  // focus moves outside the card; moving to the button inside keeps it.
  const [isWanted, setWanted] = useState(false);
  // Holds the address that failed and not a mere flag, so a card that is given another videoUrl
  // gets a new try.
  const [failed, setFailed] = useState<string>();
  const isActive = videoUrl !== undefined && failed !== videoUrl && (animated || isWanted);
  return (
    <article
      className="landing-card"
      data-view={view}
      data-action-ui-id="landing.creation-landing-catalog.root"
      data-authority-id={id}
      data-preview-intent={isActive ? 'active' : 'idle'}
      onPointerEnter={({ pointerType }) => pointerType === 'mouse' && setWanted(true)}
      onPointerLeave={() => setWanted(false)}
      onFocus={({ target }) => target.matches(':focus-visible') && setWanted(true)}
      onBlur={({ currentTarget, relatedTarget }) =>
        !currentTarget.contains(relatedTarget as Node | null) && setWanted(false)
      }
    >
      <div className="landing-card-art" data-action-ui-id="landing.creation-landing-catalog.card-art">
        {isActive ? (
          <PreviewFilm url={videoUrl} cover={coverUrl} onFail={() => setFailed(videoUrl)} />
        ) : coverUrl ? (
          <img
            src={coverUrl}
            alt=""
            loading="lazy"
            data-action-ui-id={
              videoUrl ? 'landing.catalog-card.cover-after-video' : 'landing.catalog-card.cover'
            }
          />
        ) : (
          !videoUrl && (art ?? <Icon icon={ICONS[view]} size="hero" />)
        )}
      </div>
      <h3>{t(title)}</h3>
      {description && <p data-action-ui-id="landing.catalog-card.description">{t(description)}</p>}
      <footer>
        <small>{detail && t(detail)}</small>
        <Button size="s" disabled={disabled} onClick={onActivate}>
          {t(actionLabel)}
        </Button>
      </footer>
    </article>
  );
}

function PreviewFilm({ url, cover, onFail }: { url: string; cover?: string | undefined; onFail(): void }) {
  const film = useRef<HTMLVideoElement>(null);
  // Keeps the newest callback within reach of the effect, which depends on url alone; a new onFail
  // on each render would otherwise restart the film.
  const fail = useRef(onFail);
  fail.current = onFail;
  useEffect(() => {
    // Taken now because the ref may already be null when the cleanup runs.
    const { current } = film;
    const { promise, release } = landingPreviewCache.acquire(url);
    let address = '';
    let isOver = false;
    promise.then(
      (blob) => {
        // The blob can arrive after the cleanup; an object URL made then would not be revoked by
        // anyone.
        if (isOver || !current) return;
        address = URL.createObjectURL(blob);
        current.src = address;
        // A refused or interrupted play() is not treated as a failed film; the poster simply
        // stays.
        current.play().catch(() => {});
      },
      () => !isOver && fail.current(),
    );
    return () => {
      // Set before release(), which may abort the request: the rejection that follows is then not
      // reported as a failure.
      isOver = true;
      release();
      current?.pause();
      current?.removeAttribute('src');
      // Frees the blob behind the URL, once the element has let go of it. Empty means that no blob
      // arrived in time.
      if (address) URL.revokeObjectURL(address);
    };
  }, [url]);
  // Muted, since browsers commonly refuse to start sound without a gesture. An error counts only
  // while the element has a src, so one that comes after the cleanup does not mark the film as
  // failed.
  return (
    <video
      ref={film}
      muted
      loop
      playsInline
      preload="auto"
      poster={cover}
      data-action-ui-id="landing.catalog-card.preview-video"
      onError={() => film.current?.src && fail.current()}
    />
  );
}
