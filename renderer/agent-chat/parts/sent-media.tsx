import type { SentMedium } from '../../agent/methods/agent-method.ts';
import { AssetRowThumbnail } from '../../canvas-view/assets/asset-row-thumbnail.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import './sent-media.css';

/** What a paid service would get to see or hear: its user knows it by its looks, whatever it is called. */
export function SentMedia({
  sent,
  text = '',
  projectId,
}: {
  sent: readonly SentMedium[];
  text?: string | undefined;
  projectId: string;
}) {
  const t = useTranslate();
  if (sent.length === 0 && text === '') return null;
  return (
    <>
      <p className="chat-approval-hint">{t('一起发送给它：')}</p>
      {text && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled by keys, too
        <p className="chat-sent-text" tabIndex={0} dir="auto">
          {text}
        </p>
      )}
      {sent.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled by keys, too
        <ul className="chat-sent-media" tabIndex={0}>
          {sent.map((medium) => (
            <li key={medium.assetId}>
              <AssetRowThumbnail row={medium} projectId={projectId} />
              {medium.title}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
