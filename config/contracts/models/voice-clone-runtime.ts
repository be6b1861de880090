// Which runtime clones voices on this machine, as the user configured it.
import type { JsonObject } from '../json-values.ts';

export interface NativeAudioCloneConfiguration {
  $schema: 'fabrio.cosyvoice.runtime.v1';
  root: string;
  python: string;
  modelDirectory?: string;
}

export interface NativeAudioCloneConfigurationSnapshot {
  status: 'unconfigured' | 'valid' | 'invalid';
  /** Of the file's bytes; null when there is no file. */
  sourceDigest: string | null;
  file: string;
  schema: JsonObject;
  configuration?: NativeAudioCloneConfiguration;
  rawText?: string;
  /** The digest of a program that nobody has chosen here: its user reads first what is started. */
  unread?: string;
  error?: string;
  /** What would be found without a configuration. */
  effectiveConfiguration?: NativeAudioCloneConfiguration;
}

export interface NativeAudioCloneConfigurationUpdate {
  /** What the caller last saw. */
  expectedDigest: string | null;
  /** Null removes the file. */
  configuration: NativeAudioCloneConfiguration | null;
}
