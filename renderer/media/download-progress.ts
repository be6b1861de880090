/**
 * Describes the stages of an import from a download, with a label for each, and works out the
 * percentage.
 */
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
  // Rounded down, so 999 of 1000 bytes are 99; more bytes than announced stay at 100.
  return Math.min(100, Math.floor((receivedBytes / totalBytes) * 100));
}
