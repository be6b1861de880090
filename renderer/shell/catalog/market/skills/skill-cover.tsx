/*
 * Shows a skill's preview image, an icon where it has no cover, or a retry button once loading has
 * failed. The wrapper carries the loading state as data attributes.
 */
import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { Icon } from '../../../../ui/controls/icon.tsx';

/** A cover that doesn't load is asked for once more by itself, then by hand. */
export function SkillCover({ cover, title }: { cover: string; title: string }) {
  const t = useTranslate();
  // Used as the image's key, so a new number mounts a new element that loads the same address
  // again. The first error turns 0 into 1, the second shows the button, and a click makes it 2,
  // from where a single error brings the button back.
  const [attempt, setAttempt] = useState(0);
  const [isLoaded, setLoaded] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  return (
    <div
      className="catalog-cover"
      data-preview-label={title}
      data-preview-loaded={isLoaded}
      data-preview-failed={hasFailed}
    >
      {!cover ? (
        <Icon icon={Sparkles} size="hero" />
      ) : hasFailed ? (
        <Button
          size="s"
          aria-label={t('重试加载{title}预览', { title })}
          actionId="catalog.skill.preview-retry"
          onClick={() => {
            setFailed(false);
            setAttempt(attempt + 1);
          }}
        >
          {t('重新加载')}
        </Button>
      ) : (
        <img
          key={attempt}
          src={cover}
          alt=""
          loading="lazy"
          onLoad={() => setLoaded(true)}
          onError={() => (attempt === 0 ? setAttempt(1) : setFailed(true))}
        />
      )}
    </div>
  );
}
