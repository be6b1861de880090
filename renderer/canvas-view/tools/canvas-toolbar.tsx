/*
 * Puts together the controls for adding nodes, choosing the tool, tidying, stickers, tags and
 * assets. Tool, sticker visibility and asset panel are owned by the caller: the buttons show the
 * values passed in and report the wish to change them. Edits go through the commands, the sticker
 * edits and the editing context, and the engine is asked mainly to move the view to the result. A
 * locked canvas shows a note in place of the add menu and disables tidying and stickers.
 */
import { FolderOpen, Globe, Hand, Lock, MousePointer2, Plus, Upload } from 'lucide-react';
import { memo } from 'react';
import { nodesToTidy } from '../../../config/canvas-model/edits/tidy-layout.ts';
import { WEB_PAGE_NODE_INFO } from '../../../config/canvas-model/kinds/node-catalog.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEngine } from '../../canvas-engine/canvas-engine.ts';
import { CANVAS_LOCKED_LABEL } from '../../canvas-engine/edits/canvas-lock.ts';
import { type StickerEdits, stickersOf } from '../../canvas-engine/edits/canvas-stickers.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { MenuButton, type MenuEntry } from '../../ui/surfaces/menu.tsx';
import type { CanvasCommands } from '../canvas-commands.ts';
import { useCanvasCards } from '../cards/canvas-cards.ts';
import type { FindKindView } from '../cards/node-kind-view.ts';
import { useFromCanvas } from '../cards/use-canvas-document.ts';
import { addMenuEntries } from './add-menu.ts';
import { CanvasTidyControls } from './canvas-tidy-controls.tsx';
import { StickerControl } from './sticker-panel.tsx';
import { TagControl } from './tag-manager.tsx';

export type CanvasTool = 'select' | 'pan';

export interface CanvasToolbarProps {
  /**
   * May be null. Selecting and tidying then still work without moving the view, but a sticker
   * isn't added, because its place depends on the camera.
   */
  engine: CanvasEngine | null;
  commands: CanvasCommands;
  stickers: StickerEdits;
  viewOf: FindKindView;
  /**
   * Receives the function that places a finished node and returns more entries for the add menu,
   * set off by a divider.
   */
  addedEntries?: (add: (node: CanvasNode) => void) => MenuEntry[];
  tool: CanvasTool;
  onTool: (tool: CanvasTool) => void;
  areStickersHidden: boolean;
  onStickersHidden: (hidden: boolean) => void;
  areAssetsShown: boolean;
  onAssetsShown: (shown: boolean) => void;
  onAddPage: () => void;
  /**
   * Reached from the add menu only where the editing context has `importFiles`.
   */
  onPickFiles: () => void;
}

/** What one works on the canvas with. Most edits leave it as it is: keep its properties the same for them. */
export const CanvasToolbar = memo(function CanvasToolbar(props: CanvasToolbarProps) {
  const { engine, commands, stickers, viewOf, addedEntries, tool, onTool, onAddPage, onPickFiles } = props;
  const { areStickersHidden, onStickersHidden, areAssetsShown, onAssetsShown } = props;
  const t = useTranslate();
  const { editing, edits, locked } = useCanvasCards();
  // Both counts are reduced to a number here, so the toolbar needs nothing else of the document to
  // render. This one is what `nodesToTidy` returns for all ids, and the confirmation shows it.
  const tidyCount = useFromCanvas(editing, (document) => nodesToTidy(document, idsOf(document)).length);
  const stickerCount = useFromCanvas(editing, (document) => stickersOf(document).length);
  // Selects first and then brings the same nodes into view; without an engine only the selection
  // changes.
  const locate = (ids: readonly string[]) => {
    editing.setSelection(ids);
    engine?.showAll(ids);
  };
  return (
    <div className="canvas-toolbar" role="toolbar" aria-label={t('画布工具')} data-canvas-control="">
      {locked ? (
        <span className="canvas-locked-note">
          <Icon icon={Lock} />
          {t(CANVAS_LOCKED_LABEL)}
        </span>
      ) : (
        <MenuButton
          label="添加节点"
          icon={Plus}
          look="primary"
          size="s"
          side="top"
          entries={[
            ...addMenuEntries(viewOf, (type) => commands.addNode(type)),
            ...(editing.writeInStore ? [webPageEntry(onAddPage)] : []),
            ...(addedEntries ? ['-' as const, ...addedEntries(commands.place)] : []),
            ...(editing.importFiles
              ? ['-' as const, { id: 'import', label: '导入文件…', icon: Upload, onSelect: onPickFiles }]
              : []),
          ]}
          actionId="canvas.add-node-menu"
        />
      )}
      <span className="canvas-controls-divider" />
      <IconButton
        icon={MousePointer2}
        label="选择 (V)"
        tooltipSide="top"
        pressed={tool === 'select'}
        onClick={() => onTool('select')}
      />
      <IconButton
        icon={Hand}
        label="平移 (H)"
        tooltipSide="top"
        pressed={tool === 'pan'}
        onClick={() => onTool('pan')}
      />
      <span className="canvas-controls-divider" />
      <CanvasTidyControls
        count={tidyCount}
        scope="canvas"
        place="toolbar"
        disabled={locked}
        onTidy={(strategy) => {
          // Read at the moment of the click: the toolbar renders seldom, so a list of ids from its
          // last render could be out of date. The same list is tidied and then shown, and the view
          // stays put if `tidy` reports nothing done.
          const all = idsOf(editing.getDocument());
          if (edits.tidy(all, strategy)) engine?.showAll(all);
        }}
      />
      <StickerControl
        count={stickerCount}
        allHidden={areStickersHidden}
        disabled={locked}
        onAddSticker={(emoji) => {
          // Comes first, since a new sticker would otherwise join the hidden ones and not be seen.
          onStickersHidden(false);
          // Takes the camera as it is now, not as it was when the toolbar last rendered.
          if (engine) stickers.add(emoji, engine.camera.live, engine.camera.surfaceSize);
        }}
        onToggleHidden={() => onStickersHidden(!areStickersHidden)}
        onClear={stickers.clear}
      />
      <TagControl onLocate={locate} />
      <IconButton
        icon={FolderOpen}
        label="资产"
        tooltipSide="top"
        pressed={areAssetsShown}
        actionId="canvas.assets"
        onClick={() => onAssetsShown(!areAssetsShown)}
      />
    </div>
  );
});

/**
 * Keeps the order of the document's nodes.
 */
const idsOf = ({ nodes }: CanvasDocument): string[] => nodes.map(({ id }) => id);

/**
 * Stands apart from the catalogue entries because it calls its own handler instead of
 * `commands.addNode`. It is added to the menu only where the editing context has `writeInStore`.
 */
const webPageEntry = (onSelect: () => void): MenuEntry => ({
  id: 'web-page',
  label: WEB_PAGE_NODE_INFO.label,
  icon: Globe,
  actionId: 'canvas.add.web-page',
  onSelect,
});
