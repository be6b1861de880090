// What an export of a timeline will be, before anything of it is written.

interface ExportPlan {
  /** How many media files it reads or names. */
  readonly sourceCount: number;
  readonly captions: number;
  /** In seconds. */
  readonly duration: number;
  readonly approximatedTransitions: readonly string[];
  readonly renderedTransitions: readonly string[];
}

export interface DocumentPlan extends ExportPlan {
  readonly content: string;
}

/** One run of ffmpeg, whose arguments end with the output. */
export interface RenderPlan extends ExportPlan {
  /** The arguments of runs that have to be over before, in any order. */
  readonly before?: readonly (readonly string[])[];
  readonly args: readonly string[];
  /** Texts that have to lie on the disk before the run. */
  readonly files: readonly { readonly path: string; readonly content: string }[];
  readonly width?: number;
  readonly height?: number;
}

export type ClipExportPlan = DocumentPlan | RenderPlan;
