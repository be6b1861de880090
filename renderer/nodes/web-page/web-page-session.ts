// A saved page while its card shows it: the frame that it runs in, what the frame says, and what is done with it.
import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { MAX_WEB_PAGE_BYTES } from '../../../config/contracts/web-page.ts';
import { createAgreements } from '../../media/agreements.ts';
import { watchDrawing } from '../../media/held-drawing.ts';
import { letRun, mayRun } from '../../media/running-pages.ts';
import { watchKeyboard } from '../../media/taken-keyboard.ts';
import { createTextFile } from '../../media/text-files/text-file.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { pause } from '../../persistence/pause.ts';
import type {
  WebPageAdjustment,
  WebPageCandidate,
  WebPageFrameMessage,
  WebPageFrameSelection,
  WebPageHistory,
  WebPageHostMessage,
  WebPageMode,
  WebPageRecording,
} from './frame-messages.ts';
import { validateWebPageFrameMessage } from './frame-messages.ts';
import { createMessageReader } from './message-reader.ts';
import { withAdjustments } from './page-adjustments.ts';

export interface WebPageSessionState {
  frame: { url: string; channel: string } | null;
  mode: WebPageMode;
  readOnly: boolean;
  /** An agent has written it, and nobody has let it run. */
  isStill: boolean;
  selection: WebPageFrameSelection | null;
  history: WebPageHistory;
  recording: WebPageRecording;
  candidate: WebPageCandidate | null;
  isExtracting: boolean;
  /** What went wrong with the candidate. */
  extractionFailure: unknown;
  /** A failure, or a text of the frame. */
  failure: unknown;
}

export interface SavedPage {
  projectId: string;
  canvasId: string;
  nodeId: string;
  assetId: string;
}

export interface WebPageSessionHost {
  page: SavedPage;
  backend: Pick<
    LocalBackend,
    | 'projectFileContentRead'
    | 'projectFileContentWrite'
    | 'webPagePrepareFrame'
    | 'webPageReleaseFrame'
    | 'webPagePicture'
    | 'webPagePrepareSelection'
    | 'webPageExtractSelection'
    | 'webPageCancelSelection'
  >;
  writeInStore: CanvasEditing['writeInStore'];
  /**
   * The document for the frame. With a nonce it stands still, and whether that is seen; and by which address it goes. `sha256` is of the
   * file as it was read.
   */
  buildDocument(
    html: string,
    channel: string,
    sha256: string,
  ): Promise<{ document: { html: string; nonce?: string }; isStill: boolean; sourceUrl: string }>;
}

export type WebPageSession = ReturnType<typeof createWebPageSession>;

const NOTHING_DONE: WebPageHistory = { canUndo: false, canRedo: false };
const NOT_RECORDING: WebPageRecording = { active: false, hasAudio: false, message: '' };
const CHANGES: ReadonlySet<string> = new Set(['set-style', 'reset-style', 'undo', 'redo']);
const MAX_PICTURES = 500;
const BUSY = '网页占用过多资源，已停止运行。';
/** Those that were stopped for it. They would hold up the workspace at each start. */
const busyPages = createAgreements('fabrio.busy-pages');
const FRAME_ATTEMPTS = 30;
const FRAME_WAIT_MS = 1000;
const UNTOUCHED = {
  selection: null,
  history: NOTHING_DONE,
  recording: NOT_RECORDING,
  candidate: null,
  isExtracting: false,
  extractionFailure: null,
};

export function createWebPageSession({ page, backend, writeInStore, buildDocument }: WebPageSessionHost) {
  const { projectId, nodeId, assetId } = page;
  const state = createStore<WebPageSessionState>(() => ({
    ...UNTOUCHED,
    frame: null,
    mode: 'browse',
    readOnly: false,
    isStill: false,
    failure: null,
  }));
  let frameWindow: Window | null = null;
  let isReady = false;
  /** What the frame holds; nothing before the file is read. */
  let shown: string | null = null;
  /** What the frame was built from. */
  let source: string | null = null;
  let address = '';
  let opening = 0;
  /** That the frame has asked for. */
  let pictures = 0;
  /** The card itself asked for a picture or a recording. */
  let isAwaitingMedium = false;
  /** The user has pressed something that may change the page. */
  let isAwaitingChange = false;
  let preparedId: string | null = null;

  const read = () => backend.projectFileContentRead({ projectId, assetId });
  const file = createTextFile({
    read,
    write: (content, expectedSha256) =>
      writeInStore!((basis) =>
        backend.projectFileContentWrite({ ...basis, assetId, expectedSha256, content }),
      ),
    isReadOnly: () => state.getState().readOnly,
    failureText: failureOf,
    followsAtOnce: true,
  });
  file.state.subscribe(({ draft, message }, before) => {
    if (message !== before.message) state.setState({ failure: message });
    // Somebody else has changed the page, a step was taken back, or an unsaved page has come back.
    if (shown !== null && draft !== shown) void show();
  });

  function tell(message: WebPageHostMessage): void {
    const { frame } = state.getState();
    if (!frame || !isReady) return;
    if (message.type === 'capture-frame' || message.type === 'start-recording') isAwaitingMedium = true;
    if (CHANGES.has(message.type)) isAwaitingChange = true;
    // The frame has no origin that could be named.
    frameWindow?.postMessage({ source: 'fbo-web-host', channel: frame.channel, ...message }, '*');
  }

  function tellMode(): void {
    const { mode, readOnly, recording } = state.getState();
    // A recording goes on while its page is browsed.
    isAwaitingMedium &&= recording.active && !readOnly;
    tell({ type: 'set-mode', mode: readOnly ? 'browse' : mode, readOnly });
  }

  /** The browser knows of presses within the frame, and a page can't feign them. */
  function isPressedInAdjust(): boolean {
    return state.getState().mode === 'adjust' && navigator.userActivation.isActive;
  }

  /** The page's own scripts can say whatever ours can: only what fits what the user is doing counts. */
  function isExpected({ type }: WebPageFrameMessage): boolean {
    const { mode, readOnly } = state.getState();
    // The answer to the last press may come after the mode has changed.
    if (type === 'html-change') return !readOnly && (isAwaitingChange || isPressedInAdjust());
    if (type === 'candidate' || type === 'picture-request') {
      return !readOnly && (mode === 'extract' || isAwaitingMedium);
    }
    if (type === 'error') return !readOnly && (mode !== 'browse' || isAwaitingMedium);
    // Nobody asks for these.
    return type !== 'html-snapshot';
  }

  /** The page's scripts build it anew each time: only what the person has changed is written into its text. */
  function adjust(adjustments: readonly WebPageAdjustment[]): void {
    if (source === null) return;
    const html = withAdjustments(source, adjustments);
    if (new Blob([html]).size > MAX_WEB_PAGE_BYTES) {
      state.setState({ failure: '网页内容过大，调整结果未保存。' });
      return;
    }
    state.setState({ failure: null });
    if (mayRun(source, address)) letRun(html, address);
    shown = html;
    file.write(html);
    void file.keepUp();
  }

  async function sendPicture({ requestId, url }: { requestId: string; url: string }): Promise<void> {
    pictures += 1;
    const isRead = pictures <= MAX_PICTURES;
    const answer = isRead ? await backend.webPagePicture({ url }).catch(() => undefined) : undefined;
    tell({ type: 'picture', requestId, dataUrl: answer?.dataUrl ?? '' });
  }

  function hear(message: WebPageFrameMessage): void {
    const { frame } = state.getState();
    if (!frame || !isExpected(message)) return;
    switch (message.type) {
      case 'ready':
        // The server has room for a few documents only, and the frame has this one.
        if (!isReady) release(frame.url);
        isReady = true;
        tellMode();
        break;
      case 'interaction':
        isAwaitingChange ||= isPressedInAdjust();
        break;
      case 'html-change':
        isAwaitingChange = false;
        adjust(message.adjustments);
        break;
      case 'picture-request':
        void sendPicture(message);
        break;
      case 'history':
        state.setState({ history: message.history });
        break;
      case 'selection':
        state.setState({ selection: message.selection });
        break;
      case 'recording':
        state.setState({ recording: message.recording });
        break;
      case 'error':
        isAwaitingMedium = false;
        state.setState({ failure: message.message });
        break;
      case 'candidate':
        isAwaitingMedium = false;
        // Another one doesn't take the place of what the user is looking at.
        if (!state.getState().candidate) {
          state.setState({ candidate: message.candidate, extractionFailure: null, failure: null });
        }
    }
  }

  function stop(frame: HTMLIFrameElement, failure: string): void {
    // At once: the workspace may not come to draw anything else as long as the page runs.
    frame.src = 'about:blank';
    shown = null;
    state.setState({ ...UNTOUCHED, frame: null, failure });
  }

  function stopBusy(frame: HTMLIFrameElement): void {
    if (source !== null) busyPages.add(source);
    stop(frame, BUSY);
  }

  function release(url: string): void {
    backend.webPageReleaseFrame({ framePath: new URL(url).pathname }).catch(() => {});
  }

  async function extract(position: Point): Promise<void> {
    const { candidate, isExtracting } = state.getState();
    if (!candidate || isExtracting) return;
    state.setState({ isExtracting: true, extractionFailure: null });
    try {
      await file.settle();
      const { selector, tagName, textRange, kind, text, url, dataUrl } = candidate;
      const medium = dataUrl === undefined ? { mediaUrl: url } : { dataUrl };
      const { selectionId } = await backend.webPagePrepareSelection({
        projectId,
        canvasId: page.canvasId,
        sourceNodeId: nodeId,
        sourceAssetSha256: file.sha256(),
        kind,
        sourceElement: { selector, tagName, ...(textRange && { textRange }) },
        ...(kind === 'text' ? { text } : medium),
      });
      preparedId = selectionId;
      await writeInStore!((basis) => backend.webPageExtractSelection({ ...basis, selectionId, position }));
      preparedId = null;
      state.setState({ candidate: null });
    } catch (extractionFailure) {
      state.setState({ extractionFailure });
    } finally {
      state.setState({ isExtracting: false });
    }
  }

  /** Many pages that come into view together wait for each other. */
  async function prepareFrame(document: { html: string; nonce?: string }, turn: number): Promise<string> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return (await backend.webPagePrepareFrame(document)).url;
      } catch (error) {
        const isFull = failureOf(error).code === 'web_page_frame_queue_full';
        if (!isFull || attempt === FRAME_ATTEMPTS || turn !== opening) throw error;
        await pause(FRAME_WAIT_MS);
      }
    }
  }

  /** Leaves the earlier frame. */
  function begin(): number {
    opening += 1;
    isReady = false;
    isAwaitingMedium = false;
    isAwaitingChange = false;
    pictures = 0;
    state.setState({ ...UNTOUCHED, frame: null });
    return opening;
  }

  /** Gives the page a new frame. One that was too busy gets it only once its user wants that. */
  async function show(isWanted = true): Promise<void> {
    const turn = begin();
    shown = file.state.getState().draft;
    source = shown;
    if (busyPages.has(shown)) {
      if (!isWanted) {
        shown = null;
        state.setState({ failure: BUSY });
        return;
      }
      busyPages.remove(shown);
    }
    try {
      const channel = randomUUID();
      const { document, isStill, sourceUrl } = await buildDocument(shown, channel, file.sha256());
      if (turn === opening) address = sourceUrl;
      const url = await prepareFrame(document, turn);
      if (turn === opening) state.setState({ frame: { url, channel }, isStill });
      else release(url);
    } catch (failure) {
      if (turn === opening) state.setState({ failure });
    }
  }

  /**
   * Reads the page anew. What could not be stored stays, unless somebody else has changed the page: see `putAside`, which comes with
   * its user's own wish.
   */
  async function open(putAside?: () => void): Promise<void> {
    const turn = begin();
    shown = null;
    state.setState({ failure: null });
    // What fails is said by the file.
    await file.settle().catch(() => {});
    const isTheirs = async () => (await read().catch(() => null))?.sha256 !== file.sha256();
    if (!file.isUnsettled() || (await isTheirs())) await file.open(putAside);
    if (turn === opening && file.state.getState().isRead) await show(putAside !== undefined);
  }

  return {
    state,
    tell,
    extract,
    file,
    open,
    /** The user has it run, as it is now. */
    async run(): Promise<void> {
      if (source !== null) letRun(source, address);
      await show();
    },

    /** Listens to this one frame, as long as the card shows it. */
    connect(frame: HTMLIFrameElement, { url, channel }: { url: string; channel: string }): () => void {
      frameWindow = frame.contentWindow;
      const reader = createMessageReader();
      const listen = (event: MessageEvent) => {
        if (event.source !== frame.contentWindow || reader.isFlooded()) return;
        const message = validateWebPageFrameMessage(reader.read(event), channel);
        if (message) hear(message);
        if (reader.isFlooded()) stopBusy(frame);
      };
      window.addEventListener('message', listen);
      const leaveDrawing = watchDrawing(window, () => stopBusy(frame));
      const leaveKeyboard = watchKeyboard(frame, () =>
        stop(frame, '你在别处输入时，网页抢占了键盘，已停止运行。'),
      );
      return () => {
        leaveDrawing();
        leaveKeyboard();
        window.removeEventListener('message', listen);
        frameWindow = null;
        if (!isReady) release(url);
        isReady = false;
      };
    },

    setMode(mode: WebPageMode): void {
      state.setState({ mode, selection: null, failure: null });
      tellMode();
    },

    setReadOnly(readOnly: boolean): void {
      if (state.getState().readOnly === readOnly) return;
      state.setState({ readOnly });
      tellMode();
    },

    dismiss(): void {
      if (state.getState().isExtracting) return;
      if (preparedId) {
        const { canvasId } = page;
        backend.webPageCancelSelection({ projectId, canvasId, selectionId: preparedId }).catch(() => {});
      }
      preparedId = null;
      state.setState({ candidate: null, extractionFailure: null });
    },

    close(): void {
      opening += 1;
    },
  };
}
