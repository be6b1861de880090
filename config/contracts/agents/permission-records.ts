// What agents were allowed to do with files and commands of this machine, and what they were refused.

export interface PermissionRecord {
  readonly id: string;
  /** Milliseconds since the epoch. */
  readonly at: number;
  readonly kind: string;
  /** What the agent called. */
  readonly method?: string;
  readonly [fact: string]: unknown;
}

export interface PermissionRecords {
  readonly retentionDays: number;
  readonly maxBytes: number;
  readonly directory: string;
  /** The newest first. */
  readonly events: readonly PermissionRecord[];
}
