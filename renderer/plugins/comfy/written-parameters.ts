// What stands in the fields of a workflow counts: it is stored a moment after it was written, and before anything reads the
// workflow. A half-written text waits, also while another node is looked at.
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, parsedJson } from '../../../config/contracts/json-values.ts';
import type { NodePatch } from '../../model-routes/workflow-graph/graph-edits.ts';
import type { HalfWritten } from '../editing/half-written.ts';

export interface WrittenParameters {
  readonly parameters: string;
  /** Only of workflows that have them. */
  readonly widgets?: string;
}

interface WrittenHost {
  waiting: HalfWritten<WrittenParameters>;
  save(nodeId: string, patch: NodePatch): Promise<unknown>;
  onFailure(error: unknown): void;
  /** The node whose text keeps the workflow from being read. */
  onUnreadable(nodeId: string): void;
}

const SETTLED_MS = 500;

export function patchOf({ parameters, widgets }: WrittenParameters): NodePatch {
  const inputs = parsedJson(parameters);
  if (!isObject(inputs)) throw failure('comfy_editor_parameters_invalid');
  if (widgets === undefined) return { inputs };
  const widgetValues = parsedJson(widgets);
  if (!Array.isArray(widgetValues)) throw failure('comfy_editor_widgets_invalid');
  return { inputs, widgetValues };
}

export function createWrittenParameters({ waiting: kept, save, onFailure, onUnreadable }: WrittenHost) {
  const { texts: waiting } = kept;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function store(refuse: (nodeId: string, error: unknown) => void): Promise<void> {
    clearTimeout(timer);
    try {
      await storeEach(refuse);
    } finally {
      kept.keep();
    }
  }

  async function storeEach(refuse: (nodeId: string, error: unknown) => void): Promise<void> {
    for (const [nodeId, text] of [...waiting]) {
      let patch: NodePatch;
      try {
        patch = patchOf(text);
      } catch (error) {
        refuse(nodeId, error);
        continue;
      }
      waiting.delete(nodeId);
      try {
        await save(nodeId, patch);
      } catch (error) {
        if (!waiting.has(nodeId)) waiting.set(nodeId, text);
        throw error;
      }
    }
  }

  return Object.freeze({
    write(nodeId: string, text: WrittenParameters): void {
      waiting.set(nodeId, text);
      clearTimeout(timer);
      timer = setTimeout(() => void store(() => {}).catch(onFailure), SETTLED_MS);
    },
    waitingOf: (nodeId: string): WrittenParameters | undefined => waiting.get(nodeId),
    /** Stores what can be; the rest goes on waiting. */
    keep: () => store(() => {}),
    /** For whoever reads the workflow next. */
    settle: () =>
      store((nodeId, error) => {
        onUnreadable(nodeId);
        throw error;
      }),
    /** Another workflow has taken the place of the one that was written in. */
    forget(): void {
      clearTimeout(timer);
      waiting.clear();
      kept.keep();
    },
  });
}
