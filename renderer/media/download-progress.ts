export type DownloadStage = 'preparing' | 'downloading' | 'processing' | 'verifying' | 'saving';

export interface DownloadProgress {
  stage: DownloadStage;
  file?: string;
  receivedBytes: number;
  totalBytes?: number;
}

export const STAGE_LABELS: Readonly<Record<DownloadStage, string>> = {
  preparing: '正在连接下载源',
  downloading: '正在下载',
  processing: '正在处理素材',
  verifying: '正在校验和安装',
  saving: '正在写入画布',
};

/** Only a download of known size has one. */
export function downloadPercent({ stage, receivedBytes, totalBytes }: DownloadProgress): number | undefined {
  if (stage !== 'downloading' || !totalBytes) return undefined;
  return Math.min(100, Math.floor((receivedBytes / totalBytes) * 100));
}

export function formatByteCount(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB', 'TB'];
  const power = bytes < 1 ? 0 : Math.min(units.length - 1, Math.floor(Math.log(bytes) / Math.log(1024)));
  const value = bytes / 1024 ** power;
  return `${power === 0 || value >= 100 ? Math.round(value) : value.toFixed(1)} ${units[power]}`;
}
