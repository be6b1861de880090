// The agent's conversations of a window. They go on while nobody looks at them.

import { useState } from 'react';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { type AgentThreads, createAgentServices } from '../../agent/agentService.ts';
import { savedProviderCatalogProblem } from '../../agent/turns/saved-provider.ts';
import { readChosenProvider } from '../../agent-chat/provider-choice.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import { createAgentMedia } from '../../generation/agent-media.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { readSharedAgentProviderSettings } from '../../settings/agent-provider-settings.ts';
import { followOpenCanvas } from '../follow-open-canvas.ts';
import { CANVAS_OPEN_EVENT } from '../projects/canvas-directory.ts';
import { bringIntoSight } from '../stage/bring-into-sight.ts';
import type { Workspace } from '../workspace.ts';

export type StageAgents = (projectId: string, canvasId: string) => AgentThreads;

/**
 * The state initialiser runs on the first render alone, so the conversations survive later
 * renders. The workspace and card host of that first render are the ones they keep.
 */
export function useStageAgents(workspace: Workspace, cardHost: CardHostOperations): StageAgents {
  const [agents] = useState(() => createStageAgents(workspace, cardHost));
  return agents;
}

export const createStageAgents = (
  workspace: Pick<Workspace, 'open'>,
  cardHost: CardHostOperations,
): StageAgents =>
  createAgentServices((projectId, canvasId) => {
    /** While it is in sight. */
    const ownCanvas = () => {
      // Read anew on each call, because the user may have moved to another canvas while the agent
      // was working. Both ids have to match; otherwise the result is undefined, and the reads
      // below fall back to an empty list or to nothing.
      const { canvas } = workspace.open.getState();
      return canvas.projectId === projectId && canvas.canvasId === canvasId ? canvas : undefined;
    };
    return {
      projectId,
      canvasId,
      async savePage() {
        // Drafts are checkpointed across the whole project before the canvas is flushed. The open
        // canvas is looked up only after that wait, as another may be open by then, and it is
        // flushed whenever it belongs to the same project, even if it is not the one of this
        // agent.
        await flushPersistenceScope({ projectId }, { checkpointDrafts: true });
        const { canvas: open } = workspace.open.getState();
        if (open.projectId === projectId) await open.flushPendingChanges();
      },
      chosenProvider: readChosenProvider,
      async catalogProblem(chosen) {
        // Settings that can't be read become undefined and are judged as such, so a failed read
        // doesn't reject here.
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
      onNodes: (tell) => followOpenCanvas(workspace, tell),
      canvasSettings() {
        const canvas = ownCanvas();
        return canvas && objectOf(canvas.getDocument().settings);
      },
      showNodes(nodeIds) {
        const canvas = ownCanvas();
        if (canvas) bringIntoSight(canvas, nodeIds);
      },
      openCanvas(wanted, threadId) {
        // The canvas to open is the wanted one and not the agent's own; only the project is taken
        // over.
        const detail = { projectId, canvasId: wanted, threadId };
        window.dispatchEvent(new CustomEvent(CANVAS_OPEN_EVENT, { detail }));
      },
    };
  });
