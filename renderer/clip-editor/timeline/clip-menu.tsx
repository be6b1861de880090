import { Copy, SquareSplitHorizontal, Trash2 } from 'lucide-react';
import { type MouseEvent, useCallback, useMemo, useState } from 'react';
import { Menu, pointAnchor } from '../../ui/surfaces/menu.tsx';
import { useStudio, useView } from '../studio.ts';

/** What the right button offers on the timeline, in place of the menu of a browser. */
export function useClipMenu() {
  const { editor, commands } = useStudio();
  const isReadOnly = useView((view) => view.isReadOnly);
  const [point, setPoint] = useState({ x: 0, y: 0, isOpen: false });
  const anchor = useMemo(() => pointAnchor(point.x, point.y), [point.x, point.y]);
  const onContextMenu = useCallback(
    (event: MouseEvent) => {
      event.preventDefault();
      const id = (event.target as Element).closest<HTMLElement>('[data-clip]')?.dataset.clip;
      if (!id) return;
      if (!editor.view.getState().chosen.has(id)) editor.choose([id]);
      setPoint({ x: event.clientX, y: event.clientY, isOpen: true });
    },
    [editor],
  );
  const disabled = isReadOnly;
  const menu = (
    <Menu
      open={point.isOpen}
      onClose={() => setPoint((last) => ({ ...last, isOpen: false }))}
      anchor={anchor}
      label="片段"
      entries={[
        {
          id: 'split',
          label: '在播放头处分割',
          icon: SquareSplitHorizontal,
          shortcut: 'S',
          disabled,
          onSelect: commands.split,
        },
        { id: 'copy', label: '复制', icon: Copy, shortcut: 'Ctrl+C', onSelect: commands.copy },
        '-',
        {
          id: 'remove',
          label: '删除所选片段',
          icon: Trash2,
          shortcut: 'Delete',
          danger: true,
          disabled,
          onSelect: commands.remove,
        },
      ]}
    />
  );
  return { menu, onContextMenu };
}
