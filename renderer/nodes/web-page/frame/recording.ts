// Records up to ten seconds of a canvas or a video of a saved page.
import { MAX_MEDIA_ADDRESS } from '../frame-messages.ts';
import { type FrameContext, identify, pageTitle } from './frame-context.ts';

type Recordable = (HTMLCanvasElement | HTMLVideoElement) & { captureStream(rate?: number): MediaStream };

export interface RecordingControl {
  start(): void;
  stop(): void;
  /** Nothing of it is kept. */
  cancel(): void;
}

interface Capture {
  stream: MediaStream;
  release(): void;
}

const LONGEST_MS = 10_000;
const SLICE_MS = 250;
const VIDEO_RATE = 512_000;
/**
 * At VIDEO_RATE, ten seconds of picture come to about 640,000 bytes, so this leaves room for sound
 * and for an encoder that overshoots.
 */
const MAX_BYTES = 1_200_000;
const MAX_PIXELS = 8_000_000;
const FRAME_RATE = 24;
const TYPES = ['video/webm;codecs=vp8', 'video/webm;codecs=vp9', 'video/webm'];
const CANVAS_SIZE = '画面尺寸为空或过大，请降低网页画面尺寸后再录制。';

/**
 * Narrows the type as well, so captureStream can be called without a cast after this check.
 */
export function canBeRecorded(element: Element): element is Recordable {
  const isDrawn = element instanceof HTMLCanvasElement || element instanceof HTMLVideoElement;
  return isDrawn && typeof MediaRecorder === 'function' && 'captureStream' in element;
}

export function createRecording(frame: FrameContext): RecordingControl {
  let running: { recorder: MediaRecorder; isCancelled: boolean } | null = null;

  // Only asks the recorder to stop; the clean-up and the result follow in onstop. A cancel that
  // arrives between the two still counts, and a later plain stop can't undo it.
  function end(isCancelled = false): void {
    if (!running) return;
    running.isCancelled ||= isCancelled;
    if (running.recorder.state !== 'inactive') running.recorder.stop();
  }

  function begin(element: Recordable): void {
    const capture = captureOf(element, () => {
      frame.fail('网页画面无法读取，录制已取消。');
      end(true);
    });
    try {
      record(element, capture);
    } catch (error) {
      // Once record has thrown, no onstop will come to release the capture, so its tracks and the
      // copying of frames are ended here.
      capture.release();
      throw error;
    }
  }

  function record(element: Recordable, { stream, release }: Capture): void {
    if (stream.getVideoTracks().length === 0) throw new Error('所选视频还没有可录制的画面。');
    const mimeType = TYPES.find((type) => MediaRecorder.isTypeSupported(type));
    if (!mimeType) throw new Error('这个浏览器没有可用的 WebM 录制编码。');
    const hasAudio = stream.getAudioTracks().length > 0;
    const recorder = new MediaRecorder(stream, { mimeType, videoBitsPerSecond: VIDEO_RATE });
    const recording = { recorder, isCancelled: false };
    const chunks: Blob[] = [];
    let size = 0;
    recorder.ondataavailable = ({ data }) => {
      chunks.push(data);
      size += data.size;
      // This ends the recording but doesn't trim it: the total is already over the limit, so offer
      // refuses the file.
      if (size > MAX_BYTES) end();
    };
    recorder.onerror = () => {
      frame.fail('网页录制失败，没有生成视频素材。');
      end(true);
    };
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Every ending of a started recording comes through here: stop, cancel, the time limit, the
    // size limit and errors. Releasing and clearing running here makes room for the next start.
    recorder.onstop = () => {
      clearTimeout(timer);
      release();
      running = null;
      // A frame that has become read-only during the recording gives no candidate either.
      const isCancelled = recording.isCancelled || frame.readOnly;
      const stopped = hasAudio ? '录制已停止。' : '录制已停止，仅画面、无音轨。';
      tell(false, hasAudio, isCancelled ? '录制已取消。' : stopped);
      if (!isCancelled) void offer(element, new Blob(chunks, { type: mimeType }), hasAudio);
    };
    recorder.start(SLICE_MS);
    // Not before: one that never began would end the next one.
    timer = setTimeout(end, LONGEST_MS);
    // Set only after recorder.start has succeeded; otherwise a failed start would block later
    // ones.
    running = recording;
    tell(true, hasAudio, hasAudio ? '录制中，最长 10 秒。' : '录制中，最长 10 秒，仅画面、无音轨。');
  }

  const tell = (active: boolean, hasAudio: boolean, message: string) =>
    frame.tell({ type: 'recording', recording: { active, hasAudio, message } });

  async function offer(element: Recordable, file: Blob, hasAudio: boolean): Promise<void> {
    if (file.size === 0 || file.size > MAX_BYTES) {
      return frame.fail('录制结果为空或超过大小限制，请缩短录制时间。');
    }
    const dataUrl = await addressOf(file).catch(() => '');
    if (dataUrl === '') return frame.fail('录制结果无法读取，未生成视频素材。');
    // Base64 makes four characters of three bytes: 1,200,000 bytes become 1,600,000 characters and
    // a prefix. The address therefore has a limit of its own.
    if (dataUrl.length > MAX_MEDIA_ADDRESS) return frame.fail('录制结果过大，未生成视频素材。');
    const title = `${pageTitle('网页')} · ${hasAudio ? '录制' : '画面录制（无音轨）'}`;
    const { sourceUrl } = frame.config;
    const candidate = {
      ...identify(element),
      kind: 'video' as const,
      dataUrl,
      mimeType: file.type,
      title,
      sourceUrl,
    };
    frame.tell({ type: 'candidate', candidate });
  }

  return {
    start() {
      const { selected, readOnly } = frame;
      if (readOnly || running || !selected) return;
      if (!canBeRecorded(selected)) return frame.fail('这个浏览器或所选元素不支持画面录制。');
      try {
        begin(selected);
      } catch (error) {
        const message = error instanceof Error ? error.message : '';
        // Messages thrown in this code begin with a Chinese character and are shown as they are.
        // Others, such as a browser's English ones, give way to a general sentence.
        frame.fail(/^[\u4e00-\u9fff]/.test(message) ? message : '无法开始录制，网页可能限制了画面捕获。');
      }
    },
    stop: () => end(),
    cancel: () => end(true),
  };
}

function captureOf(element: Recordable, onUnreadable: () => void): Capture {
  const copy = element instanceof HTMLCanvasElement ? copiedCanvas(element, onUnreadable) : undefined;
  const stream = copy?.stream ?? element.captureStream();
  // A video that plays silently is recorded silently. With its audio tracks removed, record finds
  // none and reports a recording without sound.
  if (element instanceof HTMLVideoElement && (element.muted || element.volume === 0)) {
    for (const track of stream.getAudioTracks()) {
      track.stop();
      stream.removeTrack(track);
    }
  }
  return {
    stream,
    release() {
      copy?.release();
      for (const track of stream.getTracks()) track.stop();
    },
  };
}

/** The page may draw on its canvas as it likes; a copy changes at an even pace. */
function copiedCanvas(source: HTMLCanvasElement, onUnreadable: () => void): Capture {
  const { width, height } = source;
  // The limit itself still passes: 4000 by 2000 is 8,000,000 pixels. An empty canvas must stop
  // here, since drawImage throws for a source without width or height.
  if (width * height === 0 || width * height > MAX_PIXELS) throw new Error(CANVAS_SIZE);
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('当前浏览器无法读取所选画面。');
  context.drawImage(source, 0, 0);
  // Fails for a canvas that holds pictures of other sites.
  context.getImageData(0, 0, 1, 1);
  let last = 0;
  let request = requestAnimationFrame(copyFrame);
  function copyFrame(time: number): void {
    // The next frame is requested before drawing, so that the catch below has a request to cancel.
    request = requestAnimationFrame(copyFrame);
    // 1000 / 24 is about 41.7 ms. On a 60 Hz screen two frames take 33.3 ms and three take 50, so
    // about 20 copies are made each second.
    if (time - last < 1000 / FRAME_RATE) return;
    last = time;
    try {
      context!.drawImage(source, 0, 0);
    } catch {
      cancelAnimationFrame(request);
      onUnreadable();
    }
  }
  return { stream: canvas.captureStream(FRAME_RATE), release: () => cancelAnimationFrame(request) };
}

function addressOf(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}
