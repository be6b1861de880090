/*
 * Shows the draft of a text node in a large dialog beside its versions. Draft, versions, messages
 * and even whether the dialog is open live in the editor's store; the dialog itself holds only a
 * reference to the field. Typing goes to editor.write, saving to saveTextNode, and each change of
 * the store draws the dialog anew.
 */
import { useRef } from 'react';
import { useStore } from 'zustand';
import { CANVAS_LOCKED_LABEL } from '../../canvas-engine/edits/canvas-lock.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { DraftArea } from './draft-area.tsx';
import type { TextNodeEditor } from './text-node-editor.ts';
import { TextVersionRow } from './text-version-row.tsx';

export interface TextDocumentDialogProps {
  editor: TextNodeEditor;
  title: string;
  /**
   * Blocks typing and the save button, and is passed to the version rows as busy; closing stays
   * possible.
   */
  readOnly: boolean;
}

/** The whole text at reading size, beside its versions. */
export function TextDocumentDialog({ editor, title, readOnly }: TextDocumentDialogProps) {
  const t = useTranslate();
  const { draft, isDirty, isBusy, isDocumentOpen, message, versions } = useStore(editor.state);
  const area = useRef<HTMLTextAreaElement>(null);
  // Shared by the footer button and the dialog's own onClose, so both ways out treat unsaved words
  // alike.
  const close = () => {
    // Closing saves what is still unsaved but does not wait for the answer. A read-only draft is
    // not saved, even when it is dirty.
    if (isDirty && !readOnly) void editor.saveTextNode();
    editor.closeDocument();
  };
  return (
    <Dialog
      open={isDocumentOpen}
      title={title}
      size="l"
      onClose={close}
      actionId="canvas.text-node.document"
      footer={
        <>
          {message && (
            <p className="text-document-message" role="alert">
              {t(message)}
            </p>
          )}
          <Button onClick={close}>{t('关闭')}</Button>
          <Button
            look="primary"
            disabled={readOnly || isBusy || !isDirty}
            title={readOnly ? t(CANVAS_LOCKED_LABEL) : undefined}
            onClick={() => void editor.saveTextNode()}
          >
            {t('保存版本')}
          </Button>
        </>
      }
    >
      <div className="text-document">
        <DraftArea
          area={area}
          className="text-document-input"
          aria-label={t('正文')}
          data-initial-focus=""
          draft={draft}
          readOnly={readOnly}
          onWrite={editor.write}
        />
        <section className="text-document-versions" aria-label={t('版本')}>
          <h3>{t('版本')}</h3>
          {versions.length === 0 && !isBusy && (
            <p className="text-document-none">{t('保存后，每次更改都会留下一个版本。')}</p>
          )}
          <ul>
            {versions.map((version, index) => (
              <TextVersionRow
                key={version.version}
                version={version}
                isNewest={index === 0}
                isBusy={isBusy || readOnly}
                editor={editor}
              />
            ))}
          </ul>
        </section>
      </div>
    </Dialog>
  );
}
