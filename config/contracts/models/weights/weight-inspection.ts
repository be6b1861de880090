// What is proven of a weight file without running any model.

export type WeightStatus =
  | 'matched'
  | 'missing'
  | 'ambiguous'
  | 'invalid'
  | 'mismatch'
  | 'unsupported'
  | 'unverified'
  | 'unconfigured';

/** Of several files, the first of these that any has is the status of the whole. */
const OPEN_STATUSES: readonly WeightStatus[] = [
  ...(['missing', 'ambiguous', 'invalid', 'mismatch', 'unsupported', 'unverified', 'unconfigured'] as const),
];

/** The stored proof. It counts as long as the file stays untouched. */
export interface ModelWeightReceipt {
  readonly schemaVersion: 1;
  readonly modelId: string;
  readonly identity: string;
  /** Which question it answers. */
  readonly ruleDigest: string;
  readonly format: string;
  readonly size: number;
  readonly headerSha256?: string;
  readonly headerBytes?: number;
  readonly tensorCount?: number;
  readonly dtypeCounts?: Readonly<Record<string, number>>;
  readonly unknownDtypes?: readonly string[];
  readonly contentSha256?: string;
  readonly structureVerification: 'not-declared' | 'matched' | 'mismatch';
  readonly identityVerification: 'not-declared' | 'not-inspected' | 'matched' | 'mismatch';
  readonly status: WeightStatus;
  readonly issues: readonly string[];
  readonly capabilityBasis:
    | 'configuration-with-exact-weight-identity'
    | 'configuration-with-structure-checks'
    | 'configuration-only'
    | 'configuration-with-file-metadata';
  readonly runtimeVerified: false;
}

/** An answer for which nothing was read of the file, or nothing could be. */
export interface UnreadWeight {
  readonly status: WeightStatus;
  readonly issues: readonly string[];
  readonly modelIds?: readonly string[];
  readonly format?: string;
  readonly size?: number;
  readonly structureVerification?: undefined;
  readonly runtimeVerified: false;
}

export type WeightFileInspection = ModelWeightReceipt | UnreadWeight;

export interface ArtifactWeightInspection {
  readonly artifactId: string;
  readonly status: WeightStatus;
  readonly files: readonly WeightFileInspection[];
  readonly runtimeVerified: false;
}

export function joinedWeightStatus(files: readonly { readonly status: WeightStatus }[]): WeightStatus {
  return OPEN_STATUSES.find((status) => files.some((file) => file.status === status)) ?? 'matched';
}
