// What a message of one conversation can name at this moment.
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import type { ComposerReference } from '../../../../config/contracts/agents/composer-references.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import {
  agentStructuredReferenceRegistry,
  type StructuredReference,
} from '../../../chat/structured-references.ts';
import {
  agentSessionCandidates,
  buildReferenceCandidates,
  comfyWorkflowCandidates,
  connectorReferenceCandidates,
  mcpWorkflowReferenceCandidates,
} from './reference-candidates.ts';

export interface MentionablesHost {
  readonly projectId: string;
  readonly sessionId: string;
  backend(): LocalBackend;
  nodes(): readonly CanvasNode[];
  messages(): readonly AgentChatMessage[];
}

export interface Mentionables {
  candidates(): Promise<ComposerReference[]>;
  /** By their ids: what the project itself knows nothing of. */
  structuredById(
    named: readonly ComposerReference[],
  ): Promise<Readonly<Record<string, StructuredReference>> | undefined>;
}

/** Whether they are there, the project says. */
const OF_PROJECT: readonly string[] = ['canvas-node', 'project-asset', 'project-file'];

/**
 * An answer may be the bare list or an object that holds it under the given name. A call that
 * failed arrives as undefined and ends up as no list.
 */
const listIn = (answer: unknown, name: string): unknown =>
  Array.isArray(answer) ? answer : objectOf(answer)[name];

export function createMentionables(host: MentionablesHost): Mentionables {
  // Nodes and messages are taken as functions and called anew for every question, so later answers
  // follow the conversation as it changes. They are called without `host` as their `this`.
  const { projectId, sessionId, backend, nodes, messages } = host;

  async function structured(): Promise<StructuredReference[]> {
    // Both are called without the backend as their `this`, so they must not depend on it.
    const { connectorList, workflowCatalog } = backend();
    // Asked at the same time, and each with a catch of its own: if the connectors fail, the
    // workflows and all that is known locally are still listed.
    const [connectors, workflows] = await Promise.all([
      connectorList().catch(() => undefined),
      workflowCatalog().catch(() => undefined),
    ]);
    return [
      ...agentStructuredReferenceRegistry.list(projectId),
      ...agentSessionCandidates(projectId, sessionId, messages()),
      ...connectorReferenceCandidates(projectId, listIn(connectors, 'connectors')),
      ...mcpWorkflowReferenceCandidates(projectId, listIn(workflows, 'workflows')),
    ];
  }

  return Object.freeze<Mentionables>({
    async candidates() {
      // Unlike the two lists above, a failure here is not caught and reaches the caller. An empty
      // answer, or one without assets, counts as a project that has none.
      const { assets = {} } = (await backend().projectReadModels({ projectId })) ?? {};
      return buildReferenceCandidates({
        projectId,
        nodes: nodes(),
        assetsById: assets as unknown as Record<string, ProjectAsset>,
        structured: await structured(),
      });
    },
    async structuredById(named) {
      // Spares the questions to the services when nothing named needs them, which includes an
      // empty list. A single connector among ten cards is enough to ask for everything.
      if (named.every(({ kind }) => OF_PROJECT.includes(kind))) return undefined;
      // Where two share an id, the later one wins, so an entry of `structured` replaces a workflow
      // found on a card.
      const known = [...comfyWorkflowCandidates(projectId, nodes()), ...(await structured())];
      // `available: true` stands before the spread: an entry that says nothing of it, like an
      // earlier answer, counts as there, while a disabled connector keeps its false.
      // checkComposerReferences accepts nothing but true.
      return Object.fromEntries(known.map((each) => [each.id, { available: true, ...each }]));
    },
  });
}
