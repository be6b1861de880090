// A workflow that the user runs at a cloud service: read from the file that the service exports, then corrected by hand.
import {
  type CloudWorkflowConfig,
  type CloudWorkflowField,
  type CloudWorkflowSource,
  validateCloudWorkflow,
} from '../../../config/contracts/cloud-workflow/binding.ts';
import { importCloudWorkflow } from '../../../config/contracts/cloud-workflow/import.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';

/**
 * In bytes, 1024 × 1024; a file of exactly this size is still read.
 */
export const MAX_WORKFLOW_BYTES = 1_048_576;

export interface ImportedWorkflow {
  workflowId: string;
  workflowApi: CloudWorkflowConfig;
}

/**
 * Throws a SyntaxError for text that is not JSON, which the field tells in words of its own. The
 * result is not validated here; that happens in routeWithWorkflow.
 */
export function readCloudWorkflow(text: string, route: MediaRoute, kind: string): ImportedWorkflow {
  const value: unknown = JSON.parse(text);
  const { workflowId, webappId, generateParams } = objectOf(value);
  // The first of the three that is neither null nor missing counts.
  const ownId = workflowId ?? webappId ?? objectOf(generateParams).workflowUuid;
  // Digits beyond that are already lost, and the id would be another one's.
  if (typeof ownId === 'number' && !Number.isSafeInteger(ownId)) throw failure('cloud_workflow_id_imprecise');
  const read = importCloudWorkflow(value, route.providerId, kind);
  // Only this provider gets a mode filled in, and only where the import found none: 'app' for the
  // model app-api, 'workflow' for the others.
  const needsMode = route.providerId === 'runninghub' && !read.mode;
  const mode = route.modelId === 'app-api' ? 'app' : 'workflow';
  // An id already in the route wins over the file's. An empty one counts as none, and without
  // either the id is ''.
  return {
    workflowId: route.workflowId || String(ownId ?? ''),
    workflowApi: needsMode ? { ...read, mode } : read,
  };
}

/** Throws what is wrong with it. */
export const routeWithWorkflow = (
  route: MediaRoute,
  kind: string,
  { workflowId, workflowApi }: ImportedWorkflow,
): MediaRoute => ({
  ...route,
  workflowId,
  workflowApi: validateCloudWorkflow(workflowApi, route.providerId, kind),
});

/**
 * Node 6 with the field text gives 6:text. The choice of the prompt input uses it as its value.
 */
export const fieldKey = ({ nodeId, fieldName }: CloudWorkflowField): string => `${nodeId}:${fieldName}`;

/**
 * Copies the config and its fields, so the one passed in stays unchanged.
 */
const withSources = (
  config: CloudWorkflowConfig,
  sourceOf: (field: CloudWorkflowField) => CloudWorkflowSource,
): CloudWorkflowConfig => ({
  ...config,
  fields: config.fields.map((field) => ({ ...field, source: sourceOf(field) })),
});

/**
 * Text fields only, and none that serves as a reference, so choosing a prompt from them cannot
 * take a reference away.
 */
export const promptCandidates = ({ fields }: CloudWorkflowConfig): CloudWorkflowField[] =>
  fields.filter(({ fieldValue, source }) => typeof fieldValue === 'string' && source !== 'reference');

/**
 * The former prompt field becomes fixed when another is chosen. An empty key matches no field, as
 * each key has a colon, and so leaves no prompt.
 */
export const withPrompt = (config: CloudWorkflowConfig, key: string): CloudWorkflowConfig =>
  withSources(config, (field) => {
    if (fieldKey(field) === key) return 'prompt';
    return field.source === 'prompt' ? 'fixed' : field.source;
  });

/** The nodes that set both sides of the picture. */
export function sizeNodes({ fields }: CloudWorkflowConfig): string[] {
  const hasSide = (nodeId: string, name: string) =>
    fields.some(
      (field) => field.nodeId === nodeId && field.fieldName === name && typeof field.fieldValue === 'number',
    );
  // Each node once, in the order in which the fields first name it.
  return [...new Set(fields.map(({ nodeId }) => nodeId))].filter(
    (nodeId) => hasSide(nodeId, 'width') && hasSide(nodeId, 'height'),
  );
}

/** Without a node the workflow keeps its own size. */
export function withSizeNode(config: CloudWorkflowConfig, nodeId: string): CloudWorkflowConfig {
  const candidates = sizeNodes(config);
  return withSources(config, (field) => {
    const isSide = field.fieldName === 'width' || field.fieldName === 'height';
    // A width or height on a node that lacks the other side keeps its source, as do all other
    // fields.
    if (!isSide || !candidates.includes(field.nodeId)) return field.source;
    // With nodes 5 and 9 as candidates, choosing 9 gives its fields the sources width and height
    // and makes those of 5 fixed; choosing none makes both fixed.
    return field.nodeId === nodeId ? (field.fieldName as 'width' | 'height') : 'fixed';
  });
}
