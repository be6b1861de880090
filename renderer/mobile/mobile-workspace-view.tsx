/*
 * Lays out the phone's screen around one open canvas: a header to choose the place, pages behind
 * tabs, and sheets over them. Lists, tasks and the focused card come from the workspace's store
 * and the document from the canvas store, while the page and the chooser are local state. A change
 * of canvas goes through the draft queue's `hurry` first, so that typed text has its chance to be
 * written before the workspace opens the other one. Window events reach it too: one moves the
 * place, others only raise a hint.
 */
import {
  ChevronDown,
  ListChecks,
  type LucideIcon,
  MessageCircle,
  PanelsTopLeft,
  Settings2,
} from 'lucide-react';
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { nodesById } from '../../config/canvas-model/document/document-index.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import { AgentChatPanel } from '../agent-chat/agent-chat-panel.tsx';
import { agentStreamConnectionState } from '../backend/agent-stream-connection.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { onPageLeaving } from '../backend/page-leaving.ts';
import { remoteDesktopNodeAction } from '../backend/remote-node-action.ts';
import { createCanvasEdits } from '../canvas-engine/edits/canvas-edits.ts';
import { useMediaUpload } from '../canvas-view/assets/use-media-upload.tsx';
import { usePromoteNodeAsset } from '../canvas-view/assets/use-promote-node-asset.ts';
import { type CanvasCards, CanvasCardsContext } from '../canvas-view/cards/canvas-cards.ts';
import { useCanvasStore } from '../canvas-view/use-canvas-store.ts';
import { ChatPresenceContext } from '../chat/add-to-chat.ts';
import { useTranslate } from '../i18n/language.tsx';
import { createConnectedInputIndex } from '../media/connected-input-index.ts';
import { shownProjectTitle } from '../model/project/project-title.ts';
import type { AppearanceStore } from '../settings/appearance-store.ts';
import { OPEN_GENERATION_MODELS_EVENT, OPEN_LANGUAGE_MODELS_EVENT } from '../settings/open-model-settings.ts';
import { createStageAgents } from '../shell/conversations/stage-agents.ts';
import { createPhoneCardHost } from '../shell/phone/phone-card-host.ts';
import { CANVAS_OPEN_EVENT } from '../shell/projects/canvas-directory.ts';
import { shownCanvasName } from '../shell/projects/project-names.ts';
import { useProjectModels } from '../shell/use-project-services.ts';
import { Icon } from '../ui/controls/icon.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';
import { showToast } from '../ui/notices/toasts.ts';
import { PartBoundary } from '../ui/surfaces/part-boundary.tsx';
import { OPEN_SETTINGS_EVENT } from '../ui/text/said-text.tsx';
import { isUnpaired } from './is-unpaired.ts';
import { MobileCanvasBoard } from './mobile-canvas-board.tsx';
import { MobileNodeSheet } from './mobile-node-sheet.tsx';
import { MobilePlaceSheet } from './mobile-place-sheet.tsx';
import { MobileSaveTrouble } from './mobile-save-trouble.tsx';
import { MobileSettingsView } from './mobile-settings-view.tsx';
import { MobileTaskMonitor } from './mobile-task-monitor.tsx';
import { isCancellable } from './mobile-tasks.ts';
import type { MobileWorkspace } from './mobile-workspace.ts';
import { useSerialDraftQueue } from './use-serial-draft-queue.ts';

export interface MobileWorkspaceViewProps {
  workspace: MobileWorkspace;
  appearance: AppearanceStore;
  onUnpaired: () => void;
}

type Page = 'canvas' | 'tasks' | 'agent' | 'settings';

/**
 * The order here is the order of the tabs. Each label goes through `t` when it is drawn, so the
 * entries hold untranslated text.
 */
const PAGES: readonly { page: Page; label: string; icon: LucideIcon }[] = [
  { page: 'canvas', label: '画布', icon: PanelsTopLeft },
  { page: 'tasks', label: '任务', icon: ListChecks },
  { page: 'agent', label: 'Agent', icon: MessageCircle },
  { page: 'settings', label: '设置', icon: Settings2 },
];

/** One canvas, with everything else a tap away. */
export function MobileWorkspaceView({ workspace, appearance, onUnpaired }: MobileWorkspaceViewProps) {
  const t = useTranslate();
  const [page, setPage] = useState<Page>('canvas');
  const [isChoosing, setChoosing] = useState(false);
  const { projects, canvases, tasks, focusedNodeId, isBusy, problem } = useStore(workspace.state);
  const canvas = useStore(workspace.open, (open) => open.canvas);
  const canvasId = useCanvasStore(canvas, (state) => state.canvasId);
  const status = useCanvasStore(canvas, (state) => state.status);
  // Any status but these two counts as open, so the board and the chat stay mounted when the
  // canvas moves between the others.
  const isOpen = status !== 'booting' && status !== 'unavailable';
  // Hides the global `document` for the rest of this component.
  const document = useCanvasStore(canvas, (state) => state.document);
  const locked = document.canvasLocked === true;
  const { projectId } = canvas;
  // Held here and not in the card's sheet, so that closing the card or changing the page does not
  // take the drafts along.
  const drafts = useSerialDraftQueue<string>();
  // Made once per mount. The host gets the store of the open canvas instead of the canvas itself,
  // so it can follow when another one is opened.
  const [host] = useState(() => createPhoneCardHost(workspace.open));
  const [agents] = useState(() => createStageAgents(workspace, host));
  // Depends on the canvas and its lock but not on the document, so an edit does not hand a new
  // context value to the cards.
  const cards = useMemo<CanvasCards>(() => {
    // Reads the lock at the moment of an edit, whereas `locked` below is the value of the last
    // render.
    const isLocked = () => canvas.getDocument().canvasLocked === true;
    return {
      editing: canvas,
      edits: createCanvasEdits(canvas, isLocked),
      inputs: createConnectedInputIndex(canvas.getDocument()),
      locked,
      host,
      // These three have no effect on the phone: a card that calls them gets no copy, no group and
      // no drawing.
      cloneNodes: () => {},
      groupSelection: () => {},
      createDrawing: () => '',
    };
  }, [canvas, host, locked]);
  const upload = useMediaUpload(canvas);
  // Answers whether the promotion was done. A failure ends here as a toast and `false`, so the
  // caller has no error to catch.
  usePromoteNodeAsset(async (nodeId) => {
    const command = { projectId, canvasId, nodeId, action: 'promote' as const };
    return remoteDesktopNodeAction(command).then(
      () => true,
      (error) => {
        showToast(failureOf(error), { tone: 'error' });
        return false;
      },
    );
  });
  // A page that is leaving may not live through the usual typing pause, so waiting writes are told
  // to skip it. What `onPageLeaving` returns becomes the effect's cleanup.
  useEffect(() => onPageLeaving(() => void drafts.hurry()), [drafts]);
  const isConnected = useConnection(onUnpaired);
  useDesktopSettingsHint();
  useProjectModels(canvas, canvasId, isOpen);
  useEffect(() => {
    const onOpen = (event: Event) => {
      // An event without a project stays in the current one, and one without a canvas leaves the
      // choice to the opening. No fallback is allowed here: a canvas that is gone shows as a
      // problem and is not replaced by another.
      const { projectId: wanted = projectId, canvasId: wantedCanvas } = (event as CustomEvent).detail ?? {};
      void drafts.hurry().then(() => workspace.openMobileProjectCanvas(wanted, wantedCanvas));
    };
    window.addEventListener(CANVAS_OPEN_EVENT, onOpen);
    return () => window.removeEventListener(CANVAS_OPEN_EVENT, onOpen);
  }, [workspace, projectId, drafts]);
  // The desktop shows the phone a card.
  useEffect(() => {
    // Runs when the id changes, not when the page does, so the user can go to another tab while a
    // card stays focused without being pulled back.
    if (focusedNodeId) setPage('canvas');
  }, [focusedNodeId]);

  const project = projects?.find((each) => each.projectId === projectId);
  const shownCanvas = canvases.find((each) => each.canvasId === canvasId);
  // The focused id can outlast its node, for example after a deletion on the desktop. Then no
  // sheet is drawn, though the id stays set.
  const focused = focusedNodeId ? nodesById(document).get(focusedNodeId) : undefined;
  // Counts what could still be cancelled: two running, one queued and one cancelling task give a
  // badge of 3.
  const atWork = tasks.filter(isCancellable).length;
  // The canvas page is hidden and not unmounted, so the board keeps its state while another tab is
  // shown; the other pages are mounted anew on each visit. The chat panel is keyed by project and
  // canvas, so a change of either replaces it instead of carrying its state over to other threads.
  return (
    <ChatPresenceContext value={false}>
      <header className="mobile-top">
        <button
          type="button"
          className="mobile-place"
          aria-haspopup="dialog"
          onClick={() => setChoosing(true)}
        >
          <strong>{shownProjectTitle(project?.title ?? '', t)}</strong>
          <small>{shownCanvasName(shownCanvas?.displayName ?? '', t)}</small>
          <Icon icon={ChevronDown} />
        </button>
        <span className="mobile-connection" data-connected={isConnected || undefined} role="status">
          {t(isConnected ? '在线' : '正在重新连接…')}
        </span>
      </header>
      {problem && (
        <p className="mobile-problem" role="alert">
          {t(problem)}
        </p>
      )}
      <MobileSaveTrouble canvas={canvas} />
      <main className="mobile-main">
        <PartBoundary shown={`${projectId} ${canvasId} ${page}`}>
          <div className="mobile-canvas" hidden={page !== 'canvas'}>
            {isOpen && (
              <MobileCanvasBoard cards={cards} focusedNodeId={focusedNodeId} onFocus={workspace.focus} />
            )}
            {isBusy && <Spinner />}
            {focused && page === 'canvas' && (
              <CanvasCardsContext value={cards}>
                <MobileNodeSheet
                  node={focused}
                  canvas={canvas}
                  drafts={drafts}
                  onClose={() => workspace.focus(null)}
                />
              </CanvasCardsContext>
            )}
          </div>
          {page === 'tasks' && <MobileTaskMonitor workspace={workspace} projectId={projectId} />}
          {page === 'agent' && isOpen && (
            <div className="mobile-agent">
              <AgentChatPanel key={`${projectId}:${canvasId}`} threads={agents(projectId, canvasId)} />
            </div>
          )}
          {page === 'settings' && (
            <MobileSettingsView appearance={appearance} canvas={canvas} onUnpaired={onUnpaired} />
          )}
        </PartBoundary>
      </main>
      <nav className="mobile-tabs" aria-label={t('页面')}>
        {PAGES.map(({ page: each, label, icon }) => (
          <button
            key={each}
            type="button"
            aria-current={each === page ? 'page' : undefined}
            onClick={() => setPage(each)}
          >
            <Icon icon={icon} />
            <span>{t(label)}</span>
            {each === 'tasks' && atWork > 0 && <b>{atWork}</b>}
          </button>
        ))}
      </nav>
      {upload}
      {isChoosing && (
        <MobilePlaceSheet
          projects={projects ?? []}
          projectId={projectId}
          canvases={canvases}
          canvasId={canvasId}
          onChoose={(...place) => {
            // The sheet closes at once, but the opening waits for `hurry`: going to another
            // project disposes of the present canvas, which the pending writes still use.
            setChoosing(false);
            setPage('canvas');
            void drafts.hurry().then(() => workspace.openMobileProjectCanvas(...place));
          }}
          onClose={() => setChoosing(false)}
        />
      )}
    </ChatPresenceContext>
  );
}

/** A line that stays broken may be a code that was renewed. */
function useConnection(onUnpaired: () => void): boolean {
  // The stream's state lives outside React. `attempt` is read along with it so that each new try
  // can start the check below, even if the status stays the same.
  const { status, attempt } = useSyncExternalStore(
    agentStreamConnectionState.subscribe,
    agentStreamConnectionState.getSnapshot,
  );
  // Keeps the latest callback within reach without making it a dependency; a parent that passes a
  // new function on each render would otherwise cause a request each time.
  const newest = useRef(onUnpaired);
  newest.current = onUnpaired;
  useEffect(() => {
    if (status === 'connected') return;
    // The stream's state does not say why it is down. An ordinary request does, through the error
    // it fails with, and its answer is not used.
    getLocalBackend()
      .projectList()
      .catch((error) => {
        // At attempt 0 even an unpaired error is passed over, so the first break does not end the
        // pairing. Other errors are dropped at any attempt, and the stream's own state goes on
        // showing the trouble.
        if (attempt > 0 && isUnpaired(error)) newest.current();
      });
  }, [status, attempt]);
  return status === 'connected';
}

/** What the agent's panel and the cards would open the settings for. */
function useDesktopSettingsHint(): void {
  useEffect(() => {
    // One listener serves all these events and picks its words by type: the general settings event
    // gets its own sentence, the others the one about models.
    const tell = ({ type }: Event) =>
      showToast(
        type === OPEN_SETTINGS_EVENT
          ? '请在电脑上的 Fabrio 设置中更改。'
          : '请在电脑上的 Fabrio 设置中添加模型。',
      );
    // Adding and removing must use the same function, which is why `tell` is made once inside the
    // effect.
    for (const name of SETTINGS_EVENTS) window.addEventListener(name, tell);
    return () => {
      for (const name of SETTINGS_EVENTS) window.removeEventListener(name, tell);
    };
  }, []);
}

/**
 * Stands below its user because it is read only when the effect runs, after the module has been
 * evaluated. An event added here gets the hint about models unless `tell` treats it apart.
 */
const SETTINGS_EVENTS = [OPEN_SETTINGS_EVENT, OPEN_LANGUAGE_MODELS_EVENT, OPEN_GENERATION_MODELS_EVENT];
