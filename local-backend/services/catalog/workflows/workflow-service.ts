// The workflow catalogue as clients ask for it.
import { type AudioKnowledge, decorateAudioWorkflows } from './audio-dependencies.ts';
import type { WorkflowCatalogRepository } from './workflow-catalog.ts';

type Named = { id: string };

export interface WorkflowServiceOptions {
  /** Without it, no workflow counts as one that speaks. */
  audio?: Omit<AudioKnowledge, 'detail'>;
}

export function createWorkflowCatalogService(
  repository: WorkflowCatalogRepository,
  { audio }: WorkflowServiceOptions = {},
) {
  return Object.freeze({
    async list({ agentOnly }: { agentOnly?: unknown } = {}) {
      const entries = await repository.list(isTrue(agentOnly));
      const detail = (id: string) => repository.detail(id, true);
      return { workflows: audio ? await decorateAudioWorkflows(entries, { ...audio, detail }) : entries };
    },
    detail: ({ id, includeGraph }: Named & { includeGraph?: unknown }) =>
      repository.detail(id, isTrue(includeGraph)),
    updateGraph: ({ id, ...payload }: Named) => repository.updateGraph(id, payload),
    setAgentEnabled: ({ id, enabled }: Named & { enabled?: unknown }) =>
      repository.setAgentEnabled(id, enabled),
    updateMetadata: ({ id, ...payload }: Named) => repository.updateMetadata(id, payload),
    importWorkflow: repository.importWorkflow,
    remove: ({ id }: Named) => repository.remove(id),
    directories: () => repository.directories(),
    addDirectory: ({ directory }: { directory?: unknown }) => repository.addDirectory(directory),
    removeDirectory: ({ directory }: { directory?: unknown }) => repository.removeDirectory(directory),
  });
}

/** In an address it is a word. */
const isTrue = (value: unknown) => value === true || value === 'true';
