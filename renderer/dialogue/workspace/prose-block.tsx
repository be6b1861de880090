/*
 * Edits one stretch of script prose and turns all of it, or the part selected in the textarea,
 * into lines. The textarea shows the text without its outer line breaks: edits get them back
 * before `onWrite`, and selections, counted inside the textarea, are shifted to places in the
 * whole prose before `onLines`.
 */
import { SplitSquareVertical } from 'lucide-react';
import { useState } from 'react';
import type { TextSpan } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import type { ProseSegment } from '../draft/monitor-text.ts';

export interface ProseBlockProps {
  segment: ProseSegment;
  disabled: boolean;
  onWrite: (segment: ProseSegment, text: string) => void;
  /** Within the whole prose. */
  onLines: (range: TextSpan) => void;
}

/** Prose of the script between its lines. What is chosen of it can become lines. */
export function ProseBlock({ segment, disabled, onWrite, onLines }: ProseBlockProps) {
  const t = useTranslate();
  const [chosen, setChosen] = useState<TextSpan | null>(null);
  const { start, text } = segment;
  if (text.trim() === '') return null;
  // Breaks at the ends only part it from the lines around it.
  const [, before, words, after] = /^(\n*)(.*?)(\n*)$/s.exec(text) as unknown as string[];
  // A selection made before the text got shorter may reach past its end; then the whole text
  // counts.
  const range = chosen && chosen.end <= words!.length ? chosen : { start: 0, end: words!.length };
  // With `start` 40 and two breaks in front of "Hi there", `first` is 42; choosing "there", 3 to 8
  // in the textarea, reports 45 to 50.
  const first = start + before!.length;
  return (
    <li className="dialogue-prose">
      <textarea
        aria-label={t('剧本正文')}
        value={words}
        disabled={disabled}
        dir="auto"
        onChange={({ target }) => onWrite(segment, before + target.value + after)}
        onSelect={({ currentTarget: { selectionStart, selectionEnd } }) =>
          setChosen(selectionStart < selectionEnd ? { start: selectionStart, end: selectionEnd } : null)
        }
      />
      <Button
        size="s"
        icon={SplitSquareVertical}
        disabled={disabled}
        actionId="dialogue.prose-lines"
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => {
          setChosen(null);
          onLines({ start: first + range.start, end: first + range.end });
        }}
      >
        {t(chosen ? '选中文字设为台词' : '整段设为台词')}
      </Button>
    </li>
  );
}
