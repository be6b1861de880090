/*
 * Shows a button that is enabled while the given cards hold a file and no download is running. The
 * click reads the document afresh, widens groups to their cards and hands them to
 * downloadCardFiles; a failure ends in an alert.
 */
import { Download } from 'lucide-react';
import { useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';
import { useCanvasCards } from '../cards/canvas-cards.ts';
import { useFromCanvas } from '../cards/use-canvas-document.ts';
import { chosenCards, downloadCardFiles, haveFiles } from './card-files.ts';

export interface DownloadCardsProps {
  nodeIds: readonly string[];
  label: string;
  actionId: string;
}

/** Takes the files of cards out of the program, those of a group under its name. */
export function DownloadCards({ nodeIds, label, actionId }: DownloadCardsProps) {
  const t = useTranslate();
  const { editing } = useCanvasCards();
  // Asked of the document as it changes, which is why haveFiles looks at the cards and reads no
  // file.
  const hasFiles = useFromCanvas(editing, (document) => haveFiles(document, nodeIds));
  const [isBusy, setBusy] = useState(false);
  const download = async () => {
    setBusy(true);
    try {
      const document = editing.getDocument();
      const [first, ...others] = nodeIds;
      // A single node goes along as the group even when it is a plain card: its title serves to
      // name an archive, and that takes at least two files.
      const only = others.length === 0 ? nodesById(document).get(first!) : undefined;
      await downloadCardFiles(editing.projectId, chosenCards(document, nodeIds), only, t);
    } catch (error) {
      void showAlert(failureOf(error));
    } finally {
      setBusy(false);
    }
  };
  return (
    <IconButton
      icon={Download}
      label={label}
      actionId={actionId}
      disabled={!hasFiles || isBusy}
      onClick={() => void download()}
    />
  );
}
