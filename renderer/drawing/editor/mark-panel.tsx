/*
 * Lets the user choose how to mark, write what is wanted at the marked place, and go through the
 * marks made so far. Marks, draft and note live in the revision prop; the panel only shows and
 * changes them through it. A draft brings up the form, submitting calls onPlace, and the finished
 * mark joins the list, from where it can be sought, removed or sent on with the others.
 */
import { Check, Send, X } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import type { MarkShape } from './drawing-stage.tsx';
import type { RevisionMarks } from './use-revision-marks.ts';

export interface MarkPanelProps {
  revision: RevisionMarks;
  /**
   * Takes no arguments: the draft and its note are already held by the revision. It can be reached
   * only while there is a draft and the note is more than spaces.
   */
  onPlace: () => void;
  onSeek: (time: number) => void;
  shape: MarkShape;
  onShape: (shape: MarkShape) => void;
  /** Absent where nobody takes them. */
  onSend?: () => void;
}

/** Places that ask for a change, each with what is wanted there. */
export function MarkPanel(props: MarkPanelProps) {
  const { onPlace, onSeek, shape, onShape, onSend } = props;
  // The hint appears only with neither draft nor marks. Frames count from 0 but are shown from 1,
  // so frame 12 reads as 13.
  const { marks, draft, note, setNote, remove } = props.revision;
  const t = useTranslate();
  return (
    <section>
      <Tabs
        look="segments"
        label="标记方式"
        value={shape}
        items={[
          { value: 'point', label: '标记点' },
          { value: 'rect', label: '选区' },
        ]}
        onChange={(value) => onShape(value as MarkShape)}
      />
      {draft && (
        <form
          onSubmit={(event) => {
            // Without this the browser would send the form itself and load the page anew, losing
            // the editor's state.
            event.preventDefault();
            onPlace();
          }}
        >
          <TextArea
            label="修改要求"
            actionId="canvas.drawing.note"
            rows={3}
            value={note}
            onValueChange={setNote}
          />
          <Button type="submit" size="s" icon={Check} disabled={note.trim() === ''}>
            {t('添加标记')}
          </Button>
        </form>
      )}
      {!draft && marks.length === 0 && (
        <p className="drawing-editor-hint">{t('在画面上标出要修改的地方，再写下要求。')}</p>
      )}
      <ol className="drawing-marks">
        {marks.map((mark) => (
          <li key={`${mark.frame} ${mark.start.x} ${mark.start.y} ${mark.note}`}>
            <button type="button" onClick={() => onSeek(mark.time)}>
              <small>{t('第 {frame} 帧', { frame: mark.frame + 1 })}</small>
              <span dir="auto">{mark.note}</span>
            </button>
            <IconButton icon={X} label="移除标记" onClick={() => remove(mark)} />
          </li>
        ))}
      </ol>
      {onSend && marks.length > 0 && (
        <Button look="primary" icon={Send} onClick={onSend}>
          {t('交给 Agent 修改')}
        </Button>
      )}
    </section>
  );
}
