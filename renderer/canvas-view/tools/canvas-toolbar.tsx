import { Hand, Lock, MousePointer2, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import type { TidyLayoutStrategy } from '../../../config/canvas-model/edits/tidy-layout.ts';
import { CANVAS_LOCKED_LABEL } from '../../canvas-engine/edits/canvas-lock.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { MenuButton, type MenuEntry } from '../../ui/surfaces/menu.tsx';
import { CanvasTidyControls } from './canvas-tidy-controls.tsx';

export type CanvasTool = 'select' | 'pan';

export interface CanvasToolbarProps {
  tool: CanvasTool;
  locked: boolean;
  nodeCount: number;
  addEntries: readonly MenuEntry[];
  onTool: (tool: CanvasTool) => void;
  onTidy: (strategy: TidyLayoutStrategy) => void;
  /** Further tools. */
  children?: ReactNode;
}

/** What one works on the canvas with. */
export function CanvasToolbar(props: CanvasToolbarProps) {
  const { tool, locked, nodeCount, addEntries, onTool, onTidy, children } = props;
  const t = useTranslate();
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
          entries={addEntries}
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
        count={nodeCount}
        scope="canvas"
        place="toolbar"
        disabled={locked}
        onTidy={onTidy}
      />
      {children}
    </div>
  );
}
