/*
 * Shows a floating card with the film or picture, title and summary of a skill beside the list.
 * The hook owns the state and the closing timer; the component only draws what it is given and
 * reports the pointer entering or leaving. A place is first estimated from fixed measures and then
 * corrected from the real size of the box. Leaving a row starts a short delay, which entering the
 * card cancels.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslate } from '../../i18n/language.tsx';
import { isFilmAddress, isPictureAddress } from '../media/media-address.ts';
import type { ComposerSkill } from './composer-skill-rules.ts';

/**
 * The place is counted from the window's edges, as getBoundingClientRect measures it.
 */
export interface SkillPreview extends ComposerSkill {
  readonly left: number;
  readonly top: number;
}

/**
 * Estimates used before the card exists; once it is mounted, its measured size replaces them.
 */
const WIDTH = 288;
const HEIGHT = 236;
const GAP = 10;
const MARGIN = 12;
const ABOVE = 6;
/**
 * Long enough to let the pointer cross the GAP between list and card without the card vanishing.
 */
const CLOSE_MS = 120;

/**
 * Keeps a box inside the window: for value 700, size 236 and room 800 the result is 800 - 236 - 12
 * = 552. If the box is larger than the room, the outer max wins and its start stays visible.
 */
const within = (value: number, size: number, room: number) =>
  Math.max(MARGIN, Math.min(value, room - size - MARGIN));

/** What a skill looks like, beside the list while one points at its row. Touch alone shows nothing. */
export function useSkillHoverPreview() {
  const [preview, setPreview] = useState<SkillPreview>();
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const cancelClose = useCallback(() => clearTimeout(closing.current), []);
  const closePreview = useCallback(() => {
    cancelClose();
    setPreview(undefined);
  }, [cancelClose]);
  // A pending timer is dropped on unmount, so it sets no state afterwards.
  useEffect(() => cancelClose, [cancelClose]);
  return {
    preview,
    cancelClose,
    closePreview,
    scheduleClose() {
      // Restarts the delay, so that at most one timer is pending.
      cancelClose();
      closing.current = setTimeout(() => setPreview(undefined), CLOSE_MS);
    },
    showPreview(skill: ComposerSkill, row: HTMLElement) {
      // Where the device cannot hover, a row still gets its preview when it has visible keyboard
      // focus.
      if (!matchMedia('(hover: hover)').matches && !row.matches(':focus-visible')) return;
      cancelClose();
      const menu = (row.closest('.composer-skill-popover') ?? row).getBoundingClientRect();
      const right = menu.right + GAP;
      // With the menu from 560 to 900 in a window 1200 wide, 910 + 288 = 1198 passes 1188, so the
      // card goes left, to 560 - 288 - 10 = 262.
      const hasRoom = right + WIDTH <= innerWidth - MARGIN;
      setPreview({
        ...skill,
        left: hasRoom ? right : Math.max(MARGIN, menu.left - WIDTH - GAP),
        top: within(row.getBoundingClientRect().top - ABOVE, HEIGHT, innerHeight),
      });
    },
  };
}

export interface SkillHoverPreviewProps {
  state: SkillPreview | undefined;
  onMouseEnter: () => void;
  onMouseLeave: () => void;
}

export function SkillHoverPreview({ state, onMouseEnter, onMouseLeave }: SkillHoverPreviewProps) {
  const t = useTranslate();
  const box = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so the corrected place is the first one seen.
  useLayoutEffect(() => {
    const { current } = box;
    if (!current || !state) return;
    const { offsetWidth, offsetHeight, style } = current;
    style.left = `${within(state.left, offsetWidth, innerWidth)}px`;
    style.top = `${within(state.top, offsetHeight, innerHeight)}px`;
  }, [state]);
  if (!state) return null;
  const { title, name, summary, cover = '', video = '' } = state;
  // The video field may hold a picture's address, in which case it is no film; a cover that is a
  // film is played instead.
  const film = video && !isPictureAddress(video) ? video : isFilmAddress(cover) ? cover : '';
  // Used only when no film was found, so a cover that is a film never reaches the img element.
  const picture = isPictureAddress(video) ? video : cover;
  return createPortal(
    // biome-ignore lint/a11y/useSemanticElements: a picture with its words is no form
    <div
      ref={box}
      className="skill-hover-preview"
      role="group"
      aria-label={t('{title} 预览', { title: t(title) })}
      data-action-ui-id="skill-hover-preview"
      data-surface=""
      onMouseEnter={onMouseEnter}
      onMouseLeave={onMouseLeave}
    >
      {film ? (
        <video src={film} muted loop autoPlay playsInline preload="metadata" />
      ) : picture ? (
        <img src={picture} alt="" />
      ) : (
        <span>Skill</span>
      )}
      <strong>{t(title)}</strong> /{name}
      <p>{t(summary)}</p>
    </div>,
    document.body,
  );
}
