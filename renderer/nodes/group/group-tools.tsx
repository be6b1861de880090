/*
 * Offers the actions on one group: folding, generating, stopping, dialogue, colour, ungrouping,
 * download and the common node actions. Generating gathers the document, the backend and the
 * host's callbacks into one request for runCanvasGroup, which registers its batch in
 * pageNodeBatches under the group's id. useNodeBatch finds it there by the same id, and the play
 * button gives way to the stop button until the batch is over. A locked canvas disables the
 * buttons that edit or generate, but not stopping.
 */
import { FoldVertical, Palette, Play, Square, UnfoldVertical, Ungroup, Users } from 'lucide-react';
import { useCallback } from 'react';
import { GROUP_COLOURS, groupColourValue } from '../../../config/canvas-model/groups/group-colours.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasExecution } from '../../../config/contracts/canvas-requests.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import { useFromCanvas } from '../../canvas-view/cards/use-canvas-document.ts';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { DownloadCards } from '../../canvas-view/tools/download-cards.tsx';
import { useAddToChat } from '../../chat/add-to-chat.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { pageNodeBatches } from '../../media-generation/batches/node-batches.ts';
import { useNodeBatch } from '../../media-generation/batches/use-node-batch.ts';
import { readStored } from '../../media-generation/batches/video-queue.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { chooseFrom, showAlert } from '../../ui/notices/alerts.ts';
import { MenuButton, type MenuEntry } from '../../ui/surfaces/menu.tsx';
import { openAudioDialogue } from '../audio/open-audio-dialogue.ts';
import { NodeActionBar } from '../toolbar/node-action-bar.tsx';
import { runCanvasGroup, runnableNodes } from './group-runs.ts';

/**
 * Pause between switching fullscreen and fitting the view, as a fit made sooner could still
 * measure the old size.
 */
const RESIZED_AFTER_MS = 120;

/** The tools of one group, for whichever toolbar shows them. */
export function GroupTools({ node }: { node: CanvasNode }) {
  const t = useTranslate();
  const { editing, edits, locked, host } = useCanvasCards();
  const { update, remove } = useNodeEdits(node.id);
  const onAddToChat = useAddToChat(node.id);
  const { color, collapsed: isCollapsed = false } = dataOf(node);
  const surface = useCanvasSurface();
  // Leaves fullscreen if anything is in it, and otherwise asks for the canvas around the toolbar.
  // A refusal by the browser is swallowed, and the group is brought into view all the same.
  const toggleFullscreen = async () => {
    const canvas = surface?.toolbarLayer.closest('[data-canvas-mode]');
    const toggled = document.fullscreenElement ? document.exitFullscreen() : canvas?.requestFullscreen();
    await toggled?.catch(() => undefined);
    // The surface takes its new size first.
    setTimeout(() => surface?.engine.showAll([node.id], true), RESIZED_AFTER_MS);
  };
  const batch = useNodeBatch(node.id);
  // Nodes that already have a result count too, as runnableNodes doesn't look at assets: a
  // finished image with a prompt keeps the button enabled. What is really made is settled by the
  // plan when the run starts.
  const canRun = useFromCanvas(
    editing,
    useCallback((document) => runnableNodes(document, node.id).length > 0, [node.id]),
  );
  const generate = () => {
    const { projectId, canvasId, writeInStore } = editing;
    const backend = getLocalBackend({ projectId, canvasId });
    const generateMedia = host.onGenerateMedia;
    // The play button is hidden on such a host as well; this check also narrows the type for the
    // request.
    if (!generateMedia) return;
    // The document taken here is for planning only. During the run readDocument fetches the stored
    // one, so that a node sees what earlier ones have made.
    const request = {
      projectId,
      canvasId,
      document: editing.getDocument(),
      choose: chooseFrom,
      generate: generateMedia,
      readDocument: () =>
        readStored(projectId, async () => (await backend.projectOpen({ projectId })).document),
      ...(backend.offers('canvasExecutionRun') &&
        writeInStore && {
          // Present only if the backend offers it and the canvas can write in the store; otherwise
          // runCanvasGroup generates workflow nodes one by one like the rest. The request type
          // leaves out expectedRevision, and the basis from writeInStore is spread over the
          // request just before it is sent.
          executionRun: (request: Omit<CanvasExecution, 'expectedRevision'>) =>
            writeInStore(
              (basis) => backend.canvasExecutionRun({ ...request, ...basis }) as Promise<StoredWrite>,
            ),
        }),
      // Being async, it gives a promise even where the host has no followRuns, and runInServer
      // calls catch on that promise.
      followRuns: async () => host.followRuns?.({ projectId, canvasId }),
      tellFailure: (error: unknown) => void showAlert(failureOf(error)),
    };
    // Not awaited, so the toolbar stays usable during the run. The shared pageNodeBatches lets the
    // stop button reach this batch.
    void runCanvasGroup(node.id, request, pageNodeBatches);
  };
  // A group without a colour has no entry checked, because undefined equals none of the names.
  const colours: MenuEntry[] = GROUP_COLOURS.map(({ name, label }) => ({
    id: name,
    label,
    swatch: groupColourValue(name),
    checked: color === name,
    disabled: locked,
    onSelect: () => update({ color: name }),
  }));
  return (
    <>
      <button
        type="button"
        className="node-toolbar-tool"
        aria-label={t(isCollapsed ? '展开分组' : '折叠分组')}
        disabled={locked}
        onClick={() => update({ collapsed: !isCollapsed })}
      >
        <Icon icon={isCollapsed ? UnfoldVertical : FoldVertical} />
        {t(isCollapsed ? '展开' : '折叠')}
      </button>
      {host.onGenerateMedia && !batch && (
        <IconButton
          icon={Play}
          label="生成组内素材"
          actionId="canvas.group-node.generate"
          disabled={locked || !canRun}
          onClick={generate}
        />
      )}
      {batch && (
        <IconButton
          icon={Square}
          label="停止后续生成"
          actionId="canvas.group-node.stop"
          disabled={batch.isStopping}
          onClick={() => pageNodeBatches.stopNodeBatch(node.id)}
        />
      )}
      <IconButton
        icon={Users}
        label="多人配音"
        actionId="canvas.group-node.dialogue"
        disabled={locked}
        onClick={() =>
          openAudioDialogue({ projectId: editing.projectId, canvasId: editing.canvasId, nodeId: node.id })
        }
      />
      <MenuButton label="分组颜色" icon={Palette} iconOnly size="s" entries={colours} disabled={locked} />
      <IconButton
        icon={Ungroup}
        label="解散分组"
        disabled={locked}
        onClick={() => void edits.ungroup(node.id)}
      />
      <DownloadCards nodeIds={[node.id]} label="下载组内文件" actionId="canvas.group-node.download-files" />
      <NodeActionBar
        actionPrefix="canvas.group-node"
        disabled={locked}
        promoteAvailable={false}
        clipAvailable={false}
        clipUnavailableReason="分组不能直接添加到剪辑节点，请选择组内素材"
        clipActionVisible={false}
        showPromoteLabel={false}
        onAddToChat={onAddToChat}
        onFullscreen={() => void toggleFullscreen()}
        onDelete={remove}
        deleteLabel="删除分组"
      />
    </>
  );
}
