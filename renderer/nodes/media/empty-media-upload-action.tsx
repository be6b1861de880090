/*
 * Offers the upload for a media node that is still empty, as a button in the card or as a tool in
 * the node's toolbar. It looks the node up in the document at each render and shows nothing if the
 * node does not take this kind of media. A click marks the button busy and passes the request on,
 * and cancelling the request makes the button usable again.
 */
import { Upload } from 'lucide-react';
import { useContext, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { emptyMediaUploadKind } from '../../../config/canvas-model/kinds/media-references.ts';
import type { ImportKind } from '../../../config/contracts/asset-operations.ts';
import { requestMediaUpload } from '../../canvas-view/assets/use-media-upload.tsx';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { NodeToolbarContext } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';

export interface EmptyMediaUploadActionProps {
  nodeId: string;
  kind: ImportKind;
  label: string;
  readOnly: boolean;
  placement?: 'inline' | 'toolbar';
}

/** Asks for the file that an empty card is to show. */
export function EmptyMediaUploadAction(props: EmptyMediaUploadActionProps) {
  const { nodeId, kind, label, readOnly, placement = 'inline' } = props;
  const t = useTranslate();
  const isInToolbar = useContext(NodeToolbarContext) !== null;
  const { editing } = useCanvasCards();
  const [isBusy, setBusy] = useState(false);
  // A node that the document no longer holds gives undefined, which passes the check below.
  const node = nodesById(editing.getDocument()).get(nodeId);
  // Shots only show films that were made for them.
  if (node && emptyMediaUploadKind(node) !== kind) return null;
  // Shared by both forms, so that a click does the same in either. The read-only attribute is left
  // out altogether on an editable canvas, where false would be written as text.
  const common = {
    title: t(readOnly ? '画布已锁定，无法替换素材' : label),
    'data-media-kind': kind,
    'data-read-only': readOnly || undefined,
    onClick: () => {
      setBusy(true);
      requestMediaUpload({ nodeId, kind, onCancel: () => setBusy(false) });
    },
  };
  if (placement === 'inline') {
    return (
      <Button
        {...common}
        size="s"
        icon={Upload}
        busy={isBusy}
        disabled={readOnly}
        actionId="canvas.placeholder-upload"
      >
        {t(label)}
      </Button>
    );
  }
  // The toolbar form appears nowhere but inside a toolbar's context, even if a card asks for it.
  if (!isInToolbar) return null;
  return (
    <button
      {...common}
      type="button"
      className="node-toolbar-tool"
      disabled={readOnly || isBusy}
      data-action-ui-id="canvas.placeholder-upload"
    >
      <Icon icon={Upload} />
      <span>{t(label)}</span>
    </button>
  );
}
