import { useState } from 'react';
import { useCanvasStore } from '../canvas-view/use-canvas-store.ts';
import { useTranslate } from '../i18n/language.tsx';
import type { CanvasStore } from '../model/canvas-store.ts';
import { savingTrouble } from '../shell/stage/workspace-authority-surface.tsx';
import { Button } from '../ui/controls/button.tsx';

/** What was changed here and isn't on the computer. Where somebody has changed the same there, the user decides. */
export function MobileSaveTrouble({ canvas }: { canvas: CanvasStore }) {
  const t = useTranslate();
  const status = useCanvasStore(canvas, (state) => state.status);
  const reason = useCanvasStore(canvas, (state) => state.failure?.reason);
  const [isSaving, setSaving] = useState(false);
  if (status !== 'conflict' && status !== 'error') return null;
  const save = () => {
    setSaving(true);
    // Why it failed stands here.
    void canvas
      .flushPendingChanges()
      .catch(() => {})
      .finally(() => setSaving(false));
  };
  return (
    <div className="mobile-problem mobile-save-trouble" role="alert">
      <p>{t(reason ? savingTrouble(reason) : '还没有保存到电脑。')}</p>
      <Button size="s" busy={isSaving} onClick={save} actionId="phone.save">
        {t(status === 'conflict' ? '保存手机上的内容' : '重试')}
      </Button>
    </div>
  );
}
