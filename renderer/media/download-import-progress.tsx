/*
 * Shows how far a download and the import after it have come, as a line of text and a bar. The
 * stage picks the label, and bytes are named only while downloading.
 */
import { formatByteCount } from '../../config/contracts/values/byte-count.ts';
import { useTranslate } from '../i18n/language.tsx';
import { TaskProgressBar } from '../ui/controls/task-progress-bar.tsx';
import { type DownloadProgress, downloadPercent, STAGE_LABELS } from './download-progress.ts';
import './download-import-progress.css';

const AT_START: DownloadProgress = { stage: 'preparing', receivedBytes: 0 };

export function DownloadImportProgress({ progress = AT_START }: { progress?: DownloadProgress }) {
  const t = useTranslate();
  const { stage, file, receivedBytes, totalBytes } = progress;
  // Undefined unless a download of known size is running, the same condition under which the line
  // below names a percentage.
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
