/*
 * Offers to cut a shot to a number of seconds or to generate it again, each only if its callback
 * is given. Both run through one useAttempt, so while either is busy both are disabled, and a
 * problem from either shows in the same place.
 */
import { useState } from 'react';
import type { TensionReviewItem } from '../../../config/canvas-model/story/tension-review.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';

export interface ShotActionControlsProps {
  item: Pick<TensionReviewItem, 'title' | 'durationSec'>;
  disabled: boolean;
  /** Answers whether the shot was cut. */
  onShorten?: (seconds: number) => Promise<boolean>;
  onRegenerate?: () => Promise<unknown>;
}

const SHORTEST = 0.1;

export function ShotActionControls({ item, disabled, onShorten, onRegenerate }: ShotActionControlsProps) {
  const t = useTranslate();
  const [kept, setKept] = useState('');
  const { isBusy, problem, attempt } = useAttempt();
  if (!onShorten && !onRegenerate) return null;
  // Empty text would become 0 as a number; NaN fails both comparisons instead. For a shot of 4
  // seconds, 2.5 is valid, while 4 is not, since the cut must leave less than there was, and 0.05
  // is under the minimum.
  const seconds = kept.trim() === '' ? Number.NaN : Number(kept);
  const isValid = seconds >= SHORTEST && seconds < item.durationSec;
  const isFree = !isBusy && !disabled;
  return (
    <div className="shot-actions">
      <strong>{item.title}</strong>
      {onShorten && (
        <form
          onSubmit={(event) => {
            event.preventDefault();
            // The field is emptied only when onShorten answers true; after a false the typed
            // number stays for another try.
            if (isValid && isFree) void attempt(async () => (await onShorten(seconds)) && setKept(''));
          }}
        >
          <label>
            {t('保留秒数')}
            <input
              className="ui-input"
              type="number"
              min={SHORTEST}
              step={0.01}
              aria-label={`${item.title} ${t('保留秒数')}`}
              value={kept}
              disabled={!isFree}
              onChange={(event) => setKept(event.target.value)}
            />
          </label>
          <Button type="submit" size="s" disabled={!isValid || !isFree}>
            {t('缩剪')}
          </Button>
        </form>
      )}
      {onRegenerate && (
        <Button size="s" disabled={!isFree} onClick={() => void attempt(onRegenerate)}>
          {t('重生成镜头')}
        </Button>
      )}
      {problem && <p role="status">{t(problem)}</p>}
    </div>
  );
}
