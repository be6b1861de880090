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

/** The canvas and the state of a clip editor's card that somebody works from. */
export interface PluginSurfaceBaseline {
  projectId: string;
  nodeId: string;
  revision: number;
  documentHash: string;
  /** Of the state as `canonicalPluginStateJSON` writes it; of {} while the card has none. */
  pluginStateHash: string;
  stateDeltaVersion: 1;
}

export type PluginStateCommitted = StoreWriteResult & { stateBaseline: PluginSurfaceBaseline };
export type PluginStateCommitAnswer = PluginStateCommitted | RevisionConflict;

/** A plug-in's new card, or the clip editor that took in the media. */
export type PluginInstantiated = StoreWriteResult & {
  pluginId: string;
  version: string;
  nodeId: string;
  /** The card was there already. */
  reused?: boolean;
  addedMedia?: number;
  addedClips?: number;
  addedDependencies?: number;
};

export interface PluginInvoked {
  ok: true;
  pluginId: string;
  method: string;
  result: unknown;
  diagnostic: string;
  /** Where in the project the files stand that it has replaced or taken away. */
  keptAt?: string;
  hostReceipt: {
    type: 'plugin-runtime';
    invocationId: string;
    pluginId: string;
    method: string;
    acknowledged: true;
  };
}
