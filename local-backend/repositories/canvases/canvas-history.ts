// Undo and redo of one canvas: two lists of whole earlier documents, each possibly with the contents of text files.

import { looksTheSame } from '../../../config/canvas-model/document/canvas-delta.ts';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { requireSoundDocument } from '../../../config/canvas-model/document/document-validator.ts';
import { mediumOf } from '../../../config/canvas-model/document/work-notes.ts';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import { steppedDocument } from '../../../config/canvas-model/merge/stepped-document.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { StoreWriteResult, WriteRefusal } from '../../../config/contracts/project-answers.ts';
import { errorCode } from '../../files/error-code.ts';
import { isMissing, recoverAssetNode } from '../assets/asset-recovery.ts';
import { readCanvasAssets } from '../assets/asset-views.ts';
import { canonicalForm, lastingForm } from '../database/canonical-form.ts';
import { STEPS_FOLDER } from '../database/packed-steps.ts';
import type { PayloadFileReference } from '../database/payload-files.ts';
import { Unchanged } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { carryTextDocuments, writesForNewTexts } from '../texts/canvas-text-documents.ts';
import { writeSteppedText } from '../texts/text-document-storage.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { readCanvasHistoryRow, scopedCanvasStore, writeCanvasHistoryRow } from './canvas-snapshots.ts';
import {
  captureFileContentVersions,
  type FileContentVersion,
  fileContentVersions,
  restoreFileContentVersions,
  withFileContentVersions,
} from './file-content-versions.ts';
import { lostWork } from './lost-work.ts';
import { readSnapshot, requireSnapshot } from './snapshots.ts';

const MAX_STEPS = 100;
const SOURCES = { undo: 'past', redo: 'future' } as const;

/**
 * A reference to a document's payload file; databases of older versions may hold the document itself. One with `arrival` is no
 * step: it is the canvas as the step before it left it, before something came in that was no step either. One with
 * `editSession` is the canvas before all that was done in one opening of an editor, and one with `byAgent` before what an agent did.
 * With `brought` it brought in files or results, whoever had asked for them, and with `byPhone` a phone made it. With `takenBack` an agent has stepped back from it, over
 * what its user had made.
 */
export type StoredHistoryEntry = StoredStep | CanvasDocument;
type StoredStep = PayloadFileReference & {
  fileContentVersions?: FileContentVersion[];
  arrival?: true;
  editSession?: string;
  byAgent?: true;
  brought?: true;
  byPhone?: true;
  takenBack?: true;
};
/** Without it a step is one of the user, or of a tool of his. */
type StepOf = 'byAgent' | 'brought' | 'byPhone';

/** Each list runs from its oldest entry to its newest. */
export interface CanvasHistory<Entry = StoredHistoryEntry> {
  past: Entry[];
  future: Entry[];
}

/** A step as it is stored, and as a document in canonical form with the file contents that it pins attached. */
export interface HistoryStep {
  entry: StoredHistoryEntry;
  document: CanvasDocument;
}

export interface CanvasHistoryCounts {
  projectId: string;
  canUndo: boolean;
  canRedo: boolean;
  pastCount: number;
  futureCount: number;
}

export type HistoryStepAnswer =
  /** Without `byAgent` it was a step of the user, or of a tool of his. */
  | (StoreWriteResult & { history: CanvasHistoryCounts; byAgent?: boolean })
  | (WriteRefusal & {
      history?: CanvasHistoryCounts;
      conflict?: { nodeId: string; reason: string; count: number };
      removedNodeIds?: readonly string[];
    });

export function readStoredHistory(store: ProjectStore): CanvasHistory {
  const row = readCanvasHistoryRow(store);
  if (!row) return { past: [], future: [] };
  return requireHistory({ past: JSON.parse(row.past), future: JSON.parse(row.future) });
}

function requireHistory(history: CanvasHistory): CanvasHistory {
  if (![history.past, history.future].every(isEntryList)) throw new Error('canvas_history_invalid');
  return history;
}

export function readCanvasHistory(store: ProjectStore): CanvasHistory<CanvasDocument> {
  const { past, future } = readStoredHistory(store);
  const near = readSnapshot(store)?.stored.document;
  const documentOf = (entry: StoredHistoryEntry) => readStep(store, entry, near).document;
  return { past: past.map(documentOf), future: future.map(documentOf) };
}

/** The same without the steps that can't be read. */
export function readableCanvasHistory(store: ProjectStore): CanvasHistory<HistoryStep> {
  const near = readSnapshot(store)?.stored.document;
  return readableSteps(store, (entry) => readStep(store, entry, near));
}

/** What `read` makes of each step, but for those whose files were lost or damaged. */
export function readableSteps<Step>(
  store: ProjectStore,
  read: (entry: StoredHistoryEntry) => Step,
): CanvasHistory<Step> {
  const { past, future } = readStoredHistory(store);
  const readable = (entry: StoredHistoryEntry) => {
    try {
      return [read(entry)];
    } catch (error) {
      if (!isDamage(error)) throw error;
      return [];
    }
  };
  return { past: past.flatMap(readable), future: future.flatMap(readable) };
}

/** A hundred steps of a large canvas fit into memory only where they share what they have in common: nobody may change it. */
function readStep(store: ProjectStore, entry: StoredHistoryEntry, near?: CanvasDocument): HistoryStep {
  const { document, conflicts, original } = resolveEntry(store, entry, near);
  // A document that can't be migrated is shown as it is; the step to it is what refuses.
  const hydrated = conflicts.length > 0 ? original : document;
  requireSoundDocument(hydrated);
  return { entry, document: withFileContentVersions(hydrated, pinnedVersions(entry)) };
}

export function writeCanvasHistory(store: ProjectStore, history: CanvasHistory): void {
  // Once it is stored, nobody could change the canvas any more.
  requireHistory(history);
  const stored = (entries: StoredHistoryEntry[]) =>
    JSON.stringify(entries.map((entry) => (isReference(entry) ? entry : storedEntry(store, entry))));
  writeCanvasHistoryRow(store, stored(history.past), stored(history.future));
}

/** An earlier version stored one step too many after an agent had taken something back: such a canvas could neither be changed nor moved. */
export function dropStepsBeyondMost(store: ProjectStore): void {
  const rows = store.image.db.all<{ canvasId: string; past: string; future: string }>(
    `SELECT canvas_id AS canvasId, past_json AS past, future_json AS future FROM canvas_snapshots
     WHERE json_valid(past_json) AND json_valid(future_json)
       AND max(json_array_length(past_json), json_array_length(future_json)) > ${MAX_STEPS}`,
  );
  const newest = (steps: string) => JSON.stringify(JSON.parse(steps).slice(-MAX_STEPS));
  for (const { canvasId, past, future } of rows)
    writeCanvasHistoryRow(scopedCanvasStore(store, canvasId), newest(past), newest(future));
}

/** Makes a document the next one that undo brings back, and ends the branch that redo would follow. */
export function recordCanvasHistory(
  store: ProjectStore,
  document: CanvasDocument,
  fileAssetIds: readonly string[] = [],
  whose?: StepOf,
): void {
  const past = stepsUntilNow(store, document);
  const stored = storedEntry(store, document, captureFileContentVersions(store, fileAssetIds));
  const entry = { ...stored, ...(whose && { [whose]: true }) };
  writeCanvasHistory(store, { past: withRoom(store, [...past, entry]), future: [] });
}

/**
 * Those of the past. Where an agent has taken back what its user had made, and nobody has done that again, it is a step, too: with the
 * next change of `shown` nobody could have it back.
 */
function stepsUntilNow(store: ProjectStore, shown: CanvasDocument): StoredHistoryEntry[] {
  const { past, future } = readStoredHistory(store);
  let [document, entries, from] = [shown, future, future.length];
  try {
    while (entries.some(isTakenBack)) {
      const next = newestReadable(store, entries, shown);
      document = withArrivals(store, next.document, document, next.left);
      entries = entriesBehind(store, entries, next);
      from = next.index;
    }
  } catch (error) {
    if (!isDamage(error)) throw error;
  }
  if (document === shown) return past;
  return [...past, { ...storedEntry(store, document, firstOfEach(future.slice(from))), byAgent: true }];
}

/** The versions that these steps pin: of each file that of the first. */
const firstOfEach = (entries: readonly StoredHistoryEntry[]): FileContentVersion[] =>
  entries
    .flatMap((entry) => pinnedVersions(entry) ?? [])
    .filter(({ assetId }, index, all) => all.findIndex((each) => each.assetId === assetId) === index);

/**
 * Steps of an agent or a phone, and those that brought something in, become one where they follow each other, before they push out older
 * ones: whoever has the phone could delete a card for good by a hundred more edits.
 */
function withRoom(
  store: ProjectStore,
  steps: StoredHistoryEntry[],
  isJoinable: (entry?: StoredHistoryEntry) => boolean = mayJoin,
): StoredHistoryEntry[] {
  if (steps.length <= MAX_STEPS) return steps;
  const stepBefore = (at: number) => (at > 1 && isArrival(steps[at - 1]!) ? at - 2 : at - 1);
  const at = steps.findIndex((entry, index) => isJoinable(entry) && isJoinable(steps[stepBefore(index)]));
  const joined = at > 0 ? withJoined(store, steps, stepBefore(at), at) : undefined;
  return joined ? withRoom(store, joined, isJoinable) : steps.slice(-MAX_STEPS);
}

/** The first of these leads to the latest work: whoever does everything again has to come there, if by fewer steps. */
const withRoomAhead = (store: ProjectStore, steps: StoredHistoryEntry[]): StoredHistoryEntry[] =>
  withRoom(store, steps, (entry) => entry !== undefined && isStep(entry));

/** Who takes the joined one back gets each file as it was before the first. */
function withJoined(
  store: ProjectStore,
  steps: readonly StoredHistoryEntry[],
  from: number,
  at: number,
): StoredHistoryEntry[] | undefined {
  const [first, second] = [steps[from]!, steps[at]!];
  const files = firstOfEach([first, second]);
  const [before, rest] = [steps.slice(0, from), steps.slice(at + 1)];
  // An agent takes back by itself only what is all its own.
  const whose: StepOf = [first, second].every(isOfAgent) ? 'byAgent' : 'brought';
  const marks = {
    ...([first, second].every(mayJoin) && { [whose]: true }),
    ...([first, second].some(isTakenBack) && { takenBack: true as const }),
    ...(files.length > 0 && { fileContentVersions: files }),
  };
  if (at - from === 1) {
    const { byAgent: _, byPhone: __, brought: ___, ...step } = first as StoredStep;
    return [...before, { ...step, ...marks }, ...rest];
  }
  try {
    const { document: then } = resolveEntry(store, second);
    return [...withArrived(store, before, first, steps[at - 1]!, then, marks), ...rest];
  } catch (error) {
    console.error('PROJECT_HISTORY_STEPS_APART', store.projectId, error);
    return undefined;
  }
}

/** A step as if what came in after it, until `shown`, had been there before. */
function withArrived(
  store: ProjectStore,
  rest: StoredHistoryEntry[],
  entry: StoredHistoryEntry,
  arrival: StoredHistoryEntry,
  shown: CanvasDocument,
  marks: Partial<StoredStep>,
): StoredHistoryEntry[] {
  const { document: left } = resolveEntry(store, arrival, shown);
  const before = steppedDocument(resolveEntry(store, entry, shown).document, shown, left);
  const noted = isReadyForArrival(rest) || !isReference(entry) ? rest : [...rest, asArrival(entry)];
  return [...noted, { ...storedEntry(store, lastingForm(store, before, shown)), ...marks }];
}

/**
 * What is done in one opening of an editor is one step of the canvas, on which nobody sees the single ones. What came in
 * meanwhile stays when it is taken back.
 */
export function recordEditSession(
  store: ProjectStore,
  document: CanvasDocument,
  editSession: string,
  whose?: StepOf,
): void {
  const past = stepsUntilNow(store, document);
  const session = { editSession, ...(whose && { [whose]: true }) };
  const steps = joinedSteps(store, past, document, session) ?? [
    ...past,
    { ...storedEntry(store, document), ...session },
  ];
  writeCanvasHistory(store, { past: withRoom(store, steps), future: [] });
}

/** The steps with all that came in since the session's own one as if it had been there before; nothing without such a one. */
function joinedSteps(
  store: ProjectStore,
  past: readonly StoredHistoryEntry[],
  shown: CanvasDocument,
  session: Partial<StoredStep> & { editSession: string },
): StoredHistoryEntry[] | undefined {
  const at = past.findLastIndex(isStep);
  const [entry, arrival] = past.slice(at);
  if (at < 0 || !isReference(entry!) || (entry as StoredStep).editSession !== session.editSession)
    return undefined;
  if (!arrival) return [...past];
  try {
    return withArrived(store, past.slice(0, at), entry!, arrival, shown, session);
  } catch (error) {
    // The two may not go together, or a file was lost: then the session has a second step.
    console.error('PROJECT_HISTORY_SESSION_DIVIDED', store.projectId, error);
    return undefined;
  }
}

/** What comes in without a step stays when the person steps back or forward: so it has to be known what was there before. */
export function noteArrival(store: ProjectStore, before: CanvasDocument): void {
  const { past, future } = readStoredHistory(store);
  if ([past, future].every(isReadyForArrival)) return;
  const entry = asArrival(storedEntry(store, before));
  const noted = (entries: StoredHistoryEntry[]) =>
    isReadyForArrival(entries) ? entries : [...entries, entry];
  writeCanvasHistory(store, {
    past: withRoom(store, noted(past)),
    future: withRoomAhead(store, noted(future)),
  });
}

/** A step as it is to be stored, once its document has changed. */
export function changedStep(
  store: ProjectStore,
  { entry }: HistoryStep,
  document: CanvasDocument,
  versions: FileContentVersion[] | undefined,
): StoredHistoryEntry {
  const changed = storedEntry(store, document, versions);
  return isArrival(entry) ? asArrival(changed) : { ...changed, ...marksOfStep(entry) };
}

/** What it is known as, whatever it leads to and wherever it is stored. */
export function marksOfStep(entry?: StoredHistoryEntry): Omit<Partial<StoredStep>, 'filePayload'> {
  if (!entry || !isReference(entry)) return {};
  const { filePayload: _, fileContentVersions: __, ...marks } = entry;
  return marks;
}

export function canvasHistoryState(
  store: ProjectStore,
  { action, steps = 1 }: { action?: 'undo' | 'redo'; steps?: number } = {},
): CanvasHistoryCounts & { leadsTo?: CanvasDocument } {
  const { past, future } = readStoredHistory(store);
  const [pastCount, futureCount] = [past, future].map((entries) => entries.filter(isStep).length) as [
    number,
    number,
  ];
  return {
    projectId: store.projectId,
    canUndo: pastCount > 0,
    canRedo: futureCount > 0,
    pastCount,
    futureCount,
    ...(action && { leadsTo: canvasAfterSteps(store, action, Number(steps)) }),
  };
}

/** Where so many steps of an agent would lead. None of them is taken. */
function canvasAfterSteps(store: ProjectStore, action: 'undo' | 'redo', steps: number): CanvasDocument {
  const { document } = requireSnapshot(store).stored;
  let shown = document;
  let entries = readStoredHistory(store)[SOURCES[action]];
  for (let taken = 0; taken < steps && entries.some(isStep); taken += 1) {
    const next = newestReadable(store, entries, document);
    const stepped = withArrivals(store, next.document, shown, next.left);
    const isRefused = !isOfAgent(next.entry) && lostWork(shown, stepped).length > 0;
    if (isRefused || next.conflicts.length > 0) break;
    [shown, entries] = [stepped, entriesBehind(store, entries, next)];
  }
  return shown;
}

/** One step back or forward, stored as a new revision: the clock of a project never goes back. */
export function canvasHistoryStep(
  store: ProjectStore,
  {
    expectedRevision,
    action,
    actionId,
  }: { expectedRevision: number; action: 'undo' | 'redo'; actionId?: string },
): HistoryStepAnswer {
  return revisionedWrite(store, expectedRevision, ({ current, now }) => {
    const history = readStoredHistory(store);
    const source = SOURCES[action];
    const opposite = SOURCES[action === 'undo' ? 'redo' : 'undo'];
    const refuse = (error: string, detail: object = {}) =>
      new Unchanged<HistoryStepAnswer>({
        ok: false,
        error,
        ...detail,
        current: { projectId: store.projectId, ...current },
        history: canvasHistoryState(store),
      });

    const next = stepFrom(store, history[source], current.stored.document, actionId !== undefined);
    if (!next) return refuse('history_empty');
    const { entry, conflicts, stepped, rest, byAgent } = next;
    const [conflict] = conflicts;
    if (conflict) {
      const { nodeId, reason } = conflict;
      return refuse('legacy_script_node_conflict', { conflict: { nodeId, reason, count: conflicts.length } });
    }

    // What a person has made is deleted only when he says so.
    const gone = actionId && !byAgent ? lostWork(current.stored.document, stepped) : [];
    if (gone.length > 0) return refuse('history_step_of_user', { removedNodeIds: gone });

    const versions = pinnedVersions(entry);
    const replaced = {
      ...storedEntry(
        store,
        current.stored.document,
        captureFileContentVersions(store, versions?.map(({ assetId }) => assetId) ?? []),
      ),
      ...(byAgent && { byAgent }),
      ...(mayJoin(entry) && !byAgent && { brought: true as const }),
      ...(actionId && !byAgent && action === 'undo' && { takenBack: true as const }),
    };
    const restored = withFoundMedia(store, restoreFileContentVersions(store, stepped, versions, now));
    const document = withToolsAsShown(restored, current.stored.document);
    store.documents.keep(document, current.stored.document);
    writeCanvasHistory(store, {
      ...history,
      [source]: rest,
      [opposite]: (action === 'undo' ? withRoomAhead : withRoom)(store, [...history[opposite], replaced]),
    });
    syncReadModels(store, document, now);
    const { db } = store.image;
    carryTextDocuments(db, current.stored.document, document);
    const texts = writesForNewTexts(store, current.stored.document, document, document.nodes);
    for (const text of texts) writeSteppedText(db, { ...text, ...(actionId && { origin: 'agent' }) });
    return {
      document,
      ledger: {
        action: `canvas.history.${action}`,
        summary: `画布${action}`,
        payload: actionId && { actionId, nodeId: '$canvas' },
      },
      detail: { history: canvasHistoryState(store), ...(byAgent && { byAgent }) },
    };
  });
}

/**
 * The next step, and what is left behind it. What closed tools keep shows nowhere on a canvas: its user takes it back, or does it again,
 * together with the next thing that he sees. All of it is an agent's only where each of these steps was.
 */
function stepFrom(
  store: ProjectStore,
  entries: readonly StoredHistoryEntry[],
  shown: CanvasDocument,
  isTakenByAgent: boolean,
) {
  let [from, ahead, byAgent] = [shown, entries, true];
  while (ahead.some(isStep)) {
    const next = newestReadable(store, ahead, shown);
    const stepped = withArrivals(store, next.document, from, next.left);
    const rest = entriesBehind(store, ahead, next);
    byAgent &&= isOfAgent(next.entry);
    const isShown =
      isTakenByAgent ||
      next.conflicts.length > 0 ||
      pinnedVersions(next.entry) !== undefined ||
      !looksTheSame(withToolsAsShown(stepped, shown), shown);
    if (isShown) return { ...next, stepped, rest, byAgent };
    [from, ahead] = [stepped, rest];
  }
  return undefined;
}

/** What came in stays, so the next step has to know of it too. */
function entriesBehind(
  store: ProjectStore,
  entries: readonly StoredHistoryEntry[],
  { index, entry, left }: ReturnType<typeof newestReadable>,
): StoredHistoryEntry[] {
  const rest = entries.slice(0, index);
  const isNoted = !left || isReadyForArrival(rest);
  return isNoted ? rest : [...rest, asArrival(isReference(entry) ? entry : storedEntry(store, entry))];
}

function withArrivals(
  store: ProjectStore,
  target: CanvasDocument,
  shown: CanvasDocument,
  left: CanvasDocument | undefined,
): CanvasDocument {
  const stepped = steppedDocument(target, shown, left);
  try {
    return stepped === target ? target : lastingForm(store, stepped, shown);
  } catch (error) {
    // The two may not go together. The step itself is always sound, and a way back there must be.
    console.error('PROJECT_HISTORY_ARRIVALS_LEFT_OUT', store.projectId, error);
    return target;
  }
}

/** A tool that was closed since stays closed, and one that was opened since stays open while its card shows the same. */
function withToolsAsShown(document: CanvasDocument, shown: CanvasDocument): CanvasDocument {
  const nodes = document.nodes.map((node, index) => {
    const there = shown.nodes[index];
    if (there === node) return node;
    const current = there?.id === node.id ? there : nodesById(shown).get(node.id);
    const { editorTool, ...data } = node.data ?? {};
    const { editorTool: open, editorRecipeActionId } = current?.data ?? {};
    if (editorTool && !open) return { ...node, data };
    if (editorTool || !open || mediumOf(node) !== mediumOf(current!)) return node;
    const recipe = editorRecipeActionId ? { editorRecipeActionId } : {};
    return { ...node, data: { ...data, editorTool: open, ...recipe } };
  });
  return nodes.every((node, index) => node === document.nodes[index]) ? document : { ...document, nodes };
}

/** Media that were missing when the step was recorded may be there again. */
function withFoundMedia(store: ProjectStore, document: CanvasDocument): CanvasDocument {
  const missedBy = (node: CanvasNode) => dataOf(node).assetMissingIds ?? [];
  const incomplete = document.nodes.filter((node) => missedBy(node).length > 0);
  if (incomplete.length === 0) return document;
  const references = incomplete.flatMap(collectProjectMediaReferences).map(({ assetId }) => assetId);
  const assets = new Map(Object.entries(readCanvasAssets(store, references)));
  const recover = (node: CanvasNode) =>
    missedBy(node)
      .filter((assetId) => !isMissing(assets.get(assetId)))
      .reduce((found, assetId) => recoverAssetNode(found, assetId, assets.get(assetId)!, assets), node);
  return { ...document, nodes: document.nodes.map(recover) };
}

function isEntryList(value: unknown): boolean {
  return Array.isArray(value) && value.length <= MAX_STEPS;
}

function isReference(entry: StoredHistoryEntry): entry is PayloadFileReference {
  return 'filePayload' in entry;
}

const isArrival = (entry: StoredHistoryEntry): boolean => isReference(entry) && entry.arrival === true;
const isStep = (entry: StoredHistoryEntry): boolean => !isArrival(entry);
const isOfAgent = (entry?: StoredHistoryEntry): boolean =>
  entry !== undefined && isReference(entry) && entry.byAgent === true;
const mayJoin = (entry?: StoredHistoryEntry): boolean => {
  const { byAgent, brought, byPhone } = marksOfStep(entry);
  return (byAgent ?? brought ?? byPhone) === true;
};

const isTakenBack = (entry: StoredHistoryEntry): boolean => isReference(entry) && entry.takenBack === true;

/** Before the first step there is nothing to come back to. */
const isReadyForArrival = (entries: readonly StoredHistoryEntry[]): boolean =>
  entries.length === 0 || isArrival(entries.at(-1)!);

function asArrival({ filePayload }: PayloadFileReference): StoredHistoryEntry {
  return { filePayload, arrival: true };
}

function pinnedVersions(entry: StoredHistoryEntry): FileContentVersion[] | undefined {
  return isReference(entry) ? (entry.fileContentVersions as FileContentVersion[] | undefined) : undefined;
}

function storedEntry(
  store: ProjectStore,
  document: CanvasDocument,
  versions = fileContentVersions(document),
): PayloadFileReference {
  const copiedFields = versions?.length ? { fileContentVersions: versions } : {};
  return JSON.parse(store.documents.write(document, STEPS_FOLDER, copiedFields));
}

/** A step whose file was lost or damaged is passed over, or nobody would come to those behind it any more. */
function newestReadable(store: ProjectStore, entries: readonly StoredHistoryEntry[], near: CanvasDocument) {
  let failure: unknown;
  for (const [index, entry] of [...entries.entries()].reverse()) {
    if (isArrival(entry)) continue;
    try {
      const next = entries[index + 1];
      const left = next && isArrival(next) ? resolveEntry(store, next, near).document : undefined;
      return { index, entry, ...resolveEntry(store, entry, near), left };
    } catch (error) {
      if (!isDamage(error)) throw error;
      console.error('PROJECT_HISTORY_STEP_DAMAGED', store.projectId, error);
      failure ??= error;
    }
  }
  throw failure;
}

const isDamage = (error: unknown): boolean =>
  errorCode(error) === 'ENOENT' || messageOf(error).startsWith('project_payload_');

/** Shares with `near`, if that is given, what both have in common. */
function resolveEntry(store: ProjectStore, entry: StoredHistoryEntry, near?: CanvasDocument) {
  const column = JSON.stringify(entry);
  const original = near
    ? store.documents.readNear(column, near)
    : (store.payloadFiles.read(column) as CanvasDocument);
  const { document, scriptMigration } = canonicalForm(store, original);
  return { original, document, conflicts: scriptMigration.conflicts };
}
