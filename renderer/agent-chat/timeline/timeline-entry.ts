// One thing that an agent did in a turn, with all that can be told of it.

export interface TimelineOperation {
  readonly label: string;
  readonly target?: string;
  /**
   * 'running' draws a spinner, other values a dot.
   */
  readonly status?: string;
}

export interface TimelineAgent {
  readonly id: string;
  readonly role: string;
  readonly status?: string;
  readonly goal?: string;
  /**
   * Where this is missing the goal is shown in its place; an empty list shows nothing.
   */
  readonly lines?: readonly string[];
}

export interface TimelineStage {
  readonly id: string;
  readonly goal: string;
  /**
   * 'doing' is the value that draws a spinner here, not 'running'.
   */
  readonly status: string;
  readonly meta?: string;
  readonly error?: string;
}

export interface TimelineEntry {
  readonly id: string;
  readonly type: string;
  readonly label: string;
  readonly status: string;
  readonly connector?: boolean;
  readonly pendingConfirm?: boolean;
  /**
   * In percent. The bar is held within 0 to 100, but the number beside it is written as given.
   */
  readonly progress?: number;
  readonly files?: readonly { readonly filename: string; readonly fileType?: string }[];
  readonly detailText?: string;
  readonly operations?: readonly TimelineOperation[];
  readonly childAgents?: readonly TimelineAgent[];
  readonly stages?: readonly TimelineStage[];
  readonly steps?: readonly string[];
  readonly mediaGen?: { readonly prompt: string; readonly model: string };
  readonly answers?: readonly string[];
}
