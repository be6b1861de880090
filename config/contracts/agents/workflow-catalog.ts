// ComfyUI workflows as files: templates that runs, products and agents use.
import type { JsonObject } from '../json-values.ts';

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
