/*
 * Lets one choose a format and a size, starts the export and follows it to its end. What the
 * dialog shows depends on the exporting store: without an export the choices, with one its
 * progress or outcome. As that state lies outside the dialog, an export goes on when the dialog is
 * closed and is found again when it opens. Before the start it also offers to close black gaps and
 * to cut sound that outlasts the pictures.
 */
import { Download } from 'lucide-react';
import { useState } from 'react';
import { useStore } from 'zustand';
import type { ClipExportFormat } from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TaskProgressBar } from '../../ui/controls/task-progress-bar.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { blackTime, endOf, lengthOf, picturesEnd, soundsBehind } from '../film/film.ts';
import { useStudio, useView } from '../studio.ts';
import { shortTime } from '../timeline/time-text.ts';
import './export-dialog.css';

const FORMATS: readonly { value: ClipExportFormat; label: string; note: string }[] = [
  { value: 'mp4', label: '视频', note: 'MP4，到处都能播放' },
  { value: 'wav', label: '声音', note: 'WAV，只有声音' },
  { value: 'srt', label: '字幕', note: 'SRT，只有文字和时间' },
  { value: 'premiere', label: '剪辑工程 XML', note: '在其他剪辑软件里继续' },
  { value: 'fcpxml', label: '剪辑工程 FCPXML', note: '在其他剪辑软件里继续' },
  { value: 'jianying', label: '剪映草稿', note: '在剪映里继续' },
  { value: 'capcut', label: 'CapCut 草稿', note: '在 CapCut 里继续' },
];
/** Of the shorter side; a film that is wider than usual is no longer than one of the usual shape. */
const SIDES = [
  { value: 2160, label: '4K' },
  { value: 1080, label: '1080p' },
  { value: 720, label: '720p' },
];
/**
 * Limits the longer side to 16/9 of the chosen one, so 1080 allows at most 1920.
 */
const WIDEST = 16 / 9;

export function ExportDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const studio = useStudio();
  const { editor, exporting } = studio;
  const t = useTranslate();
  const running = useStore(exporting);
  const [format, setFormat] = useState<ClipExportFormat>('mp4');
  const [side, setSide] = useState<number>(1080);
  const isRunning = running !== null && !running.end;
  // A running export keeps its state and goes on in the background. A finished or failed one is
  // cleared, so that the dialog opens with the choices next time.
  const close = () => {
    if (!isRunning) exporting.setState(null, true);
    onClose();
  };
  const begin = () => {
    const { width, height } = editor.frame();
    // The smaller of two scales, so neither side gets too long. For 1080, a frame of 1000 by 1000
    // grows by 1.08 to 1080 by 1080. One of 2400 by 1000 is held by its width: 1920 / 2400 is 0.8,
    // which gives 1920 by 800.
    const by = Math.min(side / Math.min(width, height), (side * WIDEST) / Math.max(width, height));
    // Rounds to an even number, as common video encodings need: 405 becomes 406.
    const even = (length: number) => 2 * Math.round((length * by) / 2);
    // The size goes along with every format, though only MP4 lets one choose it; the others send
    // what the last chosen side gives.
    studio.export({ format, width: even(width), height: even(height), fps: editor.frameRate() });
  };
  // Three states: a running export can be cancelled or left alone, one that went well can be
  // saved, a failed one only closed. Without an export there is just the start.
  const buttons = running ? (
    <>
      {isRunning && <Button onClick={studio.cancelExport}>{t('取消导出')}</Button>}
      <Button look={running.end?.ok === false ? 'primary' : 'secondary'} onClick={close}>
        {t(isRunning ? '在后台继续' : '完成')}
      </Button>
      {running.end?.ok && (
        <Button look="primary" icon={Download} onClick={studio.saveExport}>
          {t('另存当前文件')}
        </Button>
      )}
    </>
  ) : (
    <Button look="primary" onClick={begin} data-initial-focus>
      {t(format === 'mp4' ? '导出视频' : '导出文件')}
    </Button>
  );
  return (
    <Dialog open={open} title="导出" size="s" onClose={close} footer={buttons}>
      {running ? (
        <ExportProgress />
      ) : (
        <div className="film-export">
          <fieldset>
            <legend>{t('要得到什么')}</legend>
            {FORMATS.map(({ value, label, note }) => (
              <label key={value}>
                <input
                  type="radio"
                  name="format"
                  checked={value === format}
                  onChange={() => setFormat(value)}
                />
                <span>{t(label)}</span>
                <small>{t(note)}</small>
              </label>
            ))}
          </fieldset>
          {format === 'mp4' && (
            <fieldset data-inline>
              <legend>{t('分辨率')}</legend>
              {SIDES.map(({ value, label }) => (
                <label key={value}>
                  <input type="radio" name="side" checked={value === side} onChange={() => setSide(value)} />
                  <span>{label}</span>
                </label>
              ))}
            </fieldset>
          )}
          <FilmLength />
        </div>
      )}
    </Dialog>
  );
}

function FilmLength() {
  const { commands } = useStudio();
  const t = useTranslate();
  const film = useView((view) => view.film);
  // Sound is measured against the end of the pictures. If they end at 10 and two sounds at 12 and
  // 15, the note says 5 seconds. The longest is looked for only where there are sounds, since the
  // maximum of none would be minus infinity.
  const end = picturesEnd(film);
  const sounds = soundsBehind(film, end);
  const black = blackTime(film);
  return (
    <>
      {black > 0 && (
        <p>
          {t('视频里有 {time} 的黑场。', { time: shortTime(black, true) })}{' '}
          <Button size="s" onClick={commands.joinPictures}>
            {t('合上空隙')}
          </Button>
        </p>
      )}
      {sounds.length > 0 && (
        <p>
          {t('画面结束后，声音还有 {time}。', {
            time: shortTime(Math.max(...sounds.map(endOf)) - end, true),
          })}{' '}
          <Button size="s" onClick={commands.endWithPictures}>
            {t('随画面结束')}
          </Button>
        </p>
      )}
      <p>
        {t('时长 {time}。做好后放在画布上，剪辑台节点的旁边。', { time: shortTime(lengthOf(film), true) })}
      </p>
    </>
  );
}

function ExportProgress() {
  const { exporting } = useStudio();
  const t = useTranslate();
  // The store may be empty; then neither value is there, and it looks like an export that has just
  // begun.
  const { end, done } = useStore(exporting) ?? {};
  if (end?.ok === false) {
    return (
      <p role="alert" className="ui-error">
        {t('没有导出：{reason}', { reason: end.error })}
      </p>
    );
  }
  // Until progress is known the bar gets no value at all, rather than 0. After that it gets whole
  // percent: 0.426 becomes 43.
  return (
    <div className="film-export-progress">
      {!end && (
        <TaskProgressBar label="导出进度" {...(done !== undefined && { value: Math.round(done * 100) })} />
      )}
      <p role="status">
        {t(end ? '已导出，放在画布上，剪辑台节点的旁边。' : '正在导出…可以继续剪辑，导出的是现在的样子。')}
      </p>
    </div>
  );
}
