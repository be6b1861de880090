/*
 * Takes a script as pasted text or as a file. The text lives with the parent: the textarea shows
 * `text` and reports edits through `onText`, and `onTake` carries nothing because the parent has
 * the text already. A file goes straight to `onFile` without passing through the textarea here.
 */
import { FileText } from 'lucide-react';
import { useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';

export interface ScriptImportPanelProps {
  disabled: boolean;
  /** What was pasted. It outlives the panel. */
  text: string;
  onText: (text: string) => void;
  onTake: () => void;
  onFile: (file: File) => void;
}

/**
 * Shows the expected form in the placeholder: speaker, colon, words. The lines are translated one
 * by one and joined afterwards, so a translation is looked up per line.
 */
const EXAMPLE = ['甲：雨停了，我们走吧。', '乙：再等等，天还没亮。', '旁白：远处传来三下敲门声。'];

/** A script is pasted, or comes from a file. */
export function ScriptImportPanel({ disabled, text, onText, onTake, onFile }: ScriptImportPanelProps) {
  const t = useTranslate();
  const picker = useRef<HTMLInputElement>(null);
  return (
    <div className="dialogue-import">
      <textarea
        className="ui-input ui-textarea"
        aria-label={t('剧本')}
        placeholder={EXAMPLE.map((line) => t(line)).join('\n')}
        value={text}
        disabled={disabled}
        data-initial-focus=""
        data-action-ui-id="dialogue.script-text"
        onChange={({ target }) => onText(target.value)}
      />
      <footer>
        <Button
          icon={FileText}
          disabled={disabled}
          actionId="dialogue.script-file"
          onClick={() => picker.current?.click()}
        >
          {t('从文件导入')}
        </Button>
        <input
          ref={picker}
          type="file"
          hidden
          accept=".txt,.md,.docx,text/plain"
          onChange={({ target }) => {
            // Read before the reset, which empties `files` too. The reset lets the same file be
            // chosen twice in a row, for instance after it was edited.
            const [file] = target.files ?? [];
            target.value = '';
            if (file) onFile(file);
          }}
        />
        <Button
          look="primary"
          disabled={disabled || text.trim() === ''}
          actionId="dialogue.script-take"
          onClick={onTake}
        >
          {t('分出角色和台词')}
        </Button>
      </footer>
    </div>
  );
}
