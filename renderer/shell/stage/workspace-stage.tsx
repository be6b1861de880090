/*
 * Puts together the page around the open canvas: header, canvas, story review, context surface,
 * previews, chat and the dialogs over them. WorkspaceStage reads the ids of the open canvas and
 * sets a boundary around StageOfCanvas, which holds the state and runs the project services. The
 * status in the canvas store gates much of it through isOpen. Whether the chat shows depends on
 * two states at once, the layout and a minimizing of its own, and the handlers here keep both in
 * step.
 */
import { MessageSquare } from 'lucide-react';
import { type ReactNode, Suspense, useCallback, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import { CanvasView } from '../../canvas-view/canvas-view.tsx';
import { useFromCanvas } from '../../canvas-view/cards/use-canvas-document.ts';
import { useCanvasStore } from '../../canvas-view/use-canvas-store.ts';
import { ChatPresenceContext } from '../../chat/add-to-chat.ts';
import { awaitChatField } from '../../chat/awaited-field.ts';
import { loadConversations } from '../../chat/open-conversations.ts';
import { DrawingAnimationEditorHost } from '../../drawing/editor/drawing-animation-editor-host.tsx';
import { BatchBanners } from '../../generation/batch-banners.tsx';
import { hasShots, ShotList } from '../../generation/shot-list.tsx';
import { useAwaitedRuns } from '../../generation/use-awaited-runs.ts';
import { createWorkspaceGeneration } from '../../generation/workspace-generation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { ResourcePreviewRequest } from '../../media/resources/resource-preview-request.ts';
import { resourcePreviewTab } from '../../media/resources/resource-preview-tab.ts';
import { customNodeEntries } from '../../nodes/custom/custom-node-menu.ts';
import { CustomNodeTypesDialog } from '../../nodes/custom/custom-node-types-dialog.tsx';
import { useCustomNodeTypes } from '../../nodes/custom/use-custom-node-types.ts';
import { useComfyNodeEntry } from '../../nodes/file/comfy/comfy-node-menu.tsx';
import { drawingEntry } from '../../nodes/file/drawing/drawing-menu.ts';
import { modelEntry } from '../../nodes/file/model/model-menu.ts';
import { renderNodeCard } from '../../nodes/node-card.tsx';
import { nodeKindView } from '../../nodes/node-kinds.ts';
import { nodeMenuEntries } from '../../nodes/node-menu.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { focusQuietly } from '../../ui/surfaces/focus.ts';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import { PartBoundary } from '../../ui/surfaces/part-boundary.tsx';
import type { CanvasLook } from '../appearance/use-canvas-appearance.ts';
import type { ContextView } from '../context/context-surface.tsx';
import { useWorkspaceLayout } from '../layout/use-workspace-layout.ts';
import { isPaneVisible, layoutAfterToggle } from '../layout/workspace-layout.ts';
import { createPhoneCardHost } from '../phone/phone-card-host.ts';
import { useDesktopNodeActions } from '../phone/use-remote-desktop-node-actions.ts';
import { useStagePlugins } from '../plugins/use-stage-plugins.tsx';
import type { SidebarOperations } from '../sidebar/sidebar-operations.ts';
import { StoryViewSwitch } from '../story/story-view-switch.tsx';
import {
  useCanvasFocusRequests,
  useCanvasViewportControls,
  useComfyRuntimeWarmup,
  useProjectEventSubscription,
  useProjectMemoryPresence,
  useProjectModels,
} from '../use-project-services.ts';
import { useOpenCanvas } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import { CanvasSaveToast } from './canvas-save-toast.tsx';
import { ConversationsDoor, continueWithAgent } from './conversations-door.tsx';
import { useCurrentSurfaceDelivery } from './current-surface-delivery.ts';
import { ResourcePreviewTabs, useResourcePreviewTabs } from './resource-preview-tabs.tsx';
import { createSharedClipboard } from './shared-clipboard.ts';
import { StageDialogue } from './stage-dialogue.tsx';
import { StageHeader } from './stage-header.tsx';
import { StagePreview } from './stage-preview.tsx';
import { useStoryViewPreference } from './story-view-preference.ts';
import { usePreviewChatMinimize } from './use-preview-chat-minimize.ts';
import { useViewportNavigation } from './viewport-navigation.ts';
import { SaveTrouble, WorkspaceAuthoritySurface } from './workspace-authority-surface.tsx';
import './workspace-stage.css';

/**
 * The module is imported on demand and exports its component by name, so it is wrapped as the
 * default. Where it is drawn, a Suspense must stand around it; here its fallback is nothing.
 */
const StoryReviewPanel = lazyPart(async () => ({
  default: (await import('../story/story-review-panel.tsx')).StoryReviewPanel,
}));
const ContextSurface = lazyPart(async () => ({
  default: (await import('../context/context-surface.tsx')).ContextSurface,
}));

/**
 * Being hidden sets the attribute on the main element while the whole stage stays mounted, and
 * also tells the surface delivery that the canvas isn't open.
 */
export interface WorkspaceStageProps {
  /** Another page stands in its place; the canvas goes on living. */
  hidden?: boolean;
  /** The page on which one begins stands there. */
  homeVisible: boolean;
  openHome: () => void;
  workspace: Workspace;
  operations: SidebarOperations;
  /** Stands at the start of the header where no sidebar is beside the stage. */
  navigationControl?: ReactNode;
  onOpenSettings: () => void;
  /** What the menu of the project offers. */
  fileEntries: readonly MenuEntry[];
  canvasLook: CanvasLook;
  /** Takes the film of a clip editor's card there. */
  exportJianying(nodeId: string): Promise<void>;
}

/** The editor of a plug-in lies over the canvas, and has its own keys. */
function workBesideChat(): Element | null {
  // An inert editor host doesn't count. Of one that does, the iframe is preferred, then the host
  // itself, and without an editor the canvas; null is left when none of them is in the page.
  const editor = document.querySelector('[data-plugin-editor-host]:not([inert])');
  return editor?.querySelector('iframe') ?? editor ?? document.querySelector('.native-canvas');
}

/** The open canvas, under its name and the state it is stored in. */
export function WorkspaceStage(props: WorkspaceStageProps) {
  // Read here as well as in StageOfCanvas, because a boundary catches only what is thrown below
  // it. This outer one covers the hooks of StageOfCanvas, while the inner one around CanvasView
  // lets the header and chat stand when just the canvas fails to draw.
  const { projectId, canvasId } = useOpenCanvas(props.workspace);
  return (
    <main className="workspace-stage" hidden={props.hidden}>
      <PartBoundary shown={`${projectId} ${canvasId}`} title="这个创作页暂时无法显示">
        <StageOfCanvas {...props} />
      </PartBoundary>
    </main>
  );
}

function StageOfCanvas(props: WorkspaceStageProps) {
  const { workspace, operations, navigationControl, onOpenSettings, canvasLook, exportJianying } = props;
  const { canvas, projectId, canvasId } = useOpenCanvas(workspace);
  const status = useCanvasStore(canvas, (state) => state.status);
  const saveFailure = useCanvasStore(canvas, (state) => state.failure?.reason);
  const openFailure = useCanvasStore(canvas, (state) => state.openFailure);
  const nodeCount = useCanvasStore(canvas, ({ document }) => document.nodes.length);
  const [clipboard] = useState(createSharedClipboard);
  // Built once by the initializer and kept while the stage is mounted, like the clipboard and the
  // card host. A different workspace prop later on would not rebuild them, so the workspace has to
  // stay the same for the life of this component.
  const [generation] = useState(() => createWorkspaceGeneration(workspace));
  const { clips } = generation;
  const [cardHost] = useState(() =>
    // On a phone, in whatever layout, the desktop does the work.
    workspace.backend().offers('remoteDesktopNodeAction')
      ? createPhoneCardHost(workspace.open)
      : generation.cardHost,
  );
  useDesktopNodeActions(workspace.open, cardHost);
  const isFilm = useFromCanvas(canvas, hasShots);
  const { storyView, storyReviewNodeId, setStoryView } = useStoryViewPreference(projectId);
  // Null means closed. The header's toggle opens it at 'queue' again, whichever view was shown
  // last.
  const [contextView, setContextView] = useState<ContextView | null>(null);
  // Keeps its identity until the canvas changes. The request is spread last, so a canvasId of its
  // own would win over the open canvas.
  const describePreview = useCallback(
    (request: ResourcePreviewRequest) => resourcePreviewTab({ canvasId, ...request }),
    [canvasId],
  );
  const previews = useResourcePreviewTabs(projectId, describePreview);
  const customTypes = useCustomNodeTypes();
  const [isManagingTypes, setManagingTypes] = useState(false);
  const comfyNodes = useComfyNodeEntry();
  const controls = useCanvasViewportControls(canvas);
  const focusNodes = useCanvasFocusRequests(canvas, controls);
  /** Also from the story's table, which stands over the canvas. */
  const showNode = (nodeId: string) => {
    // The story panel is drawn only while the view isn't 'canvas', so this takes it away from over
    // the node that is about to be focused.
    setStoryView('canvas');
    focusNodes([nodeId]);
  };
  const t = useTranslate();
  // Looks in the document as it is at the time of the call, and gives undefined for a node that is
  // no longer there.
  const nameOfNode = (nodeId: string) => {
    const node = nodesById(canvas.getDocument()).get(nodeId);
    return node && shownNodeTitle(nodeDisplayTitle(node, nodeTypeLabel(node.type)), node.type, t);
  };
  const { onGenerateMedia } = cardHost;
  // Undefined where the card host can't generate, and the story panel is handed that undefined.
  // Otherwise the document is read at the moment of the call, while project and canvas are those
  // of this render.
  const generateNode =
    onGenerateMedia &&
    ((nodeId: string) =>
      onGenerateMedia(nodeId, undefined, canvas.getDocument(), { scope: { projectId, canvasId } }));
  const layout = useWorkspaceLayout('board-only');
  const chat = usePreviewChatMinimize({ projectId, previewOpen: previews.tabs.length > 0 });
  const hasChat = isPaneVisible(layout.state.focus, 'conversation');
  // The chat is seen only if the layout includes it and it isn't minimized. A minimized chat in a
  // layout that has one gives hasChat true but isChatShown false, and the panes get 'board' as
  // their focus although the layout itself is unchanged.
  const isChatShown = hasChat && !chat.minimized;
  const restoreChat = () => {
    awaitChatField();
    chat.restore();
  };
  const toggleChat = () => {
    // Ends here, since the layout may still count the minimized chat as visible, and toggling it
    // as well would fold away what was just restored.
    if (chat.minimized) return restoreChat();
    // Focus goes to the work before the chat folds, so that it isn't left in a pane that
    // disappears. In the other direction the chat field is awaited before the layout brings it in.
    if (isChatShown) focusQuietly(workBesideChat());
    else awaitChatField();
    // The last argument of layoutAfterToggle is the compact flag, which WorkspacePaneToggle takes
    // from its context; here it is fixed to false.
    layout.dispatch({
      type: 'layout/set',
      layout: layoutAfterToggle(layout.state, 'conversation', false),
    });
  };
  // Adds the export to the menu of clip-studio nodes, after their usual entries; other nodes keep
  // theirs untouched. The function changes whenever exportJianying does, so the parent should pass
  // one with a stable identity.
  const cardEntries = useCallback<typeof nodeMenuEntries>(
    (node, ...given) => {
      const entries = nodeMenuEntries(node, ...given);
      if (dataOf(node).pluginId !== 'clip-studio') return entries;
      const onSelect = () => void exportJianying(node.id);
      return [...entries, { id: 'export-jianying', label: '导出剪映草稿', onSelect }];
    },
    [exportJianying],
  );
  const navigation = useViewportNavigation({ ...controls, focusCanvasNodes: focusNodes });
  useProjectEventSubscription(workspace, canvas, focusNodes, loadConversations);
  useProjectMemoryPresence(projectId, true, loadConversations);
  // Wider than 'ready': whatever status isn't 'booting' or 'unavailable' counts as open. The story
  // document refuses to save in the same two states. The surface delivery below is stricter and
  // waits for exactly 'ready'.
  const isOpen = status !== 'booting' && status !== 'unavailable';
  // The canvas is given the card host that comes out of this, plugins.cardHost, while the chat
  // door and the desktop node actions work with the plain one that goes in.
  const plugins = useStagePlugins(workspace, cardHost, isOpen);
  useProjectModels(canvas, canvasId, isOpen);
  useComfyRuntimeWarmup(canvas, isOpen);
  useAwaitedRuns(generation, canvas, canvasId, isOpen);
  useCurrentSurfaceDelivery({
    canvasOpen: !props.hidden,
    canvasReady: status === 'ready',
    projectId,
    canvasId,
    homeVisible: props.homeVisible,
    openHome: props.openHome,
  });
  // CanvasView and StageDialogue are keyed by project alone: another canvas of the same project
  // keeps their instances and changes their props, another project mounts them anew. The save
  // toast appears twice because the second one is handed to the drawing editor's host as its
  // child, together with the save trouble.
  return (
    <ChatPresenceContext value={isOpen}>
      <StageHeader
        isChatShown={isChatShown}
        onToggleChat={toggleChat}
        workspace={workspace}
        operations={operations}
        status={status}
        nodeCount={nodeCount}
        navigationControl={navigationControl}
        onOpenSettings={onOpenSettings}
        fileEntries={props.fileEntries}
        isContextOpen={contextView !== null}
        onToggleContext={() => setContextView(contextView ? null : 'queue')}
        viewSwitch={
          <>
            <StoryViewSwitch canvas={canvas} view={storyView} onView={setStoryView} />
            {plugins.chrome}
          </>
        }
      />
      <div className="stage-panes" data-focus={chat.minimized ? 'board' : layout.state.focus}>
        <WorkspaceAuthoritySurface
          status={status}
          saveFailure={saveFailure}
          openFailure={openFailure}
          nodeCount={nodeCount}
          editors={plugins.editors}
        >
          <PartBoundary shown={`${projectId} ${canvasId}`} title="这个创作页暂时无法显示">
            <CanvasView
              key={projectId}
              editing={canvas}
              navigation={navigation}
              nodeKindView={nodeKindView}
              renderCard={renderNodeCard}
              nodeMenuEntries={cardEntries}
              addedEntries={(add) => [
                drawingEntry(add),
                modelEntry(add),
                comfyNodes.entry(add),
                ...plugins.entries.added,
                ...customNodeEntries(customTypes, add, () => setManagingTypes(true)),
              ]}
              linkedEntries={plugins.entries.after}
              clipboard={clipboard}
              cardHost={plugins.cardHost}
              backdrop={canvasLook.canvasBackdrop}
              backdropTone={canvasLook.canvasBackdropTone}
              connectionsShown={canvasLook.connectionsShown}
            />
          </PartBoundary>
          {isOpen && storyView !== 'canvas' && (
            <Suspense fallback={null}>
              <StoryReviewPanel
                canvas={canvas}
                view={storyView}
                nodeId={storyReviewNodeId}
                onFocus={showNode}
                onRegenerate={generateNode}
              />
            </Suspense>
          )}
          <BatchBanners projectId={projectId} />
          {contextView && (
            <Suspense fallback={null}>
              <ContextSurface
                projectId={projectId}
                status={status}
                view={contextView}
                onView={setContextView}
                titleOfNode={nameOfNode}
                onShowNode={showNode}
                onClose={() => setContextView(null)}
                shots={
                  isFilm && (
                    <ShotList
                      canvas={canvas}
                      clips={clips}
                      onShow={showNode}
                      onShowCanvas={() => setStoryView('canvas')}
                    />
                  )
                }
              />
            </Suspense>
          )}
          <ResourcePreviewTabs
            className="stage-preview"
            tabs={previews.tabs}
            activeId={previews.activeId}
            onSelect={previews.setActiveId}
            onClose={previews.closeTab}
            renderPreview={(tab) => <StagePreview tab={tab} canvas={canvas} />}
            chatRestoreControl={
              chat.minimized && (
                <IconButton
                  icon={MessageSquare}
                  label="展开聊天"
                  actionId="agent.preview-chat.restore"
                  onClick={restoreChat}
                />
              )
            }
          />
        </WorkspaceAuthoritySurface>
        <ConversationsDoor
          workspace={workspace}
          cardHost={cardHost}
          canvas={canvas}
          canvasId={canvasId}
          isOpen={isOpen}
          isOpening={status === 'booting'}
          isChatShown={isChatShown}
          share={layout.conversationShare}
          onMinimize={chat.previewOpen ? chat.minimize : undefined}
          showChat={() => {
            // Both steps are needed. Ending the minimizing alone would show nothing in a layout
            // without the chat, and changing the layout alone would leave a minimized chat
            // minimized. A layout that already has the chat is left as it is.
            chat.restore();
            if (!hasChat) layout.dispatch({ type: 'focus/both' });
          }}
        />
      </div>
      {comfyNodes.dialog}
      <CustomNodeTypesDialog open={isManagingTypes} onClose={() => setManagingTypes(false)} />
      <CanvasSaveToast canvas={canvas} canvasId={canvasId} />
      <StageDialogue key={projectId} canvas={canvas} onShow={focusNodes} />
      <DrawingAnimationEditorHost continueWithAgent={continueWithAgent}>
        <SaveTrouble status={status} saveFailure={saveFailure} nodeCount={nodeCount} />
        <CanvasSaveToast canvas={canvas} canvasId={canvasId} />
      </DrawingAnimationEditorHost>
    </ChatPresenceContext>
  );
}
