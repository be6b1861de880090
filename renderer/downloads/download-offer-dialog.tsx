/*
 * Asks the backend for an offer whenever the dialog opens, and shows its files, licences, folder
 * and any lack of space. Agreeing hands the id to the downloads store, which does the fetching.
 * Asking and starting share one attempt, so its busy flag and problem can belong to either;
 * whether an offer is there tells them apart.
 */
import { useEffect, useState } from 'react';
import type { DownloadOffer, License } from '../../config/contracts/downloads/download-offer.ts';
import { formatByteCount } from '../../config/contracts/values/byte-count.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import { Button } from '../ui/controls/button.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';
import { useAttempt } from '../ui/controls/use-attempt.ts';
import { Dialog } from '../ui/surfaces/dialog.tsx';
import { OPEN_SETTINGS_EVENT, SaidText } from '../ui/text/said-text.tsx';
import { currentDownloads } from './use-downloads.ts';
import './downloads.css';

/**
 * Sentences for licences that restrict use; those without a limit are only named beside their
 * file. The Record type demands a text for each kind of limit.
 */
const LIMITS: Readonly<Record<NonNullable<License['limit']>, string>> = {
  'non-commercial': '{name}：不可用于商业用途。',
  revenue: '{name}：收入较高的公司需要另行取得许可。',
  region: '{name}：在部分国家和地区不可使用。',
};

/** What would be fetched, how much it is and under which licences. Nothing comes before the person agrees. */
export function DownloadOfferDialog({
  id,
  open,
  onClose,
}: {
  id: string;
  open: boolean;
  onClose: () => void;
}) {
  const t = useTranslate();
  const [offer, setOffer] = useState<DownloadOffer>();
  // Busy while asking as well as while starting. The primary button therefore shows it only once
  // an offer is there; until then the spinner does.
  const { isBusy, problem, attempt } = useAttempt();
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked anew whenever it opens
  useEffect(() => {
    if (!open) return;
    // The former offer goes first, so that nobody can agree to it while the new answer is on its
    // way. Its absence also disables the button.
    setOffer(undefined);
    void attempt(async () => setOffer(await getLocalBackend().downloadOffer({ id })));
  }, [open, id]);
  // Its notice may lead there, and the offer is another one afterwards.
  useEffect(() => {
    if (!open) return undefined;
    // The caller may pass a new onClose at each render; the cleanup takes the former one off, so
    // only one listener stands at a time.
    window.addEventListener(OPEN_SETTINGS_EVENT, onClose);
    return () => window.removeEventListener(OPEN_SETTINGS_EVENT, onClose);
  }, [open, onClose]);
  const agree = async () => {
    // The dialog closes only when attempt returns a truthy result. Otherwise it stays open, with
    // room for the problem below the offer.
    if (await attempt(() => currentDownloads()?.start(id))) onClose();
  };
  const licenses = distinctLicenses(offer);
  // Presence decides, not size: even 0 would count as lacking. It blocks agreeing, and the amount
  // is shown as an alert.
  const isLacking = offer?.lackingBytes !== undefined;
  return (
    <Dialog
      open={open}
      title={offer ? t('下载“{label}”', { label: t(offer.label) }) : '下载'}
      onClose={onClose}
      actionId="download.dialog"
      footer={
        <>
          <Button onClick={onClose}>{t('取消')}</Button>
          <Button
            look="primary"
            data-initial-focus=""
            busy={isBusy && offer !== undefined}
            disabled={!offer || offer.files.length === 0 || isLacking}
            actionId="download.agree"
            onClick={() => void agree()}
          >
            {offer
              ? t('同意许可并下载 {size}', { size: formatByteCount(offer.totalBytes) })
              : t('同意许可并下载')}
          </Button>
        </>
      }
    >
      {!offer && !problem && <Spinner />}
      {offer && (
        <>
          <ul className="download-files">
            {offer.files.map(({ name, bytes, license, page }) => (
              <li key={name}>
                <span className="download-file-name">{name}</span>
                <span>{formatByteCount(bytes)}</span>
                <span>
                  {page ? (
                    <a href={page} target="_blank" rel="noreferrer">
                      {license?.name ?? t('来源')}
                    </a>
                  ) : (
                    license?.name
                  )}
                </span>
              </li>
            ))}
          </ul>
          {licenses.map(({ name, limit }) => (
            <p key={name} className="download-limit">
              {t(LIMITS[limit!], { name })}
            </p>
          ))}
          {offer.notice && (
            <p role="status">
              <SaidText said={offer.notice} section="comfyui" />
            </p>
          )}
          {offer.files.length === 0 ? (
            <p>{t('这里缺少的文件没有已知的下载地址。')}</p>
          ) : (
            <p>{t('存放到 {folder}', { folder: offer.folder })}</p>
          )}
          {isLacking && (
            <p role="alert">
              {t('磁盘空间不足，还需要 {room}。', { room: formatByteCount(offer.lackingBytes!) })}
            </p>
          )}
        </>
      )}
      {problem && <p role="alert">{t(problem)}</p>}
    </Dialog>
  );
}

/**
 * One entry for each name, in order of first appearance: files under limited licences A, B and A
 * give A and B. Of two with the same name the later object stays. Licences without a limit are
 * dropped here, which is why the dialog may look up the sentence with limit! and needs no check.
 * Without an offer the list is empty.
 */
function distinctLicenses(offer: DownloadOffer | undefined): License[] {
  const limited = (offer?.files ?? []).flatMap(({ license }) => (license?.limit ? [license] : []));
  return [...new Map(limited.map((license) => [license.name, license])).values()];
}
