/*
 * Starts the page: it installs the listeners for the whole window, creates the React root and
 * draws either the mobile remote application or the desktop one, depending on the location. The
 * desktop path waits for the backend, the application module and, for a limited time, names and
 * fonts. An error on the way to either draws PageFailure into the same root. Voices and the
 * tracking of writing start without being awaited, so they do not hold up the first drawing.
 */
import { createRoot } from 'react-dom/client';
import { type AnswersAhead, askAhead } from '../backend/asked-ahead.ts';
import { isMobileRemoteLocation } from '../backend/bridge-session.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { ensureLocalBackend } from '../backend/offered-backend.ts';
import { registerNimbraPromptRewriter } from '../media-generation/nimbra/prompt-preparation.ts';
import { firstProject } from '../shell/projects/last-project.ts';
import { typedTexts } from '../ui/controls/typed-texts.ts';
import { keepPressesSteady } from '../ui/surfaces/steady-press.ts';
import { installTooltipListeners } from '../ui/surfaces/tooltip.ts';
import { PageBoundary, PageFailure } from './page-boundary.tsx';

void bootRenderer();

/** The entry of every window: its backend and its application load side by side, and it shows when both are there. */
async function bootRenderer(): Promise<void> {
  installTooltipListeners();
  keepPressesSteady(window);
  typedTexts.follow(document);
  const root = createRoot(document.getElementById('root')!);
  try {
    if (isMobileRemoteLocation(location)) {
      const [{ MobileRemoteApp }] = await Promise.all([
        import('../mobile/mobile-remote-app.tsx'),
        ensureLocalBackend(true),
      ]);
      root.render(
        <PageBoundary>
          <MobileRemoteApp />
        </PageBoundary>,
      );
      return;
    }
    // Its questions leave before the application takes the processor.
    const [{ backend, names }, { App }] = await Promise.all([prepareBackend(), import('../shell/app.tsx')]);
    // Registered before the first drawing, while the module that does the rewriting is loaded when
    // a request comes.
    registerNimbraPromptRewriter(async (request) => {
      const { rewritePrompt } = await import('../generation/rewrite-prompt.ts');
      return rewritePrompt(request);
    });
    await frameIsReady(names);
    void readVoices();
    root.render(
      <PageBoundary>
        <App backend={backend} />
      </PageBoundary>,
    );
  } catch (error) {
    console.error('[startup] the application did not load', error);
    root.render(<PageFailure />);
  } finally {
    // Being in the finally block, this also runs after the early return of the mobile path and
    // after a failed start.
    void followWriting();
  }
}

/**
 * The order matters: getLocalBackend is called once ensureLocalBackend has finished, and the early
 * questions go to the backend it returns.
 */
async function prepareBackend(): Promise<AnswersAhead> {
  await ensureLocalBackend();
  return askAhead(getLocalBackend(), firstProject(window));
}

const FRAME_PATIENCE_MS = 2000;

/** With its names and letters: what came later would push the rest of the frame about. */
function frameIsReady(names: Promise<unknown>): Promise<unknown> {
  const letters = ['400', '600'].map((weight) => document.fonts.load(`${weight} 13px "Noto Sans SC"`));
  const late = new Promise((resolve) => setTimeout(resolve, FRAME_PATIENCE_MS));
  // allSettled does not reject, so a failed font or name request cannot lead to the failure page.
  // Whatever is still pending after 2000 ms is no longer waited for.
  return Promise.race([Promise.allSettled([names, ...letters]), late]);
}

/** Nobody writes before the page stands. */
async function followWriting(): Promise<void> {
  const { followUserWriting } = await import('../chat/user-writing.ts');
  followUserWriting(window);
}

/** Nobody waits for them. */
async function readVoices(): Promise<void> {
  if (!getLocalBackend().offers('voiceLibraryList')) return;
  try {
    const { refreshVoiceLibrary } = await import('../voices/library/voice-library.ts');
    await refreshVoiceLibrary({ prepareExisting: true });
  } catch (error) {
    console.warn('音色库初始化失败', error);
  }
}
