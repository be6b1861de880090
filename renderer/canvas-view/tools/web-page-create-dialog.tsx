/*
 * Lets the user add a web page to the canvas, either from an address or from an HTML file. Both
 * ways go through `run`, which hands the work to `attempt` and closes the dialog only on success;
 * a failure leaves it open with the problem shown. An address is stored by the backend within
 * `writeInStore`, and the id of the new node is reported to the caller. A file is checked here and
 * then left to `onImportHtml`, which has to be given for the upload button to appear.
 */
import { useEffect, useRef, useState } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { webPageErrorMessage } from '../../media/web-page-error.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { useCanvasCards } from '../cards/canvas-cards.ts';
import { requireHtmlFile } from './html-file.ts';
import './web-page-create-dialog.css';

export interface WebPageCreateDialogProps {
  open: boolean;
  /**
   * A function, so that the place is worked out when the page is saved and not when the dialog is
   * rendered.
   */
  position: () => Point;
  onClose: () => void;
  onCreated: (nodeId: string) => void;
  onImportHtml?: (file: File) => Promise<void>;
}

/** Keeps a page of the web in the project, as a node. */
export function WebPageCreateDialog(props: WebPageCreateDialogProps) {
  const { open, position, onClose, onCreated, onImportHtml } = props;
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const input = useRef<HTMLInputElement>(null);
  const [address, setAddress] = useState('');
  const { isBusy, problem, setProblem, attempt } = useAttempt(webPageErrorMessage);
  // Clears the address and the last problem at each opening, so nothing of an earlier, perhaps
  // cancelled, try is seen again.
  useEffect(() => {
    if (!open) return;
    setAddress('');
    setProblem(null);
  }, [open, setProblem]);

  const run = async (work: () => Promise<void>) => {
    if (await attempt(work)) onClose();
  };
  const { writeInStore } = editing;
  const backend = getLocalBackend();
  // Needs a backend that offers the call, a store that can be written to and an address that is
  // more than spaces. The form of the address is not checked here.
  const canCreate = backend.offers('webPageCreate') && writeInStore !== undefined && address.trim() !== '';
  // Repeats the conditions of the button because Enter in the address field submits the form
  // without going through it. `isBusy` keeps a second Enter from creating the page twice.
  const save = () =>
    canCreate &&
    !isBusy &&
    run(async () => {
      // Trimmed as in `canCreate`, so spaces pasted around an address are not sent along.
      const source = { kind: 'url', url: address.trim() } as const;
      // The basis comes from `writeInStore` and is spread into the request, so the call can't be
      // made outside of it.
      const { nodeId } = await writeInStore((basis) =>
        backend.webPageCreate({ ...basis, source, position: position() }),
      );
      // An answer without an id skips the callback, yet the dialog still closes.
      if (nodeId) onCreated(nodeId);
    });
  // Does nothing if no file was picked or the caller takes no HTML.
  const upload = (file: File | undefined) =>
    file &&
    onImportHtml &&
    run(async () => {
      // Awaited before the import, so a file that is refused by throwing never reaches
      // `onImportHtml`.
      await requireHtmlFile(file);
      await onImportHtml(file);
    });

  return (
    <Dialog
      open={open}
      title="添加网页"
      size="s"
      busy={isBusy}
      onClose={onClose}
      actionId="canvas.web-page-create"
      footer={
        <>
          {onImportHtml && (
            <Button look="quiet" disabled={isBusy} onClick={() => input.current?.click()}>
              {t('上传 HTML')}
            </Button>
          )}
          <Button disabled={isBusy} onClick={onClose}>
            {t('取消')}
          </Button>
          <Button
            look="primary"
            busy={isBusy}
            disabled={!canCreate}
            actionId="canvas.web-page-create.save"
            onClick={() => void save()}
          >
            {t(isBusy ? '正在保存…' : '创建网页节点')}
          </Button>
        </>
      }
    >
      <form
        className="web-page-create"
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <p>{t('保存网页副本，再调整或提取素材')}</p>
        <TextField
          label="网页地址"
          type="url"
          placeholder="https://example.com/article"
          value={address}
          // Disabled, it would lose the keyboard, and who mistyped has to write on.
          readOnly={isBusy}
          onValueChange={setAddress}
          data-initial-focus=""
        />
        <p>{t('网页内容会保存到当前项目。需要登录或无法直接读取的页面，可以上传 HTML 文件。')}</p>
        {problem && (
          <p className="ui-error" role="alert">
            {t(problem)}
          </p>
        )}
      </form>
      <input
        ref={input}
        type="file"
        hidden
        accept=".html,.htm,text/html"
        onChange={(event) => {
          // Has to be read before the next line, which empties the file list of the input.
          const file = event.target.files?.[0];
          // With the old value left in place, choosing the same file again would fire no change
          // event, and a failed upload could not be repeated.
          event.target.value = '';
          void upload(file);
        }}
      />
    </Dialog>
  );
}
