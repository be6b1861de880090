/*
 * Shows a file node that has no content yet and lets the user choose a file for it. A 3D model
 * node is filled where it is; for other nodes the file is imported under a new node that then
 * replaces this one. Failures end in an alert, and the button is busy meanwhile.
 */
import { Upload } from 'lucide-react';
import { useRef, useState } from 'react';
import { isModelFileNode } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import {
  customNodeDefinitionFromNode,
  customNodeSnapshotFields,
} from '../../canvas-engine/custom-nodes/custom-node-snapshot.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { fillNode } from '../../canvas-view/assets/use-media-upload.tsx';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { fileInPlaceOf } from '../../model/importing/imported-files.ts';
import { Button } from '../../ui/controls/button.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';

/** Waits for its file. A node of a user's own kind says what it is for. */
export function EmptyFile({ node }: { node: CanvasNode }) {
  const t = useTranslate();
  const { editing, edits, locked } = useCanvasCards();
  const input = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);
  const definition = customNodeDefinitionFromNode(dataOf(node));
  // Written as extensions, so a format "glb" becomes ".glb". The list is both shown and used as
  // the picker's filter; without a definition it is empty and the picker accepts anything.
  const formats = definition?.formats.map((format) => `.${format}`) ?? [];

  /** The store fills only media nodes and 3D models: any other file comes with a node of its own, which takes this one's place. */
  const take = async (file: File | undefined) => {
    // Closing the picker without a file ends here, before the busy state is set.
    if (!file || !editing.importFiles) return;
    setBusy(true);
    try {
      if (isModelFileNode(node)) await fillNode(editing, node.id, 'file', file);
      else {
        const imported = fileInPlaceOf(node, file);
        // The definition's fields are spread last and win over imported metadata of the same name.
        // Without a definition nothing is added.
        const metadata = { ...imported.metadata, ...(definition && customNodeSnapshotFields(definition)) };
        await editing.importFiles([{ ...imported, metadata }]);
        // Comes after the awaited import: if that fails, the empty node stays on the canvas and
        // can be tried again.
        edits.replaceNode(node.id, imported.nodeId);
      }
    } catch (error) {
      void showAlert(failureOf(error));
    }
    // Reached after success and after a caught failure alike, so the button becomes usable again.
    setBusy(false);
  };
  return (
    <div className="file-card-notice">
      {definition && <p>{t(definition.description || definition.instruction)}</p>}
      {formats.length > 0 && <p className="file-card-formats">{formats.join(' ')}</p>}
      {editing.importFiles && (
        <Button
          size="s"
          icon={Upload}
          busy={isBusy}
          disabled={locked}
          title={t(lockedLabelOr(locked, '选择文件'))}
          actionId="canvas.file-node.upload"
          onClick={() => input.current?.click()}
        >
          {t('选择文件')}
        </Button>
      )}
      <input
        ref={input}
        type="file"
        hidden
        accept={formats.join(',') || undefined}
        onChange={(event) => {
          void take(event.target.files?.[0]);
          // Emptied so that choosing the same file a second time fires a change event again. The
          // file was already taken from the list in the line before.
          event.target.value = '';
        }}
      />
    </div>
  );
}
