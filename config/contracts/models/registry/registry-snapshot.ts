// The registry of model products as it stands on this machine, and how it is changed.
import type { ModelProductConfiguration, ModelProductFragment } from '../model-product.ts';
import type { ModelRecordPatch } from './record-patches.ts';

export interface RegistryDiagnostic {
  readonly code: string;
  readonly field?: string;
  readonly recordId?: string;
}

interface SnapshotState {
  readonly overrideFile: string;
  readonly diagnostics: readonly RegistryDiagnostic[];
}

/** Closed to changes: everybody gets the same one until a file changes. */
export interface ReadableRegistrySnapshot extends SnapshotState {
  /** "stale": the files can't be used now, so this is what they last said. */
  readonly status: 'valid' | 'stale';
  readonly configuration: ModelProductConfiguration;
  /** The user's own records. */
  readonly overrides: ModelProductFragment;
  readonly bundledConfiguration: ModelProductConfiguration;
  readonly bundledRevision: number;
  readonly revision: number;
  /** Of the texts of all files: who writes names the state that he saw. */
  readonly sourceDigest: string;
  readonly configurationDigest: string;
}

export interface InvalidRegistrySnapshot extends SnapshotState {
  readonly status: 'invalid';
  readonly configuration?: undefined;
  readonly overrides?: undefined;
  readonly bundledConfiguration?: undefined;
  readonly bundledRevision?: undefined;
  readonly revision?: number;
  readonly sourceDigest?: string;
  readonly configurationDigest?: undefined;
}

export type ModelProductRegistrySnapshot = ReadableRegistrySnapshot | InvalidRegistrySnapshot;

export interface ModelProductConfigurationNotice {
  readonly status: ModelProductRegistrySnapshot['status'];
  readonly sourceDigest?: string;
  readonly configurationDigest?: string;
  readonly revision?: number;
  readonly diagnostics: readonly RegistryDiagnostic[];
}

export interface ModelProductConfigureRequest {
  /** The user's records as they shall be; or, with `mergeOverrides`, those that change. */
  readonly configuration?: unknown;
  readonly expectedRevision: number;
  readonly expectedDigest: string;
  /** Only keeps the present state, to return to it. */
  readonly checkpointOnly?: boolean;
  readonly restoreHistoryRef?: string;
  /** Tells what that state would bring, and brings nothing. */
  readonly previewOnly?: boolean;
  /** Replaces files that can't be used. */
  readonly repairInvalid?: boolean;
  readonly mergeOverrides?: boolean;
  readonly recordPatches?: readonly ModelRecordPatch[];
}

export type ModelProductConfigureReceipt =
  | ({
      readonly ok: true;
      /** Names the state that was replaced. */
      readonly historyRef: string;
      readonly restoredFrom?: string;
      readonly configurationReadbackVerified?: true;
    } & ModelProductRegistrySnapshot)
  | {
      readonly ok: false;
      readonly error: 'revision_conflict';
      readonly current: ModelProductRegistrySnapshot;
    };
