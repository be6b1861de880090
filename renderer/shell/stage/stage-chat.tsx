/*
 * Renders the agent chat for one canvas beside it. The services are created once, and threadsOf
 * picks from them the conversations of the current project and canvas, so moving to another canvas
 * changes the threads but not the services.
 */
import { useState } from 'react';
import { createAgentServices } from '../../agent/agentService.ts';
import { savedProviderCatalogProblem } from '../../agent/turns/saved-provider.ts';
import { AgentChatPanel } from '../../agent-chat/agent-chat-panel.tsx';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { readSharedAgentProviderSettings } from '../../settings/agent-provider-settings.ts';
import type { Workspace } from '../workspace.ts';

export interface StageChatProps {
  workspace: Workspace;
  projectId: string;
  canvasId: string;
  /** Of the room that canvas and chat have together. */
  share: number;
}

/** The conversations beside the canvas. */
export function StageChat({ workspace, projectId, canvasId, share }: StageChatProps) {
  const [threadsOf] = useState(() =>
    createAgentServices((project, canvas) => ({
      projectId: project,
      canvasId: canvas,
      async savePage() {
        await flushPersistenceScope({ projectId: project }, { checkpointDrafts: true });
        const { canvas: open } = workspace.open.getState();
        // Read after the wait, when another project may be open; its canvas is not flushed here.
        if (open.projectId === project) await open.flushPendingChanges();
      },
      async catalogProblem(chosen) {
        const settings = await readSharedAgentProviderSettings(false).catch(() => undefined);
        return savedProviderCatalogProblem(settings, chosen);
      },
    })),
  );
  // The key mounts a new panel for another canvas, so local state does not carry over. A share of
  // 0.25 gives a flex basis of 25%.
  return (
    <aside className="shell-chat" style={{ flexBasis: `${share * 100}%` }}>
      <AgentChatPanel key={`${projectId}:${canvasId}`} threads={threadsOf(projectId, canvasId)} />
    </aside>
  );
}
