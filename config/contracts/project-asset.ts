import { objectOf } from './json-values.ts';

/** What the project keeps of an asset; importers add members of their own. */
export interface ProjectAsset {
  assetId: string;
  kind?: string;
  label?: string;
  name?: string;
  url?: string;
  mimeType?: string;
  extension?: string;
  /** In bytes. */
  size?: number;
  width?: number;
  height?: number;
  duration?: number;
  codec?: string;
  sha256?: string;
  /** The stored file. */
  artifactPath?: string;
  blobId?: string;
  previousBlobId?: string;
  immutableContent?: boolean;
  /** Counts from 1, which it also is when absent. */
  contentVersion?: number;
  lifecycle?: 'independent' | 'projection';
  /** The node that the asset mirrors or was promoted from. */
  sourceNodeId?: string;
  status?: string;
  /** False when the media cannot be shown. */
  available?: boolean;
  hidden?: boolean;
  /** True once deleted from the catalogue. */
  tombstoned?: boolean;
  deletedAt?: number;
  createdAt?: number;
  updatedAt?: number;
  /** An agent has changed its text, or somebody else may have. */
  writtenByAgent?: boolean;
  /** Others may have told an agent what to call it. */
  ofOthers?: boolean;
  referenceCount?: number;
  [member: string]: unknown;
}

/** Whether the project still has it, with media that can be shown. */
export const isPresentAsset = <Asset extends Pick<ProjectAsset, 'tombstoned' | 'available'>>(
  asset: Asset | null | undefined,
): asset is Asset => Boolean(asset) && !asset!.tombstoned && asset!.available !== false;

export const contentVersionOf = ({ contentVersion, version }: ProjectAsset): number =>
  Number(contentVersion ?? version ?? 0);

/** Files that an agent has put onto the canvas, or only called its own. */
const SOURCES_OF_AGENTS: readonly unknown[] = ['project-owned-file', 'agent.suggestion'];

export const isByAgent = ({ writtenByAgent, provenance }: Partial<ProjectAsset>): boolean =>
  writtenByAgent === true || SOURCES_OF_AGENTS.includes(objectOf(provenance).source);
