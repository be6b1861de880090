// The agent's conversations of a window. They go on while nobody looks at them.

import { useEffect, useState } from 'react';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { type AgentThreads, createAgentServices } from '../../agent/agentService.ts';
import { showConversation } from '../../agent/conversations/open-conversations.ts';
import { savedProviderCatalogProblem } from '../../agent/turns/saved-provider.ts';
import { readChosenProvider } from '../../agent-chat/provider-choice.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import { createAgentMedia } from '../../generation/agent-media.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { readSharedAgentProviderSettings } from '../../settings/agent-provider-settings.ts';
import { CANVAS_OPEN_EVENT } from '../projects/canvas-directory.ts';
import type { Workspace } from '../workspace.ts';
import { bringIntoSight } from './bring-into-sight.ts';

export type StageAgents = (projectId: string, canvasId: string) => AgentThreads;

export function useStageAgents(workspace: Workspace, cardHost: CardHostOperations): StageAgents {
  // The services are made from the workspace and cardHost of the first render and then kept;
  // others passed later do not replace them.
  const [agents] = useState(() => createStageAgents(workspace, cardHost));
  useEffect(() => {
    // Whoever opens a canvas may name the conversation that he wants to see there.
    const onOpen = (event: Event) => {
      // An event without a projectId means the project that is open at that moment; one without a
      // threadId leaves the conversations as they are.
      const {
        projectId = workspace.open.getState().canvas.projectId,
        canvasId,
        threadId,
      } = (event as CustomEvent).detail ?? {};
      if (threadId) void showConversation(projectId, canvasId, threadId);
    };
    window.addEventListener(CANVAS_OPEN_EVENT, onOpen);
    return () => window.removeEventListener(CANVAS_OPEN_EVENT, onOpen);
  }, [workspace]);
  return agents;
}

/**
 * The callback builds what the agent may do for one pair of project and canvas. Both ids are fixed
 * in its closure, but the open canvas is looked up at each call, because the user can move
 * elsewhere while a conversation goes on.
 */
export const createStageAgents = (
  workspace: Pick<Workspace, 'open'>,
  cardHost: CardHostOperations,
): StageAgents =>
  createAgentServices((projectId, canvasId) => {
    /** While it is in sight. */
    const ownCanvas = () => {
      // While canvas 'b' is open, the services of canvas 'a' get undefined here: selection and
      // nodes then read as empty, and showNodes does nothing.
      const { canvas } = workspace.open.getState();
      return canvas.projectId === projectId && canvas.canvasId === canvasId ? canvas : undefined;
    };
    return {
      projectId,
      canvasId,
      async savePage() {
        // The project's registered persistence is flushed first, then the open canvas. That canvas
        // is read after the wait, since another may have been opened meanwhile. Only the project
        // has to match, so a different canvas of the same project is flushed too.
        await flushPersistenceScope({ projectId }, { checkpointDrafts: true });
        const { canvas: open } = workspace.open.getState();
        if (open.projectId === projectId) await open.flushPendingChanges();
      },
      chosenProvider: readChosenProvider,
      async catalogProblem(chosen) {
        // Settings that cannot be read become undefined instead of rejecting, and
        // savedProviderCatalogProblem judges that case as well.
        const settings = await readSharedAgentProviderSettings(false).catch(() => undefined);
        return savedProviderCatalogProblem(settings, chosen);
      },
      media: createAgentMedia(
        cardHost,
        { projectId, canvasId },
        (work) => ownCanvas()?.storing(work) ?? work(),
      ),
      selectedNodes: () => ownCanvas()?.getState().selection ?? [],
      nodes: () => ownCanvas()?.getDocument().nodes ?? [],
      canvasSettings() {
        const canvas = ownCanvas();
        return canvas && objectOf(canvas.getDocument().settings);
      },
      showNodes(nodeIds) {
        const canvas = ownCanvas();
        if (canvas) bringIntoSight(canvas, nodeIds);
      },
      openCanvas(wanted, threadId) {
        // The listener in useStageAgents hears this event too, and shows the thread if one is
        // named.
        const detail = { projectId, canvasId: wanted, threadId };
        window.dispatchEvent(new CustomEvent(CANVAS_OPEN_EVENT, { detail }));
      },
    };
  });
