// A project of its own for the first words that somebody writes. Its conversation begins with them as soon as its canvas is open.
import { failure } from '../../../config/contracts/failure.ts';
import { holdComposerRequest } from '../../chat/composer-request.ts';
import type { Workspace } from '../workspace.ts';

export interface CreationStart {
  readonly prompt: string;
  readonly files: readonly File[];
  readonly agentProviderId?: string;
}

export async function beginCreation(
  { catalog, active }: Workspace,
  { prompt, files, agentProviderId }: CreationStart,
): Promise<void> {
  const before = active.state.getState().activeProjectId;
  const projectId = await catalog.createProject({ prompt, ...(agentProviderId && { agentProviderId }) });
  if (projectId === before) throw failure('PROJECT_CREATE_CANCELLED');
  // The first canvas of a project has its id.
  const target = { surface: 'canvas', projectId, canvasId: projectId } as const;
  holdComposerRequest({ target, prompt, submit: true, attachmentFiles: files });
}
