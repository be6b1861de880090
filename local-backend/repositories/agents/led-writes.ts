// What an agent writes onto a canvas, whichever of its tools does it: where others may have told it what, the cards keep that.
import { withWordsOfOthers } from '../../../config/canvas-model/document/words-of-others.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isText, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { storedRun } from './stored-runs.ts';

/** `after` as the action leaves it; without one it is its user's own. */
export function asWrittenBy(
  store: ProjectStore,
  actionId: unknown,
  before: CanvasDocument,
  after: CanvasDocument,
): CanvasDocument {
  const { action } = objectOf(isText(actionId) && storedRun(store, actionId));
  if (objectOf(action).ofOthers !== true) return after;
  const marked = withWordsOfOthers(before, after);
  store.documents.keep(marked, before);
  return marked;
}
