// One model file on this machine, as the catalogue stores, matches and shows it.
import type { AdapterComponentRole } from './adapter-package.ts';

/** What a person can pick to generate with. */
export type GeneratorCategory = 'checkpoint' | 'lora' | 'vae' | 'tts' | 'llm';

/** Real model files that only serve as parts of others. */
export type ComponentCategory = Exclude<AdapterComponentRole, 'model' | 'vae'> | 'preview-vae';

export type ModelCategory = GeneratorCategory | ComponentCategory;

/** A weight file's place in a folder of many files that together are one model. */
export interface DiffusersPackageMatch {
  readonly family: string;
  readonly root: string;
  readonly role: AdapterComponentRole;
  readonly adapterIds: readonly string[];
  readonly packageSignatures: readonly string[];
}

export interface ModelCatalogEntry {
  id: string;
  name: string;
  category: ModelCategory;
  diffusersPackage?: DiffusersPackageMatch;
  format: string;
  /** Read from the name, never from the file: they say nothing about whether an engine can load it. */
  precisionHints: string[];
  precisionHintsSource: 'filename';
  root: string;
  relativePath: string;
  filePath: string;
  fileSizeBytes: number;
  fileSizeMb: number;
  lastModified: number;
  isLocal: true;
  /** Of the file's path, size and time: it says nothing about the content. */
  integrity: { kind: 'metadata-sha256'; sha256: string };
  runtimeVerified: false;
  /** Other paths under which the same file was found. */
  indexedPaths?: string[];
  /** Where the file lay before it was moved, latest first. */
  formerPaths?: string[];
}
