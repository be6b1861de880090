/*
 * Draws the bar above the drawing editor: the title, a notice while the drawing is locked, and
 * buttons that pass clicks straight to the handlers in the props. It holds no state. Which
 * handlers are given decides what can be pressed: undo, redo and the still picture stay visible
 * but disabled without one, while film and agent buttons are left out altogether.
 */
import { Film, ImageDown, Redo2, Sparkles, Undo2 } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';

interface EditorHeaderProps {
  title: string;
  isReadOnly: boolean;
  isSaving: boolean;
  /** There is nothing to make a film of. */
  isEmpty: boolean;
  /** Absent while there is nothing to step to. */
  onUndo: (() => void) | undefined;
  onRedo: (() => void) | undefined;
  /** Absent until all pictures are there. */
  onSaveStill: (() => Promise<void>) | undefined;
  /** Absent where no film can be made. */
  onSaveFilm: (() => Promise<void>) | undefined;
  /** Hands the drawing to the agent. Absent where nobody takes it. */
  onContinue: (() => Promise<void>) | undefined;
  /**
   * Needed in every state: the closing button is neither locked nor busy, so the user can leave a
   * read-only drawing or one that is being saved.
   */
  onClose: () => void;
}

export function EditorHeader({ title, isReadOnly, isSaving, isEmpty, onClose, ...on }: EditorHeaderProps) {
  const t = useTranslate();
  // Covers undo and redo only. The saving buttons take the two flags apart, isSaving as busy and
  // isReadOnly as disabled, so that they can show that work is going on.
  const isLocked = isReadOnly || isSaving;
  return (
    <header className="drawing-editor-header">
      <h2 dir="auto">{t(title)}</h2>
      {isReadOnly && <span className="drawing-editor-locked">{t('画布已锁定')}</span>}
      <div>
        <IconButton
          icon={Undo2}
          label="撤销"
          disabled={isLocked || !on.onUndo}
          actionId="canvas.drawing.undo"
          onClick={on.onUndo}
        />
        <IconButton
          icon={Redo2}
          label="重做"
          disabled={isLocked || !on.onRedo}
          actionId="canvas.drawing.redo"
          onClick={on.onRedo}
        />
        <Button
          size="s"
          icon={ImageDown}
          busy={isSaving}
          disabled={isReadOnly || !on.onSaveStill}
          actionId="canvas.drawing.still"
          onClick={() => void on.onSaveStill!()}
        >
          {t('保存当前画面')}
        </Button>
        {on.onSaveFilm && (
          <Button
            size="s"
            icon={Film}
            busy={isSaving}
            disabled={isReadOnly || isEmpty}
            actionId="canvas.drawing.film"
            onClick={() => void on.onSaveFilm!()}
          >
            {t('保存为视频')}
          </Button>
        )}
        {on.onContinue && (
          <Button
            size="s"
            icon={Sparkles}
            busy={isSaving}
            disabled={isReadOnly || isEmpty}
            actionId="canvas.drawing.continue"
            onClick={() => void on.onContinue!()}
          >
            {t('让 Agent 接着做')}
          </Button>
        )}
        <Button look="primary" size="s" actionId="canvas.drawing.close" onClick={onClose}>
          {t('完成')}
        </Button>
      </div>
    </header>
  );
}
