/*
 * Shows one library entry as a button that can be pressed in, with a picture and a translated
 * name. An entry with a url is taken for a garment, whose preview is read from memory or over the
 * network; other entries are poses, drawn on a canvas at the given angle.
 */
import { Check } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { failure } from '../../../../config/contracts/failure.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { drawImagePoseReference } from '../../../media/references/pose-drawing.ts';
import type {
  ClothingReferenceEntry,
  PoseReferenceEntry,
  ReferenceEntry,
} from '../../../media/references/reference-library.ts';
import { Icon } from '../../../ui/controls/icon.tsx';

export interface ImageReferenceTileProps {
  entry: ReferenceEntry;
  /** From where a pose is seen, in radians. */
  angle: number;
  selected: boolean;
  disabled: boolean;
  onPick: () => void;
}

const POSE_SIZE = 128;
/** The names of poses say from where they are seen. */
const PART = ' · ';
/**
 * The longest wait for a garment's preview before it counts as unavailable.
 */
const PREVIEW_MS = 10_000;

/**
 * Translates the parts one by one, so a name such as "A · B" needs texts for A and B but none for
 * the pair.
 */
export const referenceName = ({ name }: ReferenceEntry, t: (text: string) => string): string =>
  name
    .split(PART)
    .map((part) => t(part))
    .join(PART);

/** One pose or garment of the libraries. */
export function ImageReferenceTile({ entry, angle, selected, disabled, onPick }: ImageReferenceTileProps) {
  const t = useTranslate();
  const name = referenceName(entry, t);
  return (
    <button
      type="button"
      className="reference-tile"
      aria-label={name}
      title={name}
      aria-pressed={selected}
      disabled={disabled}
      onClick={onPick}
    >
      <span className="reference-tile-picture">
        {'url' in entry ? <Garment entry={entry} /> : <Pose entry={entry} angle={angle} />}
        {selected && <Icon icon={Check} size="menu" />}
      </span>
      <span>{name}</span>
    </button>
  );
}

function Pose({ entry, angle }: { entry: PoseReferenceEntry; angle: number }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // Drawn after the canvas is mounted, and again when the entry or the angle changes. What the
  // drawing function returns serves React as the effect's cleanup.
  useEffect(() => drawImagePoseReference(canvas.current!, entry, angle, true), [entry, angle]);
  return <canvas ref={canvas} width={POSE_SIZE} height={POSE_SIZE} />;
}

function Garment({ entry }: { entry: ClothingReferenceEntry }) {
  const t = useTranslate();
  const [picture, setPicture] = useState<{ url: string } | 'reading' | 'unavailable'>('reading');
  useEffect(() => {
    const abort = new AbortController();
    // Holds an object URL made here, which has to be revoked. The result of inlineImage never
    // lands in it and is left alone.
    let address: string | undefined;
    setPicture('reading');
    const read = async () => {
      if (entry.inlineImage) return entry.inlineImage();
      // Stops for either reason: the tile goes away or changes its entry, or the time is up.
      const signal = AbortSignal.any([abort.signal, AbortSignal.timeout(PREVIEW_MS)]);
      const answer = await fetch(entry.thumbnail ?? entry.url, { signal });
      if (!answer.ok) throw failure('reference_preview_missing');
      const content = await answer.blob();
      // After an abort the cleanup has already run, so a URL made now would never be revoked.
      if (!abort.signal.aborted) address = URL.createObjectURL(content);
      return address ?? '';
    };
    // Looks at abort.signal alone: a timeout does not set it and so shows the preview as
    // unavailable, while an answer for a former entry is dropped.
    read().then(
      (url) => !abort.signal.aborted && setPicture({ url }),
      () => !abort.signal.aborted && setPicture('unavailable'),
    );
    return () => {
      abort.abort();
      if (address) URL.revokeObjectURL(address);
    };
  }, [entry]);
  if (typeof picture === 'object') return <img src={picture.url} alt="" draggable={false} />;
  return <em>{t(picture === 'reading' ? '读取预览…' : '预览不可用')}</em>;
}
