/*
 * Shows a missing item either as a button that opens its offer or as a line with progress and
 * controls, depending on its entry in the shared list of downloads. Clicks go to the downloads
 * store, and its next reading changes what is drawn; no copy of a download is kept here. A problem
 * told elsewhere can lead to the same control, if a download is known for it.
 */
import { Download as Arrow, Pause, Play, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { Download } from '../../config/contracts/downloads/download-offer.ts';
import type { Said } from '../../config/contracts/messages/said.ts';
import { formatByteCount } from '../../config/contracts/values/byte-count.ts';
import { useTranslate } from '../i18n/language.tsx';
import { Button } from '../ui/controls/button.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { TaskProgressBar } from '../ui/controls/task-progress-bar.tsx';
import { useAttempt } from '../ui/controls/use-attempt.ts';
import { DownloadOfferDialog } from './download-offer-dialog.tsx';
import { isUnderWay } from './downloads-store.ts';
import { currentDownloads, downloadFor, useDownloads } from './use-downloads.ts';
import './downloads.css';

export interface DownloadControlProps {
  /** What is missing: "model:z-image-turbo". */
  id: string;
  /** As far as it is known before anybody asks. */
  bytes?: number;
  disabled?: boolean;
}

/** The way to something that is missing: the offer, then how far it has come, with a stop. */
export function DownloadControl({ id, bytes, disabled = false }: DownloadControlProps) {
  const t = useTranslate();
  // The dialog stands beside both branches, so it stays mounted when a start replaces the button
  // by the line, and can still close itself.
  const [isOpen, setOpen] = useState(false);
  // No entry and a finished one both lead to the button, so something that was fetched and is
  // missing again can be offered anew. Waiting, running, stopped and failed entries get the line.
  const download = useDownloads().find((each) => each.id === id);
  // Stands below the hooks, which have to run in the same order at each render.
  if (!currentDownloads()) return null;
  return (
    <>
      {download && download.state !== 'done' ? (
        <DownloadLine download={download} />
      ) : (
        <Button
          size="s"
          icon={Arrow}
          disabled={disabled}
          actionId="download.offer"
          aria-haspopup="dialog"
          onClick={() => setOpen(true)}
        >
          {bytes ? t('下载（{size}）…', { size: formatByteCount(bytes) }) : t('下载…')}
        </Button>
      )}
      <DownloadOfferDialog id={id} open={isOpen} onClose={() => setOpen(false)} />
    </>
  );
}

/** Stands beside a problem; there is something where a download would solve it. */
export function DownloadAgainst({ problem }: { problem: Said | null }) {
  const id = downloadFor(problem);
  return id === undefined ? null : <DownloadControl id={id} />;
}

/**
 * The Record type demands a text for each state, so a new state doesn't compile until it has one.
 */
const STATES: Readonly<Record<Download['state'], string>> = {
  waiting: '等待前一个下载完成',
  running: '正在下载',
  stopped: '下载已停止',
  failed: '下载未完成',
  done: '已下载',
};

/**
 * The bar gets no value while the total is 0, since no share can be computed. Otherwise 50 of 200
 * bytes give 25, and more bytes than announced stay at 100.
 */
export function DownloadLine({ download }: { download: Download }) {
  const t = useTranslate();
  const { isBusy, problem, attempt } = useAttempt();
  const { id, state, file, receivedBytes, totalBytes } = download;
  // Waiting counts as under way, so a queued download can be stopped too. Otherwise it can be
  // resumed or discarded, and a problem is announced as an alert instead of a status.
  const runs = isUnderWay(download);
  // A problem with the last click goes before the one the download itself carries.
  const said = problem ?? download.problem;
  const change = (what: 'start' | 'stop' | 'discard') => void attempt(() => currentDownloads()?.[what](id));
  return (
    <div className="download-line">
      <div className="download-line-head">
        <span role="status" title={file}>
          {t(STATES[state])}
        </span>
        <span className="download-line-size">
          {formatByteCount(receivedBytes)} / {formatByteCount(totalBytes)}
        </span>
        {runs ? (
          <Button size="s" icon={Pause} busy={isBusy} actionId="download.stop" onClick={() => change('stop')}>
            {t('停止')}
          </Button>
        ) : (
          <>
            <Button
              size="s"
              icon={Play}
              busy={isBusy}
              actionId="download.go-on"
              onClick={() => change('start')}
            >
              {t('继续')}
            </Button>
            <IconButton
              icon={Trash2}
              label="放弃下载，删除未完成的文件"
              disabled={isBusy}
              actionId="download.discard"
              onClick={() => change('discard')}
            />
          </>
        )}
      </div>
      <TaskProgressBar
        label="下载进度"
        value={totalBytes > 0 ? Math.min(100, (receivedBytes / totalBytes) * 100) : undefined}
      />
      {said && <p role={runs ? 'status' : 'alert'}>{t(said)}</p>}
    </div>
  );
}
