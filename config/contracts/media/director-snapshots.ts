// Pictures that the director's stage hands over as files of the project, and what came of comparing one with a reference.
import { IN_PROJECT } from '../operations/inputs.ts';
import { coded, list, type Of, record, text, textLike } from '../schema.ts';

const SNAPSHOT_ID = /^(?!\.)(?!.*\.\.)[A-Za-z0-9_.-]{1,120}$/;
export const SNAPSHOT_BATCH = record({
  ...IN_PROJECT,
  captures: coded(
    'INVALID_BATCH',
    list(
      record({ id: coded('INVALID_ID', textLike(SNAPSHOT_ID)), dataUrl: coded('INVALID_JPEG', text) }),
      1,
      8,
    ),
  ),
});
export type SnapshotBatch = Of<typeof SNAPSHOT_BATCH>;

export interface StagedSnapshots {
  readonly ok: true;
  /** Within the project, with forward slashes. */
  readonly paths: readonly string[];
}

export interface DirectorComparisonRequest {
  readonly requestId: string;
  readonly projectId: string;
  readonly renderPath: string;
  readonly referencePath: string;
}

/** All shares have at most three decimals. */
export interface DirectorComparisonMetrics {
  readonly ok: true;
  readonly silhouette_iou: number;
  readonly color_similarity: number;
  readonly composite_score: number;
  readonly aspect_ratio: {
    readonly render: number;
    readonly reference: number;
    readonly delta_ratio: number;
  };
  readonly grid_diff_4x4_row_major: readonly number[];
  readonly worst_cell: { readonly row: number; readonly col: number; readonly diff: number };
  readonly verdict: 'strong' | 'moderate' | 'weak';
  readonly caveat: string;
}

export interface DirectorComparisonFailure {
  readonly ok: false;
  readonly error: { readonly code: string; readonly phase: string; readonly message: string };
}
