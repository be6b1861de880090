// Takes a picture of the selected element: of a canvas or a video as it is, of anything else as it is drawn.
import { MAX_MEDIA_ADDRESS } from '../frame-messages.ts';
import { type FrameContext, firstText, identify, pageTitle, type StyledElement } from './frame-context.ts';

const UNREADABLE = '网页画面受到跨域限制或无法读取，未生成截帧。';
const READY_FRAME = 2;
const LABEL_LENGTH = 60;

/**
 * Failures end as a message to the card and not as a rejection, so callers can let the promise go.
 */
export async function captureSelected(frame: FrameContext): Promise<void> {
  const { selected } = frame;
  if (frame.readOnly || !selected) return;
  try {
    const picture = await pictureOf(frame, selected);
    // Drawing takes time. If the selection or the mode has changed since, the picture is dropped
    // without a word.
    if (!picture || frame.readOnly || frame.selected !== selected) return;
    if (picture.dataUrl.length > MAX_MEDIA_ADDRESS) {
      return frame.fail('截帧结果过大，请降低网页画面尺寸后重试。');
    }
    const { sourceUrl } = frame.config;
    const candidate = {
      ...identify(selected),
      kind: 'image' as const,
      mimeType: 'image/png',
      sourceUrl,
      ...picture,
    };
    frame.tell({ type: 'candidate', candidate });
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    // Errors thrown by this program start with a Chinese character and are shown as they are. The
    // browser's own, such as the one for a canvas with pictures from elsewhere, give way to the
    // general text.
    frame.fail(/^[\u4e00-\u9fff]/.test(message) ? message : UNREADABLE);
  }
}

async function pictureOf(frame: FrameContext, element: StyledElement) {
  const title = `${pageTitle('网页')} · 截帧`;
  if (element instanceof HTMLCanvasElement) return { dataUrl: element.toDataURL('image/png'), title };
  if (element instanceof HTMLVideoElement) return { dataUrl: videoFrame(element), title };
  // Cut short, as a large element may hold the text of half the page.
  const said = element.textContent?.trim().slice(0, LABEL_LENGTH);
  const label = firstText(element.getAttribute('aria-label'), said, pageTitle('网页'));
  return {
    dataUrl: await frame.renderElementImage(element, frame.readPicture),
    title: `${label} · 元素图像`,
  };
}

/**
 * Drawn at the video's own resolution, not at the size it has on the page.
 */
function videoFrame(video: HTMLVideoElement): string {
  const { videoWidth: width, videoHeight: height, readyState } = video;
  // Before its metadata has loaded a video reports a size of 0, and a canvas of that size holds no
  // picture.
  if (width === 0 || height === 0 || readyState < READY_FRAME)
    throw new Error('视频画面尚未就绪，无法截帧。');
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  canvas.getContext('2d')!.drawImage(video, 0, 0, width, height);
  return canvas.toDataURL('image/png');
}
