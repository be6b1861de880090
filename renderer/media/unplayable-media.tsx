import { type ReactNode, type SyntheticEvent, useRef, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';

const PAUSE_MS = 500;
const ATTEMPTS = 5;

/**
 * Many a file can be kept, but not shown: its player says so only when it tries. An address that can't be read any more says
 * nothing about the file, since the server may have been started anew: `retry` asks for another one.
 */
export function useUnplayable(url: string | undefined, retry?: () => void) {
  const [refused, setRefused] = useState<string>();
  const attempts = useRef(0);
  const refuse = () => setRefused(url);

  async function check(isCutOff: boolean): Promise<void> {
    if (url === undefined) return;
    const isThere = !isCutOff && (await isReadable(url));
    if (isThere || !retry || attempts.current >= ATTEMPTS) {
      if (!isCutOff) refuse();
      return;
    }
    attempts.current += 1;
    setTimeout(retry, PAUSE_MS);
  }
  return {
    isUnplayable: url !== undefined && refused === url,
    refuse,
    onError: ({ currentTarget }: SyntheticEvent<HTMLImageElement | HTMLMediaElement>) =>
      void check('error' in currentTarget && currentTarget.error?.code === MediaError.MEDIA_ERR_NETWORK),
  };
}

const isReadable = (url: string): Promise<boolean> =>
  fetch(url, { headers: { Range: 'bytes=0-0' } }).then(
    async (answer) => {
      await answer.body?.cancel();
      return answer.ok;
    },
    () => false,
  );

interface UnplayableMediaProps {
  kind: 'image' | 'video' | 'audio';
  /** What can be done about it. */
  children?: ReactNode;
}

export function UnplayableMedia({ kind, children }: UnplayableMediaProps) {
  const t = useTranslate();
  return (
    <div className="media-card-notice">
      <p role="status">
        {t(
          kind === 'image' ? '文件暂时无法播放或显示，请检查原文件' : '此格式无法在这里播放，可下载后查看。',
        )}
      </p>
      {children}
    </div>
  );
}
