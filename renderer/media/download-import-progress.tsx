import { useTranslate } from '../i18n/language.tsx';
import {
  type DownloadProgress,
  downloadPercent,
  formatByteCount,
  STAGE_LABELS,
} from './download-progress.ts';
import './download-import-progress.css';

const AT_START: DownloadProgress = { stage: 'preparing', receivedBytes: 0 };

export function DownloadImportProgress({ progress = AT_START }: { progress?: DownloadProgress }) {
  const t = useTranslate();
  const { stage, file, receivedBytes, totalBytes } = progress;
  const percent = downloadPercent(progress);
  const isDownloading = stage === 'downloading';
  return (
    <div className="download-progress">
      <p className="download-progress-line" title={file}>
        <span role="status">{t(STAGE_LABELS[stage])}</span>
        {file && ` · ${file}`}
        {isDownloading && ` · ${formatByteCount(receivedBytes)}`}
        {isDownloading && totalBytes ? ` / ${formatByteCount(totalBytes)} · ${percent}%` : ''}
      </p>
      <TaskProgressBar label={isDownloading ? '下载进度' : '导入进度'} value={percent} />
    </div>
  );
}

/** Without a value the bar says that work goes on, not how far. */
export function TaskProgressBar({ label, value }: { label: string; value?: number }) {
  const t = useTranslate();
  return <progress className="task-progress" aria-label={t(label)} max={100} value={value} />;
}
