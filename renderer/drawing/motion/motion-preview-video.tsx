/*
 * Plays a film that is held in memory through an object URL, and reports the playing time to a
 * caller that asks for it.
 */
import { useEffect, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';

export interface MotionPreviewVideoProps {
  film: Blob;
  onTime?: (seconds: number) => void;
}

export function MotionPreviewVideo({ film, onTime }: MotionPreviewVideoProps) {
  const t = useTranslate();
  const [address, setAddress] = useState('');
  useEffect(() => {
    const made = URL.createObjectURL(film);
    setAddress(made);
    // The URL holds on to the film until it is revoked, so it goes when another film comes or the
    // player is taken away.
    return () => URL.revokeObjectURL(made);
  }, [film]);
  return (
    <section className="motion-preview" aria-label={t('脚本预览')}>
      {address && (
        // biome-ignore lint/a11y/useMediaCaption: what a script draws has no words of its own
        <video
          src={address}
          controls
          autoPlay
          preload="auto"
          aria-label={t('脚本预览视频')}
          onTimeUpdate={(event) => onTime?.(event.currentTarget.currentTime)}
        />
      )}
    </section>
  );
}
