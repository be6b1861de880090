/*
 * Shows a toolbar for the current selection, or renders nothing when a lone node's kind offers no
 * tools of its own. The document and the selected ids come from hooks on the shared `editing`
 * object, and from them the component decides between two bodies: the tools supplied by the kind
 * of a single node, or the general actions for several. The queue and colour match buttons stand
 * before either body and get the same document, selection and `generate`. Every action works on
 * the ids as selected at render, and the lock is handed on as `disabled`.
 */
import { Clapperboard, CopyPlus, Group, Trash2 } from 'lucide-react';
import type { RefObject } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import '../cards/node-toolbar.css';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { nodesToTidy } from '../../../config/canvas-model/edits/tidy-layout.ts';
import { cardMedium } from '../../../config/canvas-model/kinds/card-medium.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { generationHere, useCanvasCards } from '../cards/canvas-cards.ts';
import type { FindKindView } from '../cards/node-kind-view.ts';
import { useCanvasDocument, useCanvasSelection } from '../cards/use-canvas-document.ts';
import { useCanvasSurface } from '../surface/surface-context.ts';
import { addToClip } from './add-to-clip.ts';
import { CanvasTidyControls } from './canvas-tidy-controls.tsx';
import { ColorMatchButton } from './color-match-button.tsx';
import { DownloadCards } from './download-cards.tsx';
import { useSelectionToolbarPlacement } from './selection-toolbar-placement.ts';
import { VideoQueueButton } from './video-queue-button.tsx';

export interface SelectionToolbarProps {
  container: RefObject<HTMLElement | null>;
  viewOf: FindKindView;
}

/** The actions for several selected nodes, or for one whose kind has its tools here, above them. */
export function SelectionToolbar({ container, viewOf }: SelectionToolbarProps) {
  const t = useTranslate();
  const { editing, edits, locked, cloneNodes, groupSelection, host } = useCanvasCards();
  const document = useCanvasDocument(editing);
  const selected = useCanvasSelection(editing);
  const surface = useCanvasSurface();
  // Stays undefined for an empty or a multiple selection, and also when the one selected id has no
  // node in the document. Everything below that depends on a single node follows from this one
  // value.
  const only = selected.length === 1 ? nodesById(document).get(selected[0]!) : undefined;
  // Set only while a lone group is selected. It changes the label of the toolbar and gives the
  // placement hook the id of that group.
  const group = only?.type === 'group' ? only : undefined;
  // In the order in which they were chosen.
  const media = selected.filter((id) => {
    const node = nodesById(document).get(id);
    // An id without a node drops out, and so does a card whose medium has no asset yet. With three
    // selected cards of which one is still empty, two ids remain, which is enough for the clip
    // button to appear.
    return node && cardMedium(node)?.assetId;
  });
  // Undefined unless exactly one node is selected and the view of its kind brings
  // `SelectionTools`. The capital letter matters, since JSX would take a lower-case name for an
  // HTML element.
  const Tools = only && viewOf(only.type)?.SelectionTools;
  // Two or more nodes show the bar whatever their kinds are. A single node needs tools of its own,
  // and an empty selection has none.
  const isShown = selected.length > 1 || Tools !== undefined;
  // Has to stay above the early return: React needs the same hooks in the same order on each
  // render, even while the bar is hidden.
  const toolbar = useSelectionToolbarPlacement(
    container,
    editing.projectId,
    selected,
    group?.id,
    isShown,
    document.nodes,
  );
  if (!isShown) return null;
  const { projectId, canvasId } = editing;
  const generate = generationHere({ editing, host });
  return (
    <div
      ref={toolbar}
      className="node-toolbar canvas-selection-toolbar"
      role="toolbar"
      aria-label={t(group ? '分组工具' : '所选节点')}
      data-canvas-control=""
    >
      <VideoQueueButton
        projectId={projectId}
        canvasId={canvasId}
        document={document}
        selectedIds={selected}
        disabled={locked}
        generate={generate}
      />
      <ColorMatchButton
        projectId={projectId}
        canvasId={canvasId}
        document={document}
        selectedIds={selected}
        disabled={locked}
        generate={generate}
      />
      {only && Tools ? (
        <Tools node={only} />
      ) : (
        <>
          <button
            type="button"
            className="node-toolbar-tool"
            data-action-ui-id="canvas.selection.group"
            data-hover-label={`${t('编组')} Ctrl+G`}
            disabled={locked}
            onClick={groupSelection}
          >
            <Icon icon={Group} />
            {t('编组')}
          </button>
          {media.length > 1 && (
            <button
              type="button"
              className="node-toolbar-tool"
              data-action-ui-id="canvas.selection.add-to-clip"
              disabled={locked}
              onClick={() => addToClip(...selected)}
            >
              <Icon icon={Clapperboard} />
              {t('添加到剪辑节点')}
            </button>
          )}
          <CanvasTidyControls
            count={nodesToTidy(document, selected).length}
            scope="selection"
            place="selection"
            disabled={locked}
            onTidy={(strategy) => {
              // The view moves to the tidied nodes only if the edit reports that it did something.
              // Without a surface the layout still changes and just the move of the view is left
              // out.
              if (edits.tidy(selected, strategy)) surface?.engine.showAll(selected);
            }}
          />
          <IconButton
            icon={CopyPlus}
            label="创建副本"
            disabled={locked}
            onClick={() => cloneNodes(selected)}
          />
          <DownloadCards nodeIds={selected} label="下载所选文件" actionId="canvas.selection.download" />
          <span className="node-toolbar-divider" />
          <IconButton
            icon={Trash2}
            label="删除所选节点"
            disabled={locked}
            onClick={() => void edits.deleteNodes(selected)}
          />
        </>
      )}
    </div>
  );
}
