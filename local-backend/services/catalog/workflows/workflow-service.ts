// The workflow catalogue as clients ask for it.
import type {
  AgentAccess,
  GraphChange,
  OneWorkflow,
  WorkflowDirectory,
  WorkflowListing,
  WorkflowNaming,
  WorkflowReading,
} from '../../../../config/contracts/agents/workflow-catalog.ts';
import { type AudioKnowledge, decorateAudioWorkflows } from './audio-dependencies.ts';
import type { WorkflowCatalogRepository } from './workflow-catalog.ts';

/**
 * `detail` is left out because the service supplies its own, bound to the repository it was given.
 */
export interface WorkflowServiceOptions {
  /** Without it, no workflow counts as one that speaks. */
  audio?: Omit<AudioKnowledge, 'detail'>;
}

/**
 * Unpacks requests into repository arguments; storage and checks of a change are left to the
 * repository, whose errors reach the caller unaltered.
 */
export function createWorkflowCatalogService(
  repository: WorkflowCatalogRepository,
  { audio }: WorkflowServiceOptions = {},
) {
  return Object.freeze({
    async list({ agentOnly }: WorkflowListing = {}) {
      // Both true and the word "true" narrow the list; anything else, such as "1" or nothing,
      // gives the full one.
      const entries = await repository.list(isTrue(agentOnly));
      // Asks for the graph as well, so that the audio step can look into a workflow that the plain
      // listing describes without it.
      const detail = (id: string) => repository.detail(id, true);
      return { workflows: audio ? await decorateAudioWorkflows(entries, { ...audio, detail }) : entries };
    },
    // `includeGraph` follows the same reading as `agentOnly`: left out, it means no graph.
    detail: ({ id, includeGraph }: WorkflowReading) => repository.detail(id, isTrue(includeGraph)),
    updateGraph: (change: GraphChange) => repository.updateGraph(change),
    /** By an agent: its user can have back what stood there. */
    rewriteGraph: (change: GraphChange) => repository.updateGraph(change, true),
    setAgentEnabled: ({ id, enabled }: AgentAccess) => repository.setAgentEnabled(id, enabled),
    updateMetadata: (naming: WorkflowNaming) => repository.updateMetadata(naming),
    importWorkflow: repository.importWorkflow,
    remove: ({ id }: OneWorkflow) => repository.remove(id),
    directories: () => repository.directories(),
    addDirectory: ({ directory }: WorkflowDirectory) => repository.addDirectory(directory),
    removeDirectory: ({ directory }: WorkflowDirectory) => repository.removeDirectory(directory),
  });
}

/** In an address it is a word. */
const isTrue = (value: unknown) => value === true || value === 'true';
