/*
 * Turns a block of text into a list of file places that can be pressed. The text goes through
 * fileReferences, and each reference it yields becomes a button of its own. A press hands the line
 * to onLocate where the caller gave one, and otherwise copies it. Copy feedback is kept per line,
 * not for the block.
 */
import { Check, Copy, File } from 'lucide-react';
import { fileReferences } from '../../agent/answers/file-references.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { useCopyFeedback } from '../../ui/notices/copy-feedback.ts';

export interface FileReferenceBlockProps {
  code: string;
  /** Without it a press copies the line. */
  onLocate?: (line: string) => void;
  incomplete?: boolean;
}

/** Places in files, one a line. */
export function FileReferenceBlock({ code, onLocate, incomplete = false }: FileReferenceBlockProps) {
  const t = useTranslate();
  const references = fileReferences(code);
  // Text in which no references are found draws nothing at all, so a caller that wants it shown
  // has to draw it itself.
  if (!references) return null;
  return (
    <div
      className="chat-file-references"
      data-action-ui-id="chat-file-reference-code-block"
      data-incomplete={incomplete}
    >
      <p data-action-ui-id="chat-file-reference-code-block-head">
        {t('文件引用 · {count} 行', { count: references.length })}
      </p>
      <pre>
        {references.map(({ line }) => (
          <FileReferenceLine key={line} line={line} onLocate={onLocate} />
        ))}
      </pre>
    </div>
  );
}

export function FileReferenceLine({ line, onLocate }: { line: string; onLocate?: (line: string) => void }) {
  const t = useTranslate();
  // Held here and not in the block, so that the check mark or the failure notice appears beside
  // the line that was pressed.
  const { copied, failed, copy } = useCopyFeedback();
  return (
    <>
      <button
        type="button"
        title={line}
        data-action-ui-id="chat-file-reference-code-block-line"
        onClick={() => (onLocate ? onLocate(line) : void copy(line))}
      >
        <Icon icon={File} size="menu" />
        <span>{line}</span>
        <Icon icon={copied ? Check : Copy} size="menu" />
      </button>
      {failed && <span role="status">{t('复制失败，请选择文本手动复制。')}</span>}
      {'\n'}
    </>
  );
}
