// What plug-ins keep in a project, as the store answers it.
import type { RevisionConflict, StoreWriteResult } from './project-answers.ts';

export interface PluginStorageRecord {
  nodeId: string;
  pluginId: string;
  keys: string[];
  /** Rises by one with every change of the node's values; 0 before the first. */
  revision: number;
  totalBytes: number;
  updatedAt?: number;
  /** Present when one key was asked for and exists. */
  value?: unknown;
}

export interface PluginStorageWritten extends PluginStorageRecord {
  ok: true;
  key: string;
  changed: boolean;
  idempotent?: true;
}

export interface PluginStorageConflict {
  ok: false;
  error: 'storage_revision_conflict' | 'storage_value_conflict';
  current: PluginStorageRecord;
}

export interface InPluginProject {
  projectId: string;
  projectRevision: number;
}

export type PluginStorageAnswer =
  | (PluginStorageWritten & InPluginProject & { ledgerId?: number })
  | (PluginStorageConflict & { current: PluginStorageRecord & InPluginProject })
  | RevisionConflict;

export interface PluginDraftRecord extends InPluginProject {
  nodeId: string;
  pluginId: string;
  draftRevision: number;
  baseSourceSha256?: string;
  draft: unknown;
  updatedAt?: number;
}

export type PluginDraftAnswer =
  | (PluginDraftRecord & { ok: true; revision: number; ledgerId?: number; idempotent?: true })
  | { ok: false; error: 'draft_revision_conflict'; current: PluginDraftRecord | null }
  | Extract<PluginStorageAnswer, { ok: false }>;

export interface PluginEnabledState {
  projectId: string;
  pluginId: string;
  enabled: boolean;
  revision: number;
  updatedAt: number;
}

export type PluginEnabledAnswer = StoreWriteResult & Pick<PluginEnabledState, 'pluginId' | 'enabled'>;
