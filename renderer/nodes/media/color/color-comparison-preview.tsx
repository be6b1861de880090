/*
 * Shows a medium beside its graded version. The moment of the film's shown frame goes from the
 * video's events into state, and from there, with the colour settings, into the request for the
 * exact preview. While that is pending, a quick preview working from the source element already on
 * the page fills the second frame; afterwards the finished picture does, or a line of text if
 * there is none.
 */
import { Image as ImageIcon } from 'lucide-react';
import { type SyntheticEvent, useCallback, useRef, useState } from 'react';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useMediaInspectionPreview } from '../../../media/use-inspection-preview.ts';
import { Icon } from '../../../ui/controls/icon.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import { type ColorMediaKind, colorFieldsOf } from './color-settings.ts';
import { QuickColorPreview } from './quick-color-preview.tsx';
import { quickColorSteps } from './quick-colors.ts';

export interface ColorComparisonPreviewProps {
  kind: ColorMediaKind;
  projectId: string;
  assetId: string;
  mediaUrl: string | undefined;
  settings: JsonObject;
  unavailableReason?: string;
}

/** Below this width for its height, two pictures are larger side by side than one above the other. */
const WIDEST_BESIDE = 1.5;
/** The last frame of a film begins a little before its end. */
const LAST_FRAME = 0.05;

/** The medium as it is beside what the settings make of it. */
export function ColorComparisonPreview(props: ColorComparisonPreviewProps) {
  const { kind, projectId, assetId, mediaUrl, settings, unavailableReason } = props;
  const t = useTranslate();
  // Seconds into the film; a picture stays at 0.
  const [time, setTime] = useState(0);
  const [isTall, setTall] = useState(false);
  // The handle of the last frame callback asked for, so that the next request can withdraw it.
  const waiting = useRef<number>(undefined);
  const subject = { projectId: unavailableReason ? '' : projectId, assetId, time };
  // As a string the settings compare by content: a new object with the same values in the same
  // order asks for the same preview.
  const { url, pending, error } = useMediaInspectionPreview(
    { ...subject, field: 'colorSettings', settings: JSON.stringify(colorFieldsOf(settings)) },
    '调色',
  );
  const follow = useCallback(({ currentTarget: film }: SyntheticEvent<HTMLVideoElement>) => {
    const { currentTime, duration } = film;
    // Without frame callbacks the playing time has to do, held back from the end so that a frame
    // exists there. At 4 of 4 seconds it gives 3.95; a film of 0.03 seconds gives 0, not a
    // negative time.
    if (typeof film.requestVideoFrameCallback !== 'function') {
      return setTime(Math.min(currentTime, Math.max(0, duration - LAST_FRAME)));
    }
    // Playing and seeking can both ask before a frame is shown, so the older request is withdrawn
    // and one remains. Withdrawing one that has already run does nothing.
    if (waiting.current !== undefined) film.cancelVideoFrameCallback(waiting.current);
    // `mediaTime` is the time stamp of the frame really presented, which `currentTime` need not
    // match.
    waiting.current = film.requestVideoFrameCallback((_, { mediaTime }) => setTime(mediaTime));
  }, []);
  // The type joins both elements because one ref serves the picture or the video, of which only
  // one is rendered.
  const source = useRef<HTMLImageElement & HTMLVideoElement>(null);
  const [isLoaded, setLoaded] = useState(false);
  const steps = pending && isLoaded ? quickColorSteps(settings) : undefined;
  // The order matters: a reason why there is no preview outranks a pending one, and the request to
  // choose a medium comes last.
  const state = unavailableReason || (pending ? '正在准备预览' : assetId ? '' : '请选择已保存的素材');
  return (
    <div
      className="color-comparison"
      data-tall={isTall || undefined}
      data-action-ui-id="canvas.media-color.preview"
    >
      <figure>
        <figcaption>{t('原片')}</figcaption>
        <div className="color-comparison-frame">
          {!mediaUrl ? (
            <span role="img" aria-label={t('素材预览')}>
              <Icon icon={ImageIcon} size="large" />
            </span>
          ) : kind === 'video' ? (
            // biome-ignore lint/a11y/useMediaCaption: only its colours matter here
            <video
              ref={source}
              src={mediaUrl}
              controls
              loop
              preload="metadata"
              onTimeUpdate={follow}
              onSeeked={follow}
              onLoadedMetadata={({ currentTarget: { videoWidth, videoHeight } }) =>
                setTall(videoHeight * WIDEST_BESIDE > videoWidth)
              }
              onLoadedData={() => setLoaded(true)}
            />
          ) : (
            <img
              ref={source}
              src={mediaUrl}
              alt={t('调色原图')}
              draggable={false}
              onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
                // 1000 by 800 gives 1200 > 1000 and counts as tall, so the pictures go side by
                // side; 1920 by 1080 gives 1620 and does not.
                setTall(naturalHeight * WIDEST_BESIDE > naturalWidth);
                setLoaded(true);
              }}
            />
          )}
        </div>
      </figure>
      <figure>
        <figcaption>
          {t('效果')}
          {pending && (
            <span role="status" aria-label={t('正在更新调色预览')}>
              <Spinner />
            </span>
          )}
        </figcaption>
        <div className="color-comparison-frame" data-pending={pending || undefined}>
          {steps ? (
            <QuickColorPreview source={source} moment={time} steps={steps} label={t('正在更新调色预览')} />
          ) : url ? (
            <img src={url} alt={t('实际调色效果')} draggable={false} />
          ) : (
            <p>{t(state)}</p>
          )}
        </div>
      </figure>
      {error && !unavailableReason && <p role="status">{error}</p>}
    </div>
  );
}
