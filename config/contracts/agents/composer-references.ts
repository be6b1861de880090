// What a message to the agent points at: a card, a medium of the project, a workflow, another conversation. The id of a
// reference follows from what it names, so that nothing is named twice.
import { IDENTIFIER, PROJECT_ID, RUN_ID } from '../identifiers.ts';
import { isNonEmptyText, isText, listOf, withoutAbsent } from '../json-values.ts';
import { holds, type Of, oneOf, optional, record, text, textLike } from '../schema.ts';

export const MAX_REFERENCES = 30;
/** Of one file. */
export const MAX_REFERENCE_BYTES = 64 * 1024 ** 2;

const MAX_LABEL = 200;

/** One opening of an editor: its place and a number. */
const SURFACE_ID = /^[a-zA-Z0-9][a-zA-Z0-9:@._-]{0,479}$/;

/** The path of its file, as its owner has named it. */
const WORKFLOW_ID = /^[^\p{Cc}]{1,480}$/u;

const named = optional(textLike(IDENTIFIER));
const run = optional(textLike(RUN_ID));

const REFERENCE = record({
  id: text,
  kind: oneOf(
    'canvas-node',
    'project-asset',
    'project-file',
    'plugin-surface',
    'comfy-workflow',
    'mcp-connector',
    'mcp-workflow',
    'model',
    'agent-session',
  ),
  projectId: textLike(PROJECT_ID),
  label: text,
  nodeId: named,
  assetId: named,
  pluginId: named,
  surfaceId: optional(textLike(SURFACE_ID)),
  editSessionId: named,
  workflowId: optional(textLike(WORKFLOW_ID)),
  sourceNodeId: named,
  connectorId: named,
  modelId: run,
  sessionId: run,
  requestId: run,
  childId: run,
  mediaType: optional(text),
  iconUrl: optional(text),
  description: optional(text),
  purpose: optional(oneOf('motion-style-example')),
});

export type ComposerReference = Of<typeof REFERENCE>;
export type ReferenceKind = ComposerReference['kind'];

type Field = keyof ComposerReference;

/** How its id begins, and what follows in it. */
const IDS: Readonly<Record<ReferenceKind, readonly [string, ...Field[]]>> = {
  'canvas-node': ['node', 'nodeId'],
  'project-asset': ['asset', 'assetId'],
  'project-file': ['asset', 'assetId'],
  'plugin-surface': ['surface', 'nodeId', 'pluginId', 'surfaceId', 'editSessionId'],
  'comfy-workflow': ['workflow', 'sourceNodeId', 'workflowId'],
  'mcp-connector': ['connector', 'connectorId'],
  'mcp-workflow': ['mcp-workflow', 'workflowId'],
  model: ['model', 'modelId'],
  'agent-session': ['session', 'sessionId'],
};

const NAMES: readonly Field[] = [
  'nodeId',
  'assetId',
  'modelId',
  'workflowId',
  'connectorId',
  'sessionId',
  'id',
];
const KEPT: readonly Field[] = [
  'nodeId',
  'assetId',
  'modelId',
  'mediaType',
  'iconUrl',
  'description',
  'pluginId',
  'surfaceId',
  'editSessionId',
  'workflowId',
  'connectorId',
  'sourceNodeId',
  'sessionId',
  'requestId',
  'childId',
];

/** What names the target, in the order of the id. */
export const identityFields = (kind: ReferenceKind): readonly Field[] => {
  const [, ...fields] = IDS[kind];
  return kind === 'agent-session' ? [...fields, 'requestId', 'childId'] : fields;
};

export function isComposerReference(value: unknown): value is ComposerReference {
  if (!holds(REFERENCE, value)) return false;
  const [prefix, ...needed] = IDS[value.kind];
  const parts = identityFields(value.kind).flatMap((field) => value[field] ?? []);
  return needed.every((field) => isNonEmptyText(value[field])) && value.id === [prefix, ...parts].join(':');
}

export function normalizeComposerReference(reference: ComposerReference): ComposerReference {
  const { id, kind, projectId, purpose } = reference;
  const label = reference.label.replaceAll(/\s+/g, ' ').trim().slice(0, MAX_LABEL);
  const name = NAMES.map((field) => reference[field]).find(isNonEmptyText);
  return withoutAbsent({
    id,
    kind,
    projectId,
    label: label || name || id,
    ...Object.fromEntries(
      KEPT.map((field) => [field, reference[field]]).filter(([, value]) => isText(value)),
    ),
    purpose: kind === 'project-asset' ? purpose : undefined,
  }) as ComposerReference;
}

/** What a project may keep of a list: its own, and not too many. */
export const composerReferencesOf = (stored: unknown, projectId?: string): ComposerReference[] =>
  listOf(stored)
    .filter(isComposerReference)
    .filter((reference) => projectId === undefined || reference.projectId === projectId)
    .slice(0, MAX_REFERENCES)
    .map(normalizeComposerReference);

export const nodeReference = (projectId: string, nodeId: string, label: string): ComposerReference => ({
  id: `node:${nodeId}`,
  kind: 'canvas-node',
  projectId,
  label,
  nodeId,
});
