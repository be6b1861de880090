/*
 * Draws one stored version of a text as a list row, and swaps the row for a title form while it is
 * renamed. A local draft decides between the two: null shows the row, a string, even an empty one,
 * shows the form. The actions go to the editor passed in, and the row shows their outcome only
 * when new props arrive.
 */
import { FilePlus2, Pencil, Pin, PinOff, Trash2 } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { secondText } from '../../i18n/times.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { confirmAction } from '../../ui/notices/alerts.ts';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import type { TextNodeEditor, TextVersion } from './text-node-editor.ts';

export interface TextVersionRowProps {
  version: TextVersion;
  isNewest: boolean;
  isBusy: boolean;
  editor: TextNodeEditor;
}

const MAX_TITLE_LENGTH = 120;

export function TextVersionRow({ version, isNewest, isBusy, editor }: TextVersionRowProps) {
  const t = useTranslate();
  const language = useLanguage();
  const [draft, setDraft] = useState<string | null>(null);
  const number = version.version;
  const name = t('版本 {number}', { number });
  // Updating and removing are withheld from the phone together, so this one question settles the
  // pin, rename and delete buttons. Restoring and creating a new node stay.
  const isKeeper = getLocalBackend().offers('projectTextDocumentVersionRemove');

  const remove = async () => {
    const confirmed = await confirmAction({
      title: '删除版本',
      text: `${version.title || name}\n\n${t('删除后无法恢复。')}`,
      confirmLabel: '删除版本',
      danger: true,
    });
    if (confirmed) await editor.removeTextNodeVersion(number);
  };

  if (draft !== null) {
    const rename = (event: FormEvent) => {
      event.preventDefault();
      // The form closes before the answer is known; a rename that fails is told through the
      // editor's message.
      setDraft(null);
      // Spaces alone trim to an empty title, for which the row shows the numbered name.
      void editor.updateTextNodeVersion(number, { title: draft.trim() });
    };
    return (
      <li className="text-version">
        <form className="text-version-rename" onSubmit={rename}>
          <input
            // biome-ignore lint/a11y/noAutofocus: the user asked for this field
            autoFocus
            aria-label={t('版本 {number} 标题', { number })}
            data-own-escape=""
            maxLength={MAX_TITLE_LENGTH}
            value={draft}
            onChange={(event) => setDraft(event.target.value)}
            onKeyDown={(event) => {
              // Keeps keys typed into the title from handlers further up the tree.
              event.stopPropagation();
              // During composition Escape belongs to the input method, so it must not end the
              // rename as well.
              if (event.key === 'Escape' && !isComposing(event.nativeEvent)) setDraft(null);
            }}
          />
          <Button size="s" look="secondary" type="submit" disabled={isBusy}>
            {t('保存')}
          </Button>
          <Button size="s" look="quiet" onClick={() => setDraft(null)}>
            {t('取消')}
          </Button>
        </form>
      </li>
    );
  }
  // The newest version can be neither restored nor deleted, but still pinned, renamed or copied
  // into a new node. For that copy, a click passes only while its detail is below 2: the second
  // click of a double click is dropped, and a key press, with detail 0, gets through. toISOString
  // throws on an invalid date, which is why readVersion turns a time that is not a number into 0.
  return (
    <li className="text-version" data-newest={isNewest || undefined}>
      <button
        type="button"
        className="text-version-restore"
        disabled={isBusy || isNewest}
        data-hover-label={isNewest ? undefined : t('恢复此版本')}
        onClick={() => void editor.restoreTextNodeVersion(number)}
      >
        <span>{version.title || name}</span>
        <time dateTime={new Date(version.createdAt).toISOString()}>
          {isNewest ? `${t('当前')} · ` : ''}
          {secondText(version.createdAt, language)}
        </time>
      </button>
      {isKeeper && (
        <IconButton
          icon={version.pinned ? PinOff : Pin}
          label={t(version.pinned ? '取消置顶版本 {number}' : '置顶版本 {number}', { number })}
          pressed={version.pinned}
          disabled={isBusy}
          onClick={() => void editor.updateTextNodeVersion(number, { pinned: !version.pinned })}
        />
      )}
      {isKeeper && (
        <IconButton
          icon={Pencil}
          label={t('重命名版本 {number}', { number })}
          disabled={isBusy}
          onClick={() => setDraft(version.title)}
        />
      )}
      <IconButton
        icon={FilePlus2}
        label={t('从版本 {number} 创建新文本节点', { number })}
        disabled={isBusy}
        // A double click asks for one.
        onClick={(event) => event.detail < 2 && void editor.materializeTextNodeVersion(number)}
      />
      {isKeeper && (
        <IconButton
          icon={Trash2}
          label={t('删除版本 {number}', { number })}
          disabled={isBusy || isNewest}
          onClick={() => void remove()}
        />
      )}
    </li>
  );
}
