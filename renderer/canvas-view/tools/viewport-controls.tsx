/*
 * Draws the bar with undo, redo, zoom, fit, minimap and help. The zoom level is read from the
 * state of the engine, whereas changes to the view go out through `navigation`, so the displayed
 * percentage follows the engine and is never set here. The component's own state is just whether
 * the zoom menu is open. The lock disables undo and redo alone; moving around a locked canvas
 * stays possible.
 */
import { CircleHelp, Map as MapIcon, Maximize, Minus, Plus, Redo2, Undo2 } from 'lucide-react';
import { memo, useRef, useState } from 'react';
import type { CanvasEngine } from '../../canvas-engine/canvas-engine.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { CanvasNavigation } from '../../model/canvas-editing.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Menu, type MenuEntry } from '../../ui/surfaces/menu.tsx';
import { useSurfaceState } from '../surface/surface-context.ts';

export interface ViewportControlsProps {
  engine: CanvasEngine;
  navigation: CanvasNavigation;
  locked: boolean;
  isMinimapShown: boolean;
  onMinimapShown: (shown: boolean) => void;
  onUndo: () => void;
  onRedo: () => void;
  /**
   * Where it is left out, the help button is not drawn.
   */
  onHelp?: () => void;
}

/**
 * Factors, not percentages: 0.25 becomes the entry '25%'. They double from one to the next and
 * also supply the ids of the menu entries, so each may occur only once.
 */
const ZOOM_CHOICES = [0.25, 0.5, 1, 2];

/** Steps back and forth, and the controls of the view. */
export const ViewportControls = memo(function ViewportControls(props: ViewportControlsProps) {
  const { engine, navigation, locked, isMinimapShown, onMinimapShown, onUndo, onRedo, onHelp } = props;
  const t = useTranslate();
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Selecting the one number spares this component the other parts of the surface state.
  const zoom = useSurfaceState(engine, (state) => state.zoom);
  // Rounded for display only; a zoom of 0.333 reads '33%' while the menu below compares the exact
  // value.
  const percent = `${Math.round(zoom * 100)}%`;
  // A choice is ticked when the zoom lies less than 0.005 from it, since a zoom reached by
  // continuous scaling seldom hits it exactly. At 0.997 the button reads '100%' and that entry is
  // ticked; at 0.98 none is.
  const entries: MenuEntry[] = [
    { id: 'fit', label: '适应全部节点', shortcut: 'F', onSelect: navigation.handleFitToAll },
    '-',
    ...ZOOM_CHOICES.map((choice) => ({
      id: String(choice),
      label: `${choice * 100}%`,
      checked: Math.abs(zoom - choice) < 0.005,
      // Passes the fixed choice, so a zoom that was merely near it lands on the exact value.
      onSelect: () => navigation.handleZoomTo(choice),
    })),
  ];
  return (
    <div
      className="canvas-viewport-controls-group"
      role="toolbar"
      aria-label={t('视图控制')}
      data-canvas-control=""
    >
      <IconButton
        icon={Undo2}
        label="撤销"
        tooltipSide="top"
        disabled={locked}
        actionId="canvas.undo"
        onClick={onUndo}
      />
      <IconButton
        icon={Redo2}
        label="重做"
        tooltipSide="top"
        disabled={locked}
        actionId="canvas.redo"
        onClick={onRedo}
      />
      <span className="canvas-controls-divider" />
      <IconButton icon={Minus} label="缩小" tooltipSide="top" onClick={navigation.handleZoomOut} />
      <button
        ref={trigger}
        type="button"
        className="canvas-zoom-trigger"
        title={t('缩放选项')}
        aria-label={`${t('缩放选项')} ${percent}`}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {percent}
      </button>
      <IconButton icon={Plus} label="放大" tooltipSide="top" onClick={navigation.handleZoomIn} />
      <IconButton
        icon={Maximize}
        label="适应全部节点"
        tooltipSide="top"
        onClick={navigation.handleFitToAll}
      />
      <IconButton
        icon={MapIcon}
        label={isMinimapShown ? '收起缩略图' : '显示缩略图'}
        tooltipSide="top"
        pressed={isMinimapShown}
        onClick={() => onMinimapShown(!isMinimapShown)}
      />
      {onHelp && <IconButton icon={CircleHelp} label="操作说明" tooltipSide="top" onClick={onHelp} />}
      <Menu
        open={isOpen}
        anchor={trigger}
        label="缩放选项"
        side="top"
        className="canvas-zoom-menu"
        entries={entries}
        onClose={() => setOpen(false)}
      />
    </div>
  );
});
