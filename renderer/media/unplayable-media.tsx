import { type SyntheticEvent, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';

/** Many a file can be kept, but not shown: its player says so only when it tries. */
export function useUnplayable(url: string | undefined) {
  const [refused, setRefused] = useState<string>();
  const refuse = () => setRefused(url);
  return {
    isUnplayable: url !== undefined && refused === url,
    refuse,
    onError({ currentTarget }: SyntheticEvent<HTMLImageElement | HTMLMediaElement>) {
      // A connection that broke off says nothing about the file.
      const isCutOff = 'error' in currentTarget && currentTarget.error?.code === MediaError.MEDIA_ERR_NETWORK;
      if (!isCutOff) refuse();
    },
  };
}

export function UnplayableMedia({ kind }: { kind: 'image' | 'video' | 'audio' }) {
  const t = useTranslate();
  return (
    <p className="media-card-notice" role="status">
      {t(kind === 'image' ? '文件暂时无法播放或显示，请检查原文件' : '此格式无法在这里播放，可下载后查看。')}
    </p>
  );
}
