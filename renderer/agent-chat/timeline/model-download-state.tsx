/*
 * Polls the local backend for the state of one download and hands it to the progress view. The
 * effect belongs to params: new params end the old poll, clear the progress and begin again.
 * Params that do not parse to an object, or a backend that does not offer the status call, leave
 * the view without progress.
 */
import { useEffect, useState } from 'react';
import { isObject, parsedJson } from '../../../config/contracts/json-values.ts';
import { pollInForeground } from '../../backend/foreground-poll.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { DownloadImportProgress } from '../../media/download-import-progress.tsx';
import type { DownloadProgress } from '../../media/download-progress.ts';

/** How far a download is that the agent has started. `params` are those of its request, as text. */
export function ModelDownloadState({ params }: { params: string }) {
  const t = useTranslate();
  const [progress, setProgress] = useState<DownloadProgress>();
  useEffect(() => {
    const wanted = parsedJson(params);
    const backend = getLocalBackend();
    setProgress(undefined);
    if (!isObject(wanted) || !backend.offers('modelSourceDownloadStatus')) return;
    let isOver = false;
    const poll = pollInForeground(async () => {
      const answer = (await backend.modelSourceDownloadStatus(wanted as never)) as
        | { progress?: DownloadProgress | null }
        | undefined;
      // Nothing while its user is asked about it.
      if (!isOver) setProgress(answer?.progress ?? undefined);
      // Tells null from a missing field: { progress: null } gives true although nothing is shown
      // for it, while {} or no answer gives false.
      return answer?.progress !== undefined;
    });
    // Disposing comes with a flag because a request may still be awaited, and its late answer must
    // not overwrite the progress of the next params.
    return () => {
      isOver = true;
      poll.dispose();
    };
  }, [params]);
  return (
    <section aria-label={t('模型下载状态')}>
      <DownloadImportProgress progress={progress} />
    </section>
  );
}
