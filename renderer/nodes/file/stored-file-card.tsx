/*
 * Draws the card of a file node and offers to download it or turn it into a table. The node's data
 * gives the kind, the asset and the names, and these decide whether the body is the empty notice,
 * an editor or a preview. Both toolbar actions read the content through withContent, which shares
 * one busy flag and one way to report errors. A double click asks for a larger preview of those
 * files that aren't edited in the card. Callers can add tools and a composer through the props.
 */
import { Box, Download, File, FileArchive, FileText, type LucideIcon, Table2 } from 'lucide-react';
import { type ReactNode, type RefObject, useState } from 'react';
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { parseDelimitedTable } from '../../../config/canvas-model/kinds/delimited-table.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { placedBeside } from '../../canvas-engine/edits/add-node.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { saveStoredFile } from '../../media/name-outside.ts';
import { readWrittenAssetBlob } from '../../media/resources/read-project-asset.ts';
import { resourceAssetHref } from '../../media/resources/resource-address.ts';
import { requestResourcePreview } from '../../media/resources/resource-preview-request.ts';
import { textIn } from '../../media/text-files/text-in.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { useAutoNodeSize } from '../frame/use-auto-node-size.ts';
import { CardActionBar } from '../toolbar/card-action-bar.tsx';
import { FileEditor, isEditableFile } from './editors/file-editor.tsx';
import { EmptyFile } from './empty-file.tsx';
import { type FileDisplayKind, fileNodeDisplayKind } from './file-display-kind.ts';
import { FilePreview } from './file-preview.tsx';
import './stored-file-card.css';

const PREFIX = 'canvas.file-node';
/**
 * An ending is a dot and one to eight letters or digits at the very end of a name.
 */
const ENDING = /\.[a-z0-9]{1,8}$/i;
/**
 * Kinds that aren't listed get the plain file icon.
 */
const ICONS: Partial<Record<FileDisplayKind, LucideIcon>> = {
  zip: FileArchive,
  text: FileText,
  pdf: FileText,
  model: Box,
};

export interface StoredFileCardProps extends NodeCardProps {
  /** What only this kind of file has. */
  renderTools?: (toolbar: RefObject<HTMLDivElement | null>) => ReactNode;
  /**
   * Handed on to the node frame unchanged.
   */
  renderComposer?: () => ReactNode;
}

/** A file of the project: what it holds as far as that can be shown, and the way to take it out. */
export function StoredFileCard({ renderTools, renderComposer, ...props }: StoredFileCardProps) {
  const { node, isSelected, compactPreview } = props;
  const t = useTranslate();
  const { editing, edits, locked } = useCanvasCards();
  // Copied at render, to be compared after a slow read with the canvas that editing names by then.
  const { canvasId } = editing;
  // Undefined where no canvas surface is around; a new table is then added without being brought
  // into view.
  const engine = useCanvasSurface()?.engine;
  const [isReading, setReading] = useState(false);
  useAutoNodeSize(node);
  const data = dataOf(node);
  const kind = fileNodeDisplayKind(data);
  // Empty when the file isn't in the project, which turns off the editor, the download and the
  // larger preview.
  const assetId = currentProjectMediaAssetId(node);
  const given = shownNodeTitle(data.title ?? '', node.type, t);
  const named = data.name || given || t('文件');
  // What was made here is called by its title, which has no ending.
  const [ending = ''] = ENDING.exec(data.artifactPath ?? '') ?? [];
  // The ending is borrowed from artifactPath only when the name has none: "report" with
  // "out/report.md" becomes "report.md". The name matters beyond display, because it decides
  // whether the file can be edited and whether the table button appears.
  const fileName = ENDING.test(named) ? named : named + ending;
  const title = given || fileName;

  // Reads the file and waits for the use made of it, so the buttons stay disabled until both are
  // done. An error from either step ends in an alert, and the finally block frees the buttons in
  // each case.
  const withContent = async (use: (content: Blob) => unknown) => {
    setReading(true);
    try {
      await use(await readWrittenAssetBlob({ projectId: editing.projectId, assetKey: assetId }));
    } catch (error) {
      void showAlert(failureOf(error));
    } finally {
      setReading(false);
    }
  };
  const isEditable = assetId !== '' && isEditableFile(fileName);
  // From afar nothing of a text can be read; an editor that is open already stays.
  const [isOpened, setOpened] = useState(false);
  // Set during render, so React renders again at once without first showing the preview. The test
  // of isOpened keeps this from looping, and nothing sets it back to false.
  if (isEditable && !compactPreview && !isOpened) setOpened(true);
  const icon = ICONS[kind] ?? File;
  // Used in two places: as the body when there is no open editor, and as the editor's fallback.
  const preview = <FilePreview node={node} kind={kind} name={title} icon={icon} />;
  const body = (
    <div className="file-card" data-file-kind={kind}>
      {!assetId && <EmptyFile node={node} />}
      {assetId && !(isEditable && isOpened) && preview}
      {isEditable && isOpened && (
        <FileEditor
          key={assetId}
          node={node}
          name={title}
          fileName={fileName}
          canEdit={isSelected && !locked}
          fallback={preview}
        />
      )}
    </div>
  );
  return renderNodeFrame(props, title, icon, body, 'file', {
    actionId: PREFIX,
    renderComposer,
    onDoubleClick: () => {
      // An archive and an editable file get no larger preview from here, and without an asset
      // there is no address to ask for.
      if (!assetId || kind === 'zip' || isEditable) return;
      const href = resourceAssetHref(assetId, editing.projectId, fileName);
      requestResourcePreview({ href, label: title, sourceNodeId: node.id });
    },
    renderToolbarTools: (toolbar) => (
      <>
        {renderTools?.(toolbar)}
        <IconButton
          icon={Download}
          label="下载文件"
          actionId={`${PREFIX}.download`}
          disabled={!assetId || isReading}
          onClick={() =>
            void withContent((content) => saveStoredFile(content, fileName, editing.projectId, assetId))
          }
        />
        {/\.(csv|tsv)$/i.test(fileName) && (
          <IconButton
            icon={Table2}
            label={lockedLabelOr(locked, '转为表格')}
            actionId={`${PREFIX}.to-table`}
            disabled={locked || !assetId || isReading}
            onClick={() =>
              void withContent(async (content) => {
                // Parsing comes before any change to the canvas, so a file that fails here leaves
                // the document as it was.
                const rows = parseDelimitedTable(await textIn(content));
                // The mark of others' words goes with the text into the table; it is left out
                // altogether when it doesn't apply.
                const data = { title, ...rows, ...(isTheirs(node) && { ofOthers: true }) };
                // A long file takes a while to read.
                if (editing.canvasId !== canvasId) return;
                const table = newNodeGeometry('table', undefined, data);
                // The document is asked for only now, so the place beside the file takes account
                // of edits made during the read.
                edits.addNodes([placedBeside(editing.getDocument(), node.id, table)]);
                // Waits for the next frame, to give the added table a chance to be there before
                // the view moves to it.
                requestAnimationFrame(() => engine?.reveal(table.id));
              })
            }
          />
        )}
        <CardActionBar node={node} actionPrefix={PREFIX} content=".file-card" hasContent={assetId !== ''} />
      </>
    ),
  });
}
