// The steps of a script that can be taken back. Edits of one kind that follow one another at once are one step.
import type { AudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';

export interface DraftHistory {
  readonly draft: AudioDialogueDraft;
  readonly past: readonly AudioDialogueDraft[];
  readonly future: readonly AudioDialogueDraft[];
  /** What was edited last, and when: more of it joins that step. */
  readonly step?: { readonly name: string; readonly at: number };
}

const MOST_STEPS = 100;
const SAME_STEP_MS = 1000;

export const historyOf = (draft: AudioDialogueDraft): DraftHistory => ({ draft, past: [], future: [] });

/** Without a name it is a step of its own. */
export function withEdit(
  history: DraftHistory,
  draft: AudioDialogueDraft,
  name?: string,
  at = Date.now(),
): DraftHistory {
  if (draft === history.draft) return history;
  const { past, step } = history;
  const goesOn = name !== undefined && step?.name === name && at - step.at < SAME_STEP_MS;
  return {
    draft,
    past: goesOn ? past : [...past, history.draft].slice(-MOST_STEPS),
    future: [],
    ...(name !== undefined && { step: { name, at } }),
  };
}

export function undone({ draft, past, future }: DraftHistory): DraftHistory | undefined {
  const before = past.at(-1);
  return before && { draft: before, past: past.slice(0, -1), future: [draft, ...future] };
}

export function redone({ draft, past, future: [next, ...future] }: DraftHistory): DraftHistory | undefined {
  return next && { draft: next, past: [...past, draft], future };
}
