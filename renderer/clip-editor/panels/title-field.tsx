/*
 * Lets a title be typed straight onto the preview. The text lives in local state; each keystroke
 * also drafts it into the film, and losing focus turns it into an edit. The keys that finish
 * writing only blur the field, so there is one way out, through keep.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { captionLook, withLook } from '../film/captions.ts';
import { changedClip, clipIn, type FilmEdit } from '../film/film.ts';
import { captionFace, lineHeights } from '../player/caption-faces.ts';
import { useStudio, useView } from '../studio.ts';

/** A title is written where it will be read. Escape, or a press elsewhere, keeps it. */
export function TitleField({ id, scale }: { id: string; scale: number }) {
  const { editor } = useStudio();
  const t = useTranslate();
  const field = useRef<HTMLTextAreaElement>(null);
  const clip = useView(({ film }) => clipIn(film, id));
  const frame = editor.frame();
  const look = clip && captionLook(clip, frame);
  // Read once, on mounting. Preview keys the field by id, so another title starts with its own
  // text.
  const [text, setText] = useState(look?.text ?? '');
  useEffect(() => {
    field.current!.focus();
    field.current!.select();
  }, []);
  const edit =
    (next: string): FilmEdit =>
    (film) =>
      changedClip(film, id, (before) => withLook(before, { text: next }, frame));
  // Blank text is not stored: the draft is dropped and the title keeps the words it had.
  const keep = () => {
    editor.write(undefined);
    if (text.trim()) editor.edit(edit(text));
    else editor.draft(undefined);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Keeps typed letters from key handlers further up.
    event.stopPropagation();
    if (event.key === 'Escape' || (event.key === 'Enter' && (event.ctrlKey || event.metaKey))) {
      event.preventDefault();
      field.current!.blur();
    }
  };
  // The clip can vanish while its field is open.
  if (!look) return null;
  const face = captionFace(look.fontFamily);
  // The sum has no unit, so it multiplies the font size.
  const { above, below } = lineHeights(face, text);
  return (
    <textarea
      ref={field}
      className="film-title-field"
      aria-label={t('标题文字')}
      data-position={look.position}
      value={text}
      style={{
        fontSize: look.fontSize * scale,
        color: look.color,
        fontFamily: face.family,
        lineHeight: above + below,
      }}
      onChange={(event) => {
        setText(event.target.value);
        editor.draft(event.target.value.trim() ? edit(event.target.value) : undefined, true);
      }}
      onBlur={keep}
      onKeyDown={onKeyDown}
    />
  );
}
