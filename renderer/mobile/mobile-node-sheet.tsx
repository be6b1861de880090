/*
 * Shows one node in a sheet below the canvas, with a header for its title and state, a body to
 * work in and a footer of actions. A text node gets a plain editor fed by the draft queue, and
 * other kinds get the ordinary node card in a docked form. The footer owns the spot where the
 * model picker belongs and passes that element up to the sheet, which hands it down to the card
 * through a context. Both the editor and the card are keyed by node id, so another node starts
 * with fresh state.
 */
import { LocateFixed, Trash2, X } from 'lucide-react';
import { useMemo, useState } from 'react';
import { canvasModeOf, nodeBoxSize, nodePosition } from '../../config/canvas-model/geometry/node-geometry.ts';
import { nodeTypeLabel } from '../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useCanvasCards } from '../canvas-view/cards/canvas-cards.ts';
import { NodeToolbarScopeContexts } from '../canvas-view/cards/node-toolbar-scope.ts';
import { useTranslate } from '../i18n/language.tsx';
import type { CanvasStore } from '../model/canvas-store.ts';
import { CompactCardContext } from '../nodes/composer/compact-card-scope.ts';
import { nodeStatusState } from '../nodes/frame/node-status.ts';
import { renderNodeCard } from '../nodes/node-card.tsx';
import { Button } from '../ui/controls/button.tsx';
import { EditableTitle } from '../ui/controls/editable-title.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useAttempt } from '../ui/controls/use-attempt.ts';
import { useSurface } from '../ui/surfaces/focus.ts';
import { MobileTextEditor } from './mobile-text-editor.tsx';
import type { SerialDraftQueue } from './serial-draft-queue.ts';
import { useMobileSwipeBack } from './use-mobile-swipe-back.ts';

export interface MobileNodeSheetProps {
  node: CanvasNode;
  canvas: CanvasStore;
  /**
   * Comes from outside, so drafts waiting in it don't depend on this sheet staying mounted.
   */
  drafts: SerialDraftQueue<string>;
  onClose: () => void;
}

/** The card in the hand: what it holds, and what can be done with it, below the canvas that it stands on. */
export function MobileNodeSheet({ node, canvas, drafts, onClose }: MobileNodeSheetProps) {
  const t = useTranslate();
  // State and not a ref, because the card has to render again once the footer's element exists. It
  // is null on the first render and again whenever the footer takes that element away.
  const [modelPlace, setModelPlace] = useState<Element | null>(null);
  useSurface(true, { onEscape: onClose });
  const swipe = useMobileSwipeBack(onClose);
  return (
    <section className="mobile-node-sheet" aria-label={t('节点')} data-canvas-control="" {...swipe}>
      <MobileNodeSheetHeader node={node} onClose={onClose} />
      <div className="mobile-node-sheet-body">
        {node.type === 'text' ? (
          <MobileTextEditor key={node.id} node={node} canvas={canvas} drafts={drafts} />
        ) : (
          <CompactCardContext value>
            <NodeToolbarScopeContexts.docked value>
              <NodeToolbarScopeContexts.modelPicker value={modelPlace}>
                <DockedCard key={node.id} node={node} />
              </NodeToolbarScopeContexts.modelPicker>
            </NodeToolbarScopeContexts.docked>
          </CompactCardContext>
        )}
      </div>
      <MobileNodeSheetFooter node={node} onModelPlace={setModelPlace} />
    </section>
  );
}

/** The same card as on the desktop, as wide as the phone. */
function DockedCard({ node }: { node: CanvasNode }) {
  const { editing } = useCanvasCards();
  const mode = canvasModeOf(editing.getDocument());
  const { width, height } = nodeBoxSize(node, mode);
  // A copy for display, while the node in the document keeps its own position and size. The memo
  // depends on the two numbers and not on a size object, so the card receives the same node object
  // until something in it has really changed.
  const shown = useMemo(
    () => ({
      ...node,
      position: { x: 0, y: 0 },
      size: { width, height },
      sizeMode: 'manual' as const,
      __flowNative: true as const,
      __canvasMode: mode,
    }),
    [node, width, height, mode],
  );
  // The stylesheet gets the proportions as a plain number, 400 × 300 giving about 1.33. The card
  // is drawn as selected and not compact, the reverse of the board, which never draws one as
  // selected.
  return (
    <div className="mobile-card" data-node-id={node.id} style={{ '--card-ratio': width / height } as object}>
      {renderNodeCard(shown, true, false)}
    </div>
  );
}

export function MobileNodeSheetHeader({ node, onClose }: { node: CanvasNode; onClose: () => void }) {
  const t = useTranslate();
  const { edits } = useCanvasCards();
  // An empty title falls through to the clip's title and then to the name of the kind, since the
  // fallback uses || and not ??. Renaming writes title, which stands first in that order, so a
  // clip keeps its new name over its clipTitle.
  const { title, clipTitle, status } = dataOf(node);
  // A shot is a film.
  const kind = nodeTypeLabel(node.type === 'clip' ? 'video' : node.type);
  const { loading, error } = nodeStatusState(status, node);
  // Loading is tested first, so a node that is running again after an error reads as in progress.
  // An empty state leaves out the dot as well.
  const state = loading ? '正在处理' : error ? '失败' : '';
  return (
    <header className="mobile-node-sheet-header">
      <div>
        <EditableTitle
          className="mobile-node-title"
          inputClassName="mobile-node-title"
          title={shownNodeTitle(title || clipTitle || kind, node.type, t)}
          editLabel="编辑节点标题"
          renameLabel="重命名节点"
          activation="double-click"
          onTitleChange={(next) => void edits.updateNodeData(node.id, { title: next })}
        />
        <small>
          {t(kind)}
          {state && ` · ${t(state)}`}
        </small>
      </div>
      <IconButton icon={X} label="关闭抽屉" size="m" onClick={onClose} />
    </header>
  );
}

/**
 * Deleting takes two steps: the bin button only swaps the row of actions for a question, and the
 * answer there calls remove.
 */
export function MobileNodeSheetFooter({
  node,
  onModelPlace,
}: {
  node: CanvasNode;
  /**
   * Called with null too, when the span that it is attached to leaves the page. That happens while
   * the deletion question is shown.
   */
  onModelPlace: (place: Element | null) => void;
}) {
  const t = useTranslate();
  const { editing, edits, locked } = useCanvasCards();
  const [isAsking, setAsking] = useState(false);
  const [isDeleting, setDeleting] = useState(false);
  // Holds the busy state and the problem of the request to show this node on the computer. The
  // problem is printed below either row of actions.
  const locating = useAttempt();
  const { projectId, canvasId } = editing;
  const mode = canvasModeOf(editing.getDocument());
  // Position and size are read for the canvas mode in use and rounded only for the line of text at
  // the bottom, so 12.6 reads as 13 there and stays 12.6 in the node.
  const { x, y } = nodePosition(node, mode);
  const { width, height } = nodeBoxSize(node, mode);
  const remove = async () => {
    setDeleting(true);
    const isDeleted = edits.deleteNodes([node.id]);
    setDeleting(false);
    // A refusal brings the ordinary actions back.
    if (!isDeleted) setAsking(false);
  };
  return (
    <footer className="mobile-node-sheet-footer">
      {isAsking ? (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
        <div className="mobile-node-actions" role="group" aria-label={t('确认删除节点')}>
          <Button size="l" disabled={isDeleting} onClick={() => setAsking(false)}>
            {t('取消')}
          </Button>
          <Button size="l" look="danger" disabled={isDeleting} onClick={() => void remove()}>
            {t('确认删除此节点')}
          </Button>
        </div>
      ) : (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
        <div className="mobile-node-actions" role="group" aria-label={t('节点操作')}>
          <span ref={onModelPlace} className="mobile-node-model" />
          <Button
            look="quiet"
            icon={LocateFixed}
            busy={locating.isBusy}
            onClick={() =>
              void locating.attempt(() =>
                getLocalBackend().canvasFocus({ projectId, canvasId, nodeIds: [node.id] }),
              )
            }
          >
            {t('电脑定位')}
          </Button>
          <IconButton
            icon={Trash2}
            label="删除节点"
            size="m"
            disabled={locked}
            onClick={() => setAsking(true)}
          />
        </div>
      )}
      {locating.problem && <p role="alert">{t(locating.problem)}</p>}
      <small className="mobile-node-geometry">
        {`${Math.round(x)}, ${Math.round(y)} · ${Math.round(width)} × ${Math.round(height)}`}
      </small>
    </footer>
  );
}
