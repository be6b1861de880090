/*
 * Shows a prompt cut to a few lines, with buttons to copy and unfold it, and offers a second block
 * in which a prompt can be edited. The read-only block keeps its own open state and copy feedback,
 * while the editable one keeps nothing: each change goes to the caller, who must pass the new
 * value back.
 */
import { Check, Copy } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useCopyFeedback } from '../../ui/notices/copy-feedback.ts';
import './parts.css';

export interface PromptBlockProps {
  text: string;
  lineClamp?: number;
}

const COPIED_MS = 1200;
/**
 * Compared with the number of characters and not with the lines they take: 61 bring the button
 * that unfolds the text, 60 don't.
 */
const MAX_LENGTH = 60;

/**
 * Sets the number of lines only. The property has no effect without a -webkit-box display and a
 * vertical orientation, which have to come from a class.
 */
export const clampedTo = (lines: number): CSSProperties => ({ WebkitLineClamp: lines });

/** What something was made from. */
export function PromptBlock({ text, lineClamp = 3 }: PromptBlockProps) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  const { copied, failed, copy } = useCopyFeedback(COPIED_MS);
  return (
    <div className="agent-prompt-block" data-prompt-block="">
      <p className={isOpen ? undefined : 'agent-clamped'} style={isOpen ? undefined : clampedTo(lineClamp)}>
        {text}
      </p>
      <IconButton icon={copied ? Check : Copy} label="复制提示词" onClick={() => void copy(text)} />
      {text.length > MAX_LENGTH && (
        <button
          type="button"
          className="agent-quiet-button"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        >
          {t(isOpen ? '收起' : '展开')}
        </button>
      )}
      {failed && <small role="status">{t('复制失败，请选择文本手动复制。')}</small>}
    </div>
  );
}

export interface EditablePromptBlockProps {
  paramKey: string;
  value: string;
  onChange(value: string): void;
  rows?: number;
}

/** A text of an action that can still be changed before it is allowed. */
export function EditablePromptBlock({ paramKey, value, onChange, rows = 4 }: EditablePromptBlockProps) {
  const t = useTranslate();
  return (
    <div data-editable-prompt-block="" data-action-ui-id={`tool-confirm-param-${paramKey}`}>
      <textarea
        className="agent-editable-prompt"
        data-editable-prompt-textarea={paramKey}
        aria-label={t('提示词')}
        rows={rows}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}
