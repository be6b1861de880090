/*
 * Draws the upright toolbar beside the stage. The chosen tool is owned by the parent: a click
 * reports an id through onTool, and the button looks pressed once that id comes back as the tool.
 * Shapes and pictures are not tools but go out at once through onAdd. Pictures pass through
 * PictureControl, which offers those of the canvas in a menu and opens the file dialog for the
 * rest.
 */
import { Circle, ImagePlus, MapPin, MousePointer2, Pencil, Square, Type } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import type { ImageSourceOption } from '../../media/connected-input-index.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Menu } from '../../ui/surfaces/menu.tsx';
import type { DrawingTool } from './drawing-stage.tsx';
import type { AddedLayerType } from './scene-edits.ts';

export interface EditorToolsProps {
  tool: DrawingTool;
  onTool: (tool: DrawingTool) => void;
  /**
   * The assetId comes along for 'image' only; rect, ellipse and text are added by type alone.
   */
  onAdd: (type: AddedLayerType, assetId?: string) => void;
  /** Those of the canvas. */
  pictures: readonly ImageSourceOption[];
  /** Takes one from a file. Absent where none can be brought in. */
  onPicture?: (file: File) => void;
  disabled: boolean;
}

/** What the pointer does on the stage, and what can be put there. */
export function EditorTools({ tool, onTool, onAdd, pictures, onPicture, disabled }: EditorToolsProps) {
  const t = useTranslate();
  return (
    <div
      className="drawing-editor-tools"
      role="toolbar"
      aria-label={t('绘图工具')}
      aria-orientation="vertical"
    >
      {TOOLS.map(({ id, icon, label, hoverLabel }) => (
        <IconButton
          key={id}
          size="m"
          icon={icon}
          label={label}
          hoverLabel={`${t(label)}  ${hoverLabel}`}
          tooltipSide="right"
          pressed={tool === id}
          data-initial-focus={id === 'select' ? '' : undefined}
          disabled={disabled}
          actionId={`canvas.drawing.tool-${id}`}
          onClick={() => onTool(id)}
        />
      ))}
      <hr />
      {SHAPES.map(({ type, icon, label }) => (
        <IconButton
          key={type}
          size="m"
          icon={icon}
          label={label}
          tooltipSide="right"
          disabled={disabled}
          actionId={`canvas.drawing.add-${type}`}
          onClick={() => onAdd(type)}
        />
      ))}
      <PictureControl
        pictures={pictures}
        disabled={disabled}
        onChoose={(assetId) => onAdd('image', assetId)}
        onImport={onPicture}
      />
    </div>
  );
}

/**
 * The ids are also the ends of the action ids, and 'select' is the one that marks the button for
 * the first focus, so renaming one changes more than the tool. The letters are only shown in the
 * tooltip; nothing in this toolbar listens for the keys. Without `as const` the ids would widen to
 * string and no longer fit onTool.
 */
const TOOLS = [
  { id: 'select', icon: MousePointer2, label: '选择与移动', hoverLabel: 'V' },
  { id: 'draw', icon: Pencil, label: '画笔', hoverLabel: 'B' },
  { id: 'mark', icon: MapPin, label: '标记修改', hoverLabel: 'M' },
] as const;

const SHAPES = [
  { type: 'rect', icon: Square, label: '添加矩形' },
  { type: 'ellipse', icon: Circle, label: '添加椭圆' },
  { type: 'text', icon: Type, label: '添加文字' },
] as const;

interface PictureControlProps {
  pictures: readonly ImageSourceOption[];
  disabled: boolean;
  onChoose: (assetId: string) => void;
  /**
   * Without it the menu has no file entry, and with no pictures either the button is disabled.
   */
  onImport?: (file: File) => void;
}

/**
 * One button with two ways to go. With pictures it toggles the menu, whose last entry opens the
 * file dialog; with none it opens the dialog at once, as a menu of one entry would only cost a
 * click.
 */
function PictureControl({ pictures, disabled, onChoose, onImport }: PictureControlProps) {
  const button = useRef<HTMLButtonElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        ref={button}
        size="m"
        icon={ImagePlus}
        label="添加图片"
        tooltipSide="right"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={disabled || (pictures.length === 0 && !onImport)}
        actionId="canvas.drawing.add-image"
        onClick={() => (pictures.length > 0 ? setOpen(!isOpen) : input.current?.click())}
      />
      <Menu
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={button}
        label="添加图片"
        entries={[
          ...pictures.map(({ id, label, assetId }) => ({ id, label, onSelect: () => onChoose(assetId!) })),
          ...(onImport
            ? ['-' as const, { id: 'file', label: '选择文件', onSelect: () => input.current?.click() }]
            : []),
        ]}
      />
      <input
        ref={input}
        type="file"
        hidden
        accept="image/*"
        onChange={(event) => {
          // Taken before the reset below, which empties the list of files. It is undefined when
          // nothing was chosen.
          const file = event.target.files?.[0];
          // A browser fires no change event when the same file is chosen twice in a row, so the
          // value is cleared to let a picture be brought in again.
          event.target.value = '';
          if (file) onImport?.(file);
        }}
      />
    </>
  );
}
