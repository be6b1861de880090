import { Download } from 'lucide-react';
import { useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';
import { useCanvasCards } from '../cards/canvas-cards.ts';
import { useCanvasDocument } from '../cards/use-canvas-document.ts';
import { cardsWithFiles, downloadCardFiles } from './card-files.ts';

export interface DownloadCardsProps {
  nodeIds: readonly string[];
  label: string;
  actionId: string;
}

/** Takes the files of cards out of the program, those of a group under its name. */
export function DownloadCards({ nodeIds, label, actionId }: DownloadCardsProps) {
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const document = useCanvasDocument(editing);
  const [isBusy, setBusy] = useState(false);
  const files = cardsWithFiles(document, nodeIds);
  const [only] = nodeIds.length === 1 ? document.nodes.filter(({ id }) => id === nodeIds[0]) : [];
  const download = async () => {
    setBusy(true);
    try {
      await downloadCardFiles(editing.projectId, files, only, t);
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
      disabled={files.length === 0 || isBusy}
      onClick={() => void download()}
    />
  );
}
