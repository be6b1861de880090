// All that a message may point at: cards, media, workflows, editors that are open, earlier answers, and what connected services have.
import { nodeTypeLabel } from '../../../../config/canvas-model/kinds/node-catalog.ts';
import { readPluginNodeState } from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import {
  type ComposerReference,
  isComposerReference,
  nodeReference,
} from '../../../../config/contracts/agents/composer-references.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { nodeDisplayTitle } from '../../../canvas-engine/scene/card-entries.ts';
import type { StructuredReference } from '../../../chat/structured-references.ts';
import { shownWishOf } from '../../skills/skill-words.ts';

export interface CandidateSources {
  readonly projectId: string;
  readonly nodes: readonly CanvasNode[];
  readonly assetsById: Readonly<Record<string, ProjectAsset>>;
  readonly structured?: readonly StructuredReference[];
}

/**
 * Assets whose ids start like this are left out of the candidates; the cards get entries of their
 * own, made from `nodes`.
 */
const NODE_ASSET = 'node:';
const MAX_QUESTION = 80;
/**
 * An icon at any other kind of address, plain http for instance, is dropped, and the connector
 * stays in the list without one.
 */
const ICON = /^(?:data:image\/|https:\/\/)/i;

export function buildReferenceCandidates({
  projectId,
  nodes,
  assetsById,
  structured = [],
}: CandidateSources): ComposerReference[] {
  // `available` has to be exactly true, so an asset that says nothing of it is left out. `hidden`
  // and `tombstoned` work the other way round: missing means that nothing is wrong.
  const shown = Object.entries(assetsById).filter(
    ([id, { available, hidden, tombstoned }]) =>
      !id.startsWith(NODE_ASSET) && available === true && !hidden && !tombstoned,
  );
  // The order counts, both for what is shown first and for which entry survives when two have the
  // same id: cards, then assets, then workflows on cards, then the structured ones. The list is
  // `unknown` because its entries are only tested in the loop below.
  const candidates: unknown[] = [
    ...nodes.map((node) =>
      nodeReference(projectId, node.id, nodeDisplayTitle(node, nodeTypeLabel(node.type))),
    ),
    ...shown.map(([assetId, { kind, label }]) => ({
      id: `asset:${assetId}`,
      kind: textOf(kind).includes('file') ? 'project-file' : 'project-asset',
      projectId,
      label: label || assetId,
      assetId,
      mediaType: kind,
    })),
    ...comfyWorkflowCandidates(projectId, nodes),
    ...structured.filter(({ available }) => available !== false),
  ];
  // The first valid candidate with an id keeps it. One that fails the test does not take the id,
  // so a valid one further down can still have it. A Map gives its values back in the order they
  // were put in.
  const byId = new Map<string, ComposerReference>();
  for (const candidate of candidates) {
    if (isComposerReference(candidate) && !byId.has(candidate.id)) byId.set(candidate.id, candidate);
  }
  return [...byId.values()];
}

/** Those that stand on cards. */
export const comfyWorkflowCandidates = (
  projectId: string,
  nodes: readonly CanvasNode[],
): StructuredReference[] =>
  nodes.flatMap((node) => {
    const state = readPluginNodeState(node, 'comfyui');
    const { workflowId, workflowPath, workflowName } = objectOf(state);
    // The id goes before the path, and an empty id counts as none: on card `n1`, an empty id with
    // the path `a.json` gives `workflow:n1:a.json`. As the card is part of the id, the same
    // workflow on two cards makes two candidates.
    const workflow = [workflowId, workflowPath].find(isNonEmptyText);
    if (!workflow) return [];
    const reference = {
      id: `workflow:${node.id}:${workflow}`,
      kind: 'comfy-workflow',
      projectId,
      sourceNodeId: node.id,
      workflowId: workflow,
      label: textOf(workflowName) || workflow,
    };
    return isComposerReference(reference) ? [reference] : [];
  });

function sessionsOf(
  projectId: string,
  sessionId: string,
  { requestId, stageId, data }: AgentChatMessage,
  question: string,
): JsonObject[] {
  // The ids below are built on the request, so a message without one cannot be pointed at, and
  // neither can its helpers.
  if (!requestId) return [];
  // Cut first and tidied afterwards, so the description can be shorter than MAX_QUESTION even for
  // a long question: 80 characters with ten doubled spaces among them leave 70.
  const description = question.slice(0, MAX_QUESTION).replaceAll(/\s+/g, ' ').trim();
  const own = { kind: 'agent-session', projectId, sessionId, requestId, ...(description && { description }) };
  const id = `session:${sessionId}:${requestId}`;
  // Helpers come from message data of no fixed shape, so those without a text for id and role are
  // passed over. Each takes the fields of `own` and hangs its id on that of the answer:
  // `session:s:r` becomes `session:s:r:c` for helper `c`.
  const children = listOf(data?.childAgents)
    .filter(isObject)
    .filter((child) => isText(child.id) && isText(child.role))
    .map((child) => ({
      ...own,
      childId: child.id,
      id: `${id}:${child.id}`,
      label: `${child.role} · ${child.id}`,
    }));
  return [{ ...own, id, label: `${textOf(stageId) || 'Agent'} · ${requestId}` }, ...children];
}

/** Earlier answers of a conversation, known by their questions, and those who helped with them. */
export const agentSessionCandidates = (
  projectId: string,
  sessionId: string,
  messages: readonly AgentChatMessage[],
): StructuredReference[] => {
  // Carried from one message to the next while flatMap walks them in order, so the messages have
  // to come oldest first. An answer gets the last question asked before it; those ahead of the
  // first question get no description. What a user wrote under a parent message does not replace
  // the question.
  let question = '';
  return messages
    .flatMap((message) => {
      if (message.role === 'user' && !message.parentId) question = shownWishOf(message.text);
      return sessionsOf(projectId, sessionId, message, question);
    })
    .filter(isComposerReference);
};

/**
 * The list comes from a service, so nothing about its shape is assumed: what is no object, or
 * makes no valid reference, is dropped without failing the rest. A disabled connector stays in
 * with `available: false`, so that a check can tell it is not ready instead of not found;
 * buildReferenceCandidates leaves it out.
 */
export const connectorReferenceCandidates = (projectId: string, connectors: unknown): StructuredReference[] =>
  listOf(connectors)
    .filter(isObject)
    .flatMap(({ id, label, name, iconUrl, enabled }) => {
      // Trimmed once and used for both `id` and `connectorId`, so the two cannot differ by blanks.
      const connectorId = textOf(id).trim();
      const reference = {
        id: `connector:${connectorId}`,
        kind: 'mcp-connector',
        projectId,
        connectorId,
        label: [label, name].find(isNonBlank) ?? connectorId,
        ...(isText(iconUrl) && ICON.test(iconUrl.trim()) && { iconUrl: iconUrl.trim() }),
        available: enabled !== false,
      };
      return isComposerReference(reference) ? [reference as StructuredReference] : [];
    });

/**
 * Works like the connectors above, except that two switches count: a workflow is available unless
 * it is switched off for agents or cannot be executed. Neither switch has to be present.
 */
export const mcpWorkflowReferenceCandidates = (
  projectId: string,
  workflows: unknown,
): StructuredReference[] =>
  listOf(workflows)
    .filter(isObject)
    .flatMap(({ id, title, name, format, nodeCount, agent_enabled: isEnabled, executable }) => {
      const workflowId = textOf(id).trim();
      // Format `api` with 12 nodes gives both parts joined by the dot, and a count of 0 is still
      // told. With neither part the text is empty, and the field is left off the reference.
      const description = [
        format === 'api' && '可执行 API 工作流',
        isFiniteNumber(nodeCount) && `${nodeCount} 个节点`,
      ]
        .filter(Boolean)
        .join(' · ');
      const reference = {
        id: `mcp-workflow:${workflowId}`,
        kind: 'mcp-workflow',
        projectId,
        workflowId,
        label: [title, name].find(isNonBlank) ?? workflowId,
        ...(description && { description }),
        available: isEnabled !== false && executable !== false,
      };
      return isComposerReference(reference) ? [reference as StructuredReference] : [];
    });
