/*
 * The foreground tool of a picture: how its settings change when the person changes the way of working, and what of them
 * may run on the picture that is shown. A plan that isn't used for the moment is parked in a record that names its own
 * picture, and comes back only there.
 */
import type { JsonObject } from '../../json-values.ts';
import { isPresentAsset } from '../../project-asset.ts';
import type { ExactAsset } from './checks.ts';
import type { ForegroundMaskBinding, ForegroundSelection } from './foreground.ts';
import type { MaskStroke } from './strokes.ts';

/** Whatever else the tool keeps is carried through untouched. */
export interface ForegroundEditorSettings extends JsonObject {
  foregroundCorrections?: ForegroundMaskBinding;
  foregroundSelection?: ForegroundSelection;
  foregroundRefine?: boolean;
  foregroundEditingDraft?: ForegroundEditingDraft;
}

export interface ForegroundEditingDraft {
  version: 1;
  /** Empty while no picture was known. */
  sourceAssetId: string;
  sourceSha256: string;
  selection?: ForegroundSelection;
  /** The mask with its strokes, as it was when object selection began. */
  corrections?: ForegroundMaskBinding;
  /** The picture on which the plan runs at present. */
  activeSource?: ExactAsset;
}

/** The record of an asset, as far as it counts here. */
export interface ForegroundAsset {
  readonly assetId?: string;
  readonly sha256?: string;
  readonly available?: boolean;
  readonly tombstoned?: boolean;
  readonly provenance?: JsonObject;
}

export interface ForegroundContext {
  readonly source?: ForegroundAsset;
  readonly stateAsset?: ForegroundAsset;
}

export type ForegroundTransition =
  | { kind: 'scope' }
  | { kind: 'automatic' }
  | { kind: 'mask'; binding: ForegroundMaskBinding }
  | { kind: 'mode'; refine: boolean }
  | { kind: 'brush'; strokes: MaskStroke[] };

const MOST_HINTS = 64;

/** The same settings when nothing changes; never a change of the given ones. */
export function transitionImageForegroundEditing(
  settings: ForegroundEditorSettings,
  transition: ForegroundTransition,
  { source = {}, stateAsset }: ForegroundContext = {},
): ForegroundEditorSettings {
  if (transition.kind === 'scope') return scoped(settings, source, stateAsset);
  if (transition.kind === 'brush') return brushed(settings, transition.strokes, source, stateAsset);
  const { foregroundEdgeRefinement: _, ...current } = settings;
  if (transition.kind === 'automatic') return withoutSelection(current, source);
  if (transition.kind === 'mask') {
    return {
      ...withoutSelection(current, source),
      foregroundCorrections: transition.binding,
      foregroundCorrectionMode: 'keep',
    };
  }
  if (transition.kind !== 'mode') return { ...settings };
  return transition.refine ? selecting(current, source, stateAsset) : notSelecting(current, source);
}

/** What the picture that is shown may draw and run now. Nothing of it is stored. */
export function foregroundExecutionView(
  settings: ForegroundEditorSettings,
  { source = {}, stateAsset }: ForegroundContext = {},
): ForegroundEditorSettings {
  const { foregroundEditingDraft: draft, foregroundCorrections: binding } = settings;
  const isOwned = draft !== undefined && isSame(ownerOf(draft), source);
  const runsElsewhere = draft?.activeSource !== undefined && !isSame(draft.activeSource, source);
  if (draft && !isOwned && (runsElsewhere || !draft.activeSource)) return unselected(settings);
  if (settings.foregroundRefine !== true) {
    return draft && settings.foregroundSelection ? unselected(settings) : settings;
  }
  if (binding && !isSame(imageOf(binding), source)) return unselected(settings);
  if (settings.foregroundSelection && !runsElsewhere) {
    return draft && !draft.activeSource
      ? { ...settings, foregroundEditingDraft: { ...draft, activeSource: ownerOf(draft) } }
      : settings;
  }
  if (draft?.selection && isOwned && certifiedSelection(draft.selection, source, stateAsset)) {
    const foregroundEditingDraft = { ...draft, activeSource: ownerOf(draft) };
    return { ...settings, foregroundSelection: draft.selection, foregroundEditingDraft };
  }
  return binding || runsElsewhere ? unselected(settings) : settings;
}

/** Whether a selection may go on from what it has left: only on a picture that vouches for exactly that. */
export function certifiedSelection(
  selection: ForegroundSelection | undefined,
  source: ForegroundAsset = {},
  stateAsset?: ForegroundAsset,
): boolean {
  if (!selection) return false;
  const { state } = selection;
  if (!state) return true;
  if (!isPresentAsset(source)) return false;
  if (stateAsset && (!isPresentAsset(stateAsset) || stateAsset.sha256 !== state.sha256)) return false;
  const certificate = source.provenance?.foregroundContinuation as JsonObject | undefined;
  const isVouchedFor =
    certificate?.version === 1 &&
    isSame(certificate.result as ForegroundAsset | undefined, source) &&
    isSame(certificate.state as ForegroundAsset | undefined, state);
  if (isVouchedFor) return true;
  const evidence = stateAsset?.provenance;
  return (
    stateAsset !== undefined &&
    isSame(stateAsset, state) &&
    evidence?.internalImageProcessingEvidence === true &&
    evidence.evidenceRole === 'object-selection-state' &&
    isSame({ assetId: evidence.sourceAssetId, sha256: evidence.sourceSha256 } as ForegroundAsset, source)
  );
}

/** A selection that belongs to no picture yet becomes that of the one shown. */
function scoped(
  settings: ForegroundEditorSettings,
  source: ForegroundAsset,
  stateAsset?: ForegroundAsset,
): ForegroundEditorSettings {
  const { foregroundSelection: selection, foregroundCorrections, foregroundEditingDraft } = settings;
  if (foregroundEditingDraft || foregroundCorrections || !selection || !isExact(source)) return settings;
  if (!certifiedSelection(selection, source, stateAsset)) return settings;
  const record = { ...newRecord(source), activeSource: exactly(source), selection };
  return { ...settings, foregroundEditingDraft: record };
}

function withoutSelection(
  settings: ForegroundEditorSettings,
  source: ForegroundAsset,
): ForegroundEditorSettings {
  const wasSelecting = settings.foregroundRefine === true || settings.foregroundSelection !== undefined;
  const { foregroundCorrections: _, ...rest } = unselected(parked(settings, source));
  return { ...(wasSelecting ? withAnyBackend(rest) : rest), foregroundRefine: false };
}

function notSelecting(settings: ForegroundEditorSettings, source: ForegroundAsset): ForegroundEditorSettings {
  const draft = settings.foregroundEditingDraft;
  const isParked = settings.foregroundSelection === undefined && draft?.selection !== undefined;
  const next = unselected(
    isParked ? { ...settings, foregroundEditingDraft: unanchored(draft) } : parked(settings, source),
  );
  const { foregroundEditingDraft: record, foregroundCorrections: binding } = next;
  const kept = record && isSame(ownerOf(record), source) ? record.corrections : undefined;
  const isSameMask =
    kept?.baseMaskAssetId === binding?.baseMaskAssetId && kept?.baseMaskSha256 === binding?.baseMaskSha256;
  // Strokes that are there are newer than those of the record, and so is that all of them were taken away.
  const wasSelecting = settings.foregroundRefine === true;
  const comeBack = wasSelecting && kept && binding?.strokes.length === 0 && isSameMask;
  return {
    ...withAnyBackend(next),
    foregroundRefine: false,
    ...(comeBack && { foregroundCorrections: kept }),
  };
}

function selecting(
  settings: ForegroundEditorSettings,
  source: ForegroundAsset,
  stateAsset?: ForegroundAsset,
): ForegroundEditorSettings {
  const next = { ...withAnyBackend(settings), foregroundRefine: true };
  if (!isExact(source) || !isPresentAsset(source)) return unselected(next);
  const { foregroundEditingDraft: draft, foregroundCorrections: binding } = settings;
  const own = draft && isSame(ownerOf(draft), source) ? draft : undefined;
  const state = own?.selection?.state;
  const evidence = state && stateAsset?.assetId === state.assetId ? stateAsset : undefined;
  const resumes = certifiedSelection(own?.selection, source, evidence);
  const left = isFromElsewhere(settings, source)
    ? parked(settings, source).foregroundEditingDraft
    : undefined;
  const other = left ?? (own ? undefined : draft);
  const record = other ? foreignRecord(other) : (own ?? newRecord(source));
  // While objects are selected, the strokes are in the record already.
  const wasSelecting = settings.foregroundRefine === true && settings.foregroundSelection !== undefined;
  const painted = (wasSelecting && draft?.corrections) || binding;
  const current = wasSelecting && !isFromElsewhere(settings, source) && settings.foregroundSelection;
  return {
    ...next,
    foregroundSelection: current || (resumes && own?.selection) || { version: 1, points: [] },
    ...(binding && { foregroundCorrections: { ...binding, strokes: [] } }),
    foregroundEditingDraft: {
      ...record,
      ...(binding && { corrections: painted }),
      activeSource: exactly(source),
    },
    foregroundCorrectionMode: 'keep',
  };
}

function brushed(
  given: ForegroundEditorSettings,
  strokes: MaskStroke[],
  source: ForegroundAsset,
  stateAsset?: ForegroundAsset,
): ForegroundEditorSettings {
  if (given.foregroundEdgeRefinement !== undefined) return given;
  const selects = given.foregroundRefine === true && given.foregroundSelection !== undefined;
  if (selects && strokes.length > MOST_HINTS) return given;
  // The first mark on another picture begins a plan there: it isn't put into the one that is shown no more.
  const settings = selects && isFromElsewhere(given, source) ? selecting(given, source, stateAsset) : given;
  const { foregroundSelection: selection, foregroundCorrections: binding } = settings;
  if (selects && selection) {
    const foregroundSelection = { ...selection, points: strokes.flatMap(hintOf) };
    const unpainted = binding && { foregroundCorrections: { ...binding, strokes: [] } };
    return { ...settings, foregroundSelection, ...unpainted };
  }
  if (!binding) return { ...settings };
  return { ...unselected(parked(settings, source)), foregroundCorrections: { ...binding, strokes } };
}

/** A drag moves its hint: only where it ended counts. */
function hintOf({ mode, points }: MaskStroke): ForegroundSelection['points'] {
  const last = points.at(-1);
  return last ? [{ x: last.x, y: last.y, label: mode }] : [];
}

/** Puts the plan into the record of the picture to which it belongs. */
function parked(settings: ForegroundEditorSettings, source: ForegroundAsset): ForegroundEditorSettings {
  const { foregroundEditingDraft: draft, foregroundSelection: current } = settings;
  const owner = pictureOfPlan(settings, source);
  const isOwn = draft !== undefined && isSame(ownerOf(draft), owner);
  // Without a plan of its own, this picture leaves that of the other one where it is.
  const record = draft && (isOwn || (!current && draft.selection)) ? draft : newRecord(owner);
  const selection = current ?? record.selection;
  const kept = { ...unanchored(record), ...(selection && { selection }) };
  return { ...settings, foregroundEditingDraft: kept };
}

/** Hints that were set while the record held another picture's plan belong to the picture on which they were set. */
function pictureOfPlan(settings: ForegroundEditorSettings, source: ForegroundAsset): ForegroundAsset {
  const { foregroundEditingDraft: draft, foregroundCorrections: binding } = settings;
  if (draft?.activeSource && settings.foregroundSelection) return draft.activeSource;
  if (binding) return imageOf(binding);
  return draft?.sourceAssetId ? ownerOf(draft) : source;
}

function isFromElsewhere(settings: ForegroundEditorSettings, source: ForegroundAsset): boolean {
  const { foregroundEditingDraft: draft, foregroundSelection } = settings;
  return (
    draft !== undefined &&
    foregroundSelection !== undefined &&
    isExact(source) &&
    !isSame(draft.activeSource ?? ownerOf(draft), source)
  );
}

function unanchored({ activeSource: _, ...record }: ForegroundEditingDraft): ForegroundEditingDraft {
  return record;
}

function foreignRecord({ selection, ...draft }: ForegroundEditingDraft): ForegroundEditingDraft {
  const { sourceAssetId, sourceSha256 } = draft;
  return { version: 1, sourceAssetId, sourceSha256, ...(selection && { selection }) };
}

const newRecord = ({ assetId = '', sha256 = '' }: ForegroundAsset): ForegroundEditingDraft => ({
  version: 1,
  sourceAssetId: assetId,
  sourceSha256: sha256,
});

function unselected({ foregroundSelection: _, ...rest }: ForegroundEditorSettings): ForegroundEditorSettings {
  return rest;
}

function withAnyBackend({
  foregroundModelId: _,
  ...rest
}: ForegroundEditorSettings): ForegroundEditorSettings {
  return { ...rest, imageOperationBackendId: 'auto' };
}

const ownerOf = (draft: ForegroundEditingDraft): ExactAsset => ({
  assetId: draft.sourceAssetId,
  sha256: draft.sourceSha256,
});

const imageOf = (binding: ForegroundMaskBinding): ExactAsset => ({
  assetId: binding.sourceAssetId,
  sha256: binding.sourceSha256,
});

const exactly = ({ assetId = '', sha256 = '' }: ForegroundAsset): ExactAsset => ({ assetId, sha256 });

const isExact = ({ assetId, sha256 }: ForegroundAsset): boolean => Boolean(assetId && sha256);

const isSame = (one: ForegroundAsset | undefined, other: ForegroundAsset): boolean =>
  one !== undefined && one.assetId === other.assetId && one.sha256 === other.sha256;
