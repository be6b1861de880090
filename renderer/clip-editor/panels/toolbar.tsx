/*
 * Lays out the buttons above the timeline: undo and editing on the left, playback in the middle,
 * titles, zoom and export on the right. Most buttons pass straight to the studio's commands,
 * editor or player, and are disabled by what the view says of the film. Transport, Now and Zoom
 * subscribe to stores of their own, so playing or moving the playhead does not render the whole
 * toolbar.
 */
import {
  Blend,
  Download,
  FilePlus,
  FoldHorizontal,
  Pause,
  Play,
  Redo2,
  SkipBack,
  SkipForward,
  SquareSplitHorizontal,
  Trash2,
  Type,
  Undo2,
  ZoomIn,
  ZoomOut,
} from 'lucide-react';
import { useRef } from 'react';
import { useStore } from 'zustand';
import { within } from '../../../config/contracts/values/number-grid.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { addFiles } from '../dropped-files.ts';
import { lengthOf } from '../film/film.ts';
import { SCALE, useStudio, useView } from '../studio.ts';
import { exactTime } from '../timeline/time-text.ts';
import './toolbar.css';

export function Toolbar({ onExport }: { onExport: () => void }) {
  const { editor, commands } = useStudio();
  const t = useTranslate();
  const isReadOnly = useView((view) => view.isReadOnly);
  // Export depends on this alone, so a read-only film can still be exported.
  const isEmpty = useView(({ film }) => lengthOf(film) === 0);
  const hasChosen = useView(({ chosen }) => chosen.size > 0);
  const canUndo = useView((view) => view.canUndo);
  const canRedo = useView((view) => view.canRedo);
  // For tools that need both an editable film and something in it. Adding files and titles asks
  // only for an editable one, since that is how an empty film gets its first clip; deleting asks
  // for a choice instead.
  const isStill = isReadOnly || isEmpty;
  return (
    <div className="film-toolbar" role="toolbar" aria-label={t('剪辑工具')}>
      <div>
        <IconButton icon={Undo2} label="撤销" disabled={!canUndo} onClick={editor.undo} />
        <IconButton icon={Redo2} label="重做" disabled={!canRedo} onClick={editor.redo} />
        <span className="film-toolbar-line" />
        <IconButton
          icon={SquareSplitHorizontal}
          label="在播放头处分割"
          disabled={isStill}
          onClick={commands.split}
        />
        <IconButton
          icon={Trash2}
          label="删除所选片段"
          disabled={isReadOnly || !hasChosen}
          onClick={commands.remove}
        />
        <IconButton icon={FoldHorizontal} label="合上空隙" disabled={isStill} onClick={commands.closeGaps} />
        <span className="film-toolbar-line" />
        <FileButton disabled={isReadOnly} />
      </div>
      <Transport />
      <div>
        <Button size="s" look="quiet" icon={Blend} disabled={isStill} onClick={commands.crossfade}>
          {t('叠化')}
        </Button>
        <Button
          size="s"
          look="quiet"
          icon={Type}
          disabled={isReadOnly}
          onClick={() => commands.title(t('标题'))}
        >
          {t('标题')}
        </Button>
        <span className="film-toolbar-line" />
        <Zoom />
        <Button size="s" look="primary" icon={Download} disabled={isEmpty} onClick={onExport}>
          {t('导出')}
        </Button>
      </div>
    </div>
  );
}

/**
 * The visible button forwards its click to a hidden file input, which opens the system's picker.
 */
function FileButton({ disabled }: { disabled: boolean }) {
  const studio = useStudio();
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton
        icon={FilePlus}
        label="添加文件"
        disabled={disabled}
        onClick={() => picker.current?.click()}
      />
      <input
        ref={picker}
        type="file"
        hidden
        multiple
        accept="video/*,audio/*,image/*"
        onChange={({ target }) => {
          // Copied into an array first, because clearing the input on the next line also empties
          // its file list.
          const files = [...(target.files ?? [])];
          // Without this, picking the same file again would not count as a change and nothing
          // would be added.
          target.value = '';
          void addFiles(studio, files);
        }}
      />
    </>
  );
}

function Transport() {
  const { player, commands } = useStudio();
  // Any rate but 0 counts as playing, a negative one included.
  const isPlaying = useStore(player.rate) !== 0;
  const length = useView(({ film }) => lengthOf(film));
  return (
    <div className="film-transport">
      <IconButton icon={SkipBack} label="上一个剪辑点" onClick={() => commands.jump(-1)} />
      <IconButton
        icon={isPlaying ? Pause : Play}
        size="m"
        label={isPlaying ? '暂停' : '播放'}
        onClick={player.toggle}
      />
      <IconButton icon={SkipForward} label="下一个剪辑点" onClick={() => commands.jump(1)} />
      <span className="film-time">
        <Now /> <span>/ {exactTime(length)}</span>
      </span>
    </div>
  );
}

/** Alone, since it changes with each picture. */
function Now() {
  const { editor } = useStudio();
  return <strong>{exactTime(useStore(editor.playhead))}</strong>;
}

function Zoom() {
  const { scale } = useStudio();
  // Returns a click handler. Steps multiply, so zooming in and out cancel each other as long as no
  // limit is met: 90 becomes 135, and back to 90. The new value is worked out from the store's
  // current one, so quick clicks add up instead of starting from the same rendered value.
  const by = (factor: number) => () =>
    scale.setState(({ value }) => ({
      value: within(value * factor, SCALE.least, SCALE.most),
      isChosen: true,
    }));
  return (
    <>
      <IconButton icon={ZoomOut} label="缩小时间线" onClick={by(1 / 1.5)} />
      <IconButton icon={ZoomIn} label="放大时间线" onClick={by(1.5)} />
    </>
  );
}
