/*
 * Builds the context menu of the timeline's clips and hands it back with the handler that opens
 * it; the caller has to render the one and attach the other. The handler finds the clip under the
 * pointer and keeps its id and the pointer's place, from which the kind of clip and the media that
 * fit it are worked out. Replacing takes a second step, either a menu of offered media at the same
 * place or a hidden file input.
 */
import {
  AudioLines,
  Copy,
  Film,
  FolderOpen,
  Image,
  Replace,
  SquareSplitHorizontal,
  Trash2,
} from 'lucide-react';
import { type MouseEvent, useCallback, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Menu, pointAnchor } from '../../ui/surfaces/menu.tsx';
import { replaceByFile } from '../dropped-files.ts';
import { clipIn, trackOf } from '../film/film.ts';
import { useStudio, useView } from '../studio.ts';

const ICONS = { video: Film, image: Image, audio: AudioLines };

/** What the right button offers on the timeline, in place of the menu of a browser. */
export function useClipMenu() {
  const studio = useStudio();
  const t = useTranslate();
  const { editor, commands } = studio;
  const picker = useRef<HTMLInputElement>(null);
  const isReadOnly = useView((view) => view.isReadOnly);
  // Closing changes `isOpen` alone: the second menu and the file input still need the id and the
  // place afterwards.
  const [point, setPoint] = useState({ x: 0, y: 0, id: '', isOpen: false });
  const [isReplacing, setReplacing] = useState(false);
  const { media } = useStore(studio.offered);
  const anchor = useMemo(() => pointAnchor(point.x, point.y), [point.x, point.y]);
  const onContextMenu = useCallback(
    (event: MouseEvent) => {
      // Comes before the search for a clip, so the browser's menu is also held back on empty
      // ground.
      event.preventDefault();
      const id = (event.target as Element).closest<HTMLElement>('[data-clip]')?.dataset.clip;
      if (!id) return;
      // A clip within a larger choice leaves that choice as it is, so the commands below can act
      // on all of it. Any other clip becomes the sole choice first.
      if (!editor.view.getState().chosen.has(id)) editor.choose([id]);
      setPoint({ x: event.clientX, y: event.clientY, id, isOpen: true });
    },
    [editor],
  );
  const disabled = isReadOnly;
  const film = useView((view) => view.film);
  // There may be no such clip, as before the first right click when the id is empty. `kind` is
  // then undefined too.
  const clip = clipIn(film, point.id);
  const kind = clip && trackOf(film, clip).type;
  const pickFile = () => picker.current?.click();
  // Sound goes with sound, while videos and images may take each other's place.
  const fitting = media.filter(({ type }) => (type === 'audio') === (kind === 'audio'));
  const replacing = {
    id: 'replace',
    label: '更换文件…',
    icon: Replace,
    disabled,
    // With nothing fitting on offer, the second menu would hold little but the file entry, so the
    // file input opens at once.
    onSelect: () => (fitting.length > 0 ? setReplacing(true) : pickFile()),
  };
  const menu = (
    <>
      <input
        ref={picker}
        type="file"
        hidden
        accept={kind === 'audio' ? 'audio/*' : 'video/*,image/*'}
        onChange={({ target }) => {
          // Taken before the value is cleared, which empties the list of files. Clearing lets the
          // same file be picked twice in a row and still raise a change.
          const file = target.files?.[0];
          target.value = '';
          if (file) void replaceByFile(studio, point.id, file);
        }}
      />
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
          ...(kind === 'text' ? [] : [replacing]),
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
      <Menu
        open={isReplacing}
        onClose={() => setReplacing(false)}
        anchor={anchor}
        label="更换文件…"
        entries={[
          { id: 'pick', label: '从这台电脑选择…', icon: FolderOpen, onSelect: pickFile },
          '-',
          ...fitting.map(({ id, name, type }) => ({
            id,
            label: shownNodeTitle(name, type, t),
            icon: ICONS[type],
            onSelect: () => studio.requestMedium(id, point.id),
          })),
        ]}
      />
    </>
  );
  return { menu, onContextMenu };
}
