// ComfyUI workflows as files: templates that runs, products and agents use.
import type { JsonObject } from '../json-values.ts';
import { coded, loose, type Of, optional, record, text, textLike } from '../schema.ts';

/** Its file is looked for, whatever the id. */
export const ONE_WORKFLOW = record({ id: loose<string>() });
export type OneWorkflow = Of<typeof ONE_WORKFLOW>;

/** In an address, true is a word. */
export const WORKFLOW_LISTING = record({ agentOnly: optional(loose<boolean>()) });
export type WorkflowListing = Of<typeof WORKFLOW_LISTING>;
/**
 * Spreads the id member of ONE_WORKFLOW, as the other records about one workflow do, so a change
 * to how an id is read there reaches them all.
 */
export const WORKFLOW_READING = record({ ...ONE_WORKFLOW.members, includeGraph: optional(loose<boolean>()) });
export type WorkflowReading = Of<typeof WORKFLOW_READING>;

/**
 * The new graph comes with the digest of the source it replaces, written as 64 lowercase hex
 * digits: the pattern has no room for capitals or a shorter text.
 */
export const GRAPH_CHANGE = record({
  ...ONE_WORKFLOW.members,
  graph: loose<JsonObject>(),
  /** Of the file that the new graph replaces. */
  expectedSourceSha256: coded('workflow_source_digest_required', textLike(/^[a-f0-9]{64}$/)),
});
export type GraphChange = Of<typeof GRAPH_CHANGE>;
export const AGENT_ACCESS = record({ ...ONE_WORKFLOW.members, enabled: loose<boolean>() });
export type AgentAccess = Of<typeof AGENT_ACCESS>;
export const WORKFLOW_NAMING = record({
  ...ONE_WORKFLOW.members,
  title: coded('invalid_workflow_metadata', text),
  description: optional(loose<string>()),
});
export type WorkflowNaming = Of<typeof WORKFLOW_NAMING>;

export const WORKFLOW_IMPORT = record({
  /** One of the user's; his own when absent. */
  directory: optional(loose<string>()),
  filename: loose<string>(),
  dataBase64: loose<string>(),
});
export type WorkflowImport = Of<typeof WORKFLOW_IMPORT>;
export const DIRECTORY_ADDITION = record({ directory: coded('workflow_directory_invalid', text) });
export const DIRECTORY_REMOVAL = record({ directory: coded('workflow_directory_not_found', text) });
/**
 * Derived from the addition, yet it fits the removal too: both records hold just a `directory`
 * made from `text` and differ only in the code that a fault carries.
 */
export type WorkflowDirectory = Of<typeof DIRECTORY_ADDITION>;

export type WorkflowFormat = 'ui' | 'api';

export interface WorkflowInspection {
  format: WorkflowFormat;
  /** The editor's own form can't be run. */
  executable: boolean;
  nodeCount: number;
  linkCount: number;
  nodeTypes: string[];
  models: string[];
}

export interface WorkflowSummary extends WorkflowInspection {
  source_sha256: string;
  updatedAt: number;
}

/**
 * The part that list entries and details share beyond the inspection. It stays unexported, so
 * other modules reach these fields through the two interfaces that extend it.
 */
interface WorkflowFacts {
  id: string;
  title: string;
  description: string;
  source: 'bundled' | 'user';
  agent_enabled: boolean;
}

export interface WorkflowCatalogEntry extends WorkflowSummary, WorkflowFacts {
  directory: string;
}

/**
 * Extends the inspection and not the summary, so unlike a catalog entry it has neither `updatedAt`
 * nor `directory`, and declares the digest itself. The graph is optional: a reader has to cope
 * with a detail that lacks it.
 */
export interface WorkflowDetail extends WorkflowInspection, WorkflowFacts {
  source_sha256: string;
  graph?: JsonObject;
}

export interface WorkflowDirectoryStatus {
  directory: string;
  key: string;
  builtIn: boolean;
  exists: boolean;
  fileCount: number;
  error: '' | 'directory_missing' | 'directory_unavailable';
}
