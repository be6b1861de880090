// Drafts of the clip editor are large and change little: after a stored commit, a draft travels as the difference.
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { isObject } from '../../config/contracts/json-values.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import { createJSONDelta } from '../../config/contracts/transfer/json-delta.ts';
import { utf8LengthExceeds } from '../../config/contracts/values/utf8-length.ts';

type Fields = Record<string, unknown>;

export interface DezuDezuruDraftBaseline {
  baseline: Fields;
  state: Fields;
}

const LONGEST_DELTA = 65_536;

/** The draft write as it should be sent: with the difference when there is a fitting base, else unchanged. */
export function draftAsDelta(payload: Fields, held: DezuDezuruDraftBaseline | null): Fields {
  const draft = payload.draft;
  const fits =
    held !== null &&
    payload.projectId === held.baseline.projectId &&
    payload.nodeId === held.baseline.nodeId &&
    payload.pluginId === 'plugin:clip-studio' &&
    payload.expectedRevision === held.baseline.revision &&
    !Object.hasOwn(payload, 'draftStateDelta');
  if (!fits || !isObject(draft) || !isObject(draft.state)) return payload;
  const operations = createJSONDelta(held.state, draft.state);
  if (!operations) return payload;
  const draftStateDelta = { version: 1, baseline: held.baseline, operations };
  if (utf8LengthExceeds(JSON.stringify(draftStateDelta), LONGEST_DELTA)) return payload;
  const { state: _, ...rest } = draft;
  return { ...payload, draft: rest, draftStateDelta };
}

/** What a successful state commit leaves as the base of later drafts, or nothing. */
export function committedBaseline(payload: Fields, answer: Fields): DezuDezuruDraftBaseline | null {
  const baseline = answer.stateBaseline;
  if (!isObject(payload.baseline) || !payload.baseline.documentHash || !isObject(baseline)) return null;
  const names =
    baseline.projectId === payload.projectId &&
    baseline.nodeId === payload.nodeId &&
    baseline.revision === answer.revision &&
    baseline.stateDeltaVersion === 1;
  const node = (answer.document as CanvasDocument | undefined)?.nodes?.find(
    (one) => one.id === payload.nodeId,
  );
  const { pluginId, legacyPluginState: state } = dataOf(node);
  if (!names || node?.type !== 'file' || pluginId !== 'clip-studio' || !state) return null;
  return { baseline, state };
}
