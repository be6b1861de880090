/*
 * Carries out what an agent asks of a clip editor card: reading its timeline, checking it, editing
 * it, stepping through its history and exporting it. Edits and history steps first flush pending
 * changes, then open the card and commit against the state they opened, all within onNewest.
 * Before an edit counts as done, the answer is compared with a batch computed anew. Previews take
 * the same path up to the commit, and give the targets that would be lost with a hash of the state
 * they saw. createClipMethods joins these handlers to the declared methods by name.
 */
import { pluginStateHash } from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import { isOfType } from '../../../../config/contracts/agents/product-approval.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  clone,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { withEditorProject } from '../../../../config/contracts/plugins/clip-project/editor-project.ts';
import {
  allClips,
  randomMark,
  workingCopy,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { stepTimelineHistory } from '../../../../config/contracts/plugins/clip-project/timeline-history.ts';
import {
  CLIP_STUDIO_METHODS,
  type TimelineSteps,
} from '../../../../config/contracts/plugins/clip-studio-methods.ts';
import { strictJsonEqual } from '../../../../config/contracts/values/plain-data.ts';
import { flushPersistenceScope } from '../../../persistence/persistence-registry.ts';
import {
  type AgentMethod,
  type ApprovalTarget,
  type MethodCall,
  type MethodResult,
  outcomeUnknown,
} from '../agent-method.ts';
import { requireUnlocked } from '../canvas/canvas-write.ts';
import { type EditorHost, NO_EDITORS } from '../editor-calls.ts';
import { ownMethod } from '../method-rows.ts';
import {
  type ClipCard,
  clipCardIn,
  commitTimeline,
  readMethodAuthorityDocument,
  readyForEdits,
} from './clip-card.ts';
import { exportClipTimeline, exportPreview } from './clip-export.ts';
import { verifySilenceEvidence, verifySurfaceEditAck } from './edit-acknowledgement.ts';
import { type ClipEditBatchResult, runClipEditBatch } from './edit-batch.ts';
import { checkMediaObservations, clipMediaInputs } from './media-evidence.ts';
import { operationName } from './normalize-operation.ts';
import { createPreviewMethods, OFFERED } from './preview-methods.ts';
import { executeClipProjectEdit } from './project-edit.ts';
import { timelineIn } from './timeline-edit.ts';
import { timelineDiagnostics, timelineView } from './timeline-reads.ts';

/**
 * Just the behaviour of a method. Its name, description and parameters come from the declarations,
 * and createClipMethods adds nodeOf.
 */
type ClipMethod = Pick<AgentMethod, 'execute' | 'preview' | 'isAlwaysAsked'>;

/** An `op` is the host's: what an agent calls so is a type. */
const agentOperations = (operations: unknown): JsonObject[] =>
  listOf(operations).map((each) => {
    // If both are given, op wins. So { op: 'trim_clip', clipId: 'a' } becomes { type: 'trim_clip',
    // clipId: 'a' }, with all other fields passed on as they are.
    const { op, type, ...fields } = objectOf(each);
    return { type: op ?? type, ...fields };
  });

/** With what became of each operation, so that the batch can be mended. */
function refusalOf(code: string, message: string, result: ClipEditBatchResult | undefined): Error {
  // A message that is nothing but the code has no more to tell, so neither text nor results are
  // added.
  if (message === code) return failure(code);
  // Puts the code in front once: a message that already starts with it and a colon stays as it is.
  const text = message.startsWith(`${code}:`) ? message : `${code}: ${message}`;
  // A trial's results are left out. Those of a real batch follow as JSON, with entries for
  // operations that had worked before another one failed.
  const isTried = result && !result.validateOnly;
  const results = isTried ? ` ${JSON.stringify({ results: result.results })}` : '';
  return failure(code, { text: `${text}${results}` });
}

/**
 * What one attempt works with. It is opened anew for each attempt, since card, document and seed
 * belong together.
 */
interface OpenedEdit {
  readonly card: ClipCard;
  readonly document: ClipCard['document'];
  readonly operations: readonly JsonObject[];
  /**
   * The edit and its later check both need this same value. With another seed the check would make
   * different ids and could not match the answer.
   */
  readonly seed: string;
}

async function openEdit(params: JsonObject, call: MethodCall): Promise<OpenedEdit> {
  const card = await readMethodAuthorityDocument(params, call);
  // A trial may run on a locked card because it writes nothing. A preview without validateOnly is
  // refused here already, before anybody is asked to confirm.
  if (params.validateOnly !== true) requireUnlocked(card.stored);
  return {
    card,
    document: await readyForEdits(card, call),
    operations: agentOperations(params.operations),
    seed: `agent_${Date.now()}_${randomMark(8)}`,
  };
}

type Commit = NonNullable<Parameters<typeof executeClipProjectEdit>[0]['commit']>;

/** Answers nothing where somebody else has changed the timeline meanwhile. */
async function carriedOut(edit: OpenedEdit, params: JsonObject, call: MethodCall, commit: Commit) {
  const { card, document, operations, seed } = edit;
  // The card has been found by now, so its nodeId is passed instead of the surfaceNodeId.
  const { surfaceNodeId: _, ...own } = params;
  // What the call does is told to its user anyway.
  const description = own.description ?? operations.map(operationName).join(', ');
  // The caller's own fields are spread first, so they cannot replace the translated operations,
  // the seed or the action id.
  const { response } = await executeClipProjectEdit({
    document,
    nodeId: card.nodeId,
    params: { ...own, description, operations, __timelineIdentitySeed: seed, __agentActionId: call.actionId },
    signal: call.signal,
    analyzeSilences: call.backend.offers('analyzeSilences') ? call.backend.analyzeSilences : undefined,
    commit,
    fallbackRevision: card.revision,
  });
  const { error, data } = response;
  if (!error) return data;
  // A conflict is no refusal here. An edit turns the empty answer back into revision_conflict for
  // onNewest, and a preview brings it about on purpose.
  if (error.code === 'revision_conflict') return undefined;
  const refusal = refusalOf(error.code, error.message, data);
  // It was written, and another timeline stands there.
  throw error.code === 'PROJECT_AUTHORITY_ACK_MISMATCH' ? outcomeUnknown(refusal) : refusal;
}

/** An edit counts as done once the same batch, made anew, comes to what is told of it. */
function confirmed({ card, document, operations, seed }: OpenedEdit, answer: JsonObject): JsonObject {
  // The evidence and the authority data serve this check and are kept out of what the agent is
  // told.
  const { __silenceEvidence: evidence = [], __authorityData: _, ...told } = answer;
  try {
    // Silences are not measured a second time. The ranges that came with the answer are checked
    // and put into the operations, so the batch can be computed without the backend.
    const prepared = verifySilenceEvidence(document, card.nodeId, operations, evidence, seed);
    const canonical = runClipEditBatch(document, prepared, { identitySeed: seed, isKept: false });
    verifySurfaceEditAck(told, canonical.result, card.revision);
  } catch (error) {
    // The edit has already been written at this point. Reporting it as refused would invite the
    // agent to do it twice, so its outcome is called unknown.
    throw outcomeUnknown(error);
  }
  return told;
}

async function edited(params: JsonObject, call: MethodCall): Promise<MethodResult> {
  const isTrial = params.validateOnly === true;
  // This has to come before the card is opened, or the edit could start from a state that lacks
  // changes still waiting to be saved. A trial does without it.
  if (!isTrial) await flushPersistenceScope({ projectId: call.place.projectId });
  const open = () => openEdit(params, call);
  const carryOut = async (edit: OpenedEdit) => {
    // The commit is tied to the card of this very attempt, so it is made against the state that
    // the edit was computed from.
    const answer = await carriedOut(edit, params, call, (change) => commitTimeline(change, edit.card, call));
    if (!answer) throw failure('revision_conflict');
    // A trial has nothing stored that would need confirming, so its answer goes back as it is.
    return { data: isTrial ? answer : confirmed(edit, answer) };
  };
  return onNewest(open, carryOut, call.signal);
}

/** Goes as far as writing, and names what would be gone. */
async function previewed(params: JsonObject, call: MethodCall) {
  const edit = await openEdit(params, call);
  const before = timelineIn(edit.document);
  // Stays equal to before if no commit is reached, and then no clip counts as gone.
  let after = before;
  // Takes the place of the commit: it keeps the finished timeline and answers with a conflict,
  // which carriedOut turns into an empty answer. Nothing is written, while an invalid batch still
  // throws as it would in earnest.
  await carriedOut(edit, params, call, async ({ data }) => {
    after = workingCopy(data);
    return { ok: false, error: 'revision_conflict' };
  });
  return {
    data: { status: 'validation_only' },
    targets: [...goneBetween(before, after), ...stretchesIn(edit.operations)],
    documentHash: await pluginStateHash(edit.card.held),
  };
}

/** The last part of a clip that is cut is called after it. */
const isPartOf = (id: string, whole: string): boolean => id === whole || id.startsWith(`${whole}_`);

/** A track is named by its clips, and by itself where it has none. */
function goneBetween(before: DezuDezuruTimeline, after: DezuDezuruTimeline): ApprovalTarget[] {
  const left = allClips(after).map(({ clip }) => String(clip.id));
  // A clip counts as gone only if neither it nor a part of it is left. If c1 was cut and c1_b
  // remains, c1 is not named.
  const clips = allClips(before).filter(({ clip }) => !left.some((id) => isPartOf(id, String(clip.id))));
  // Looks only at tracks that were empty before. A deleted track with clips already shows through
  // those clips.
  const tracks = Object.keys(before.tracks).filter(
    (key) => before.tracks[key]!.length === 0 && !after.tracks[key],
  );
  return [
    ...clips.map(({ clip: { id, title } }) => ({ id: String(id), title: String(title || id) })),
    ...tracks.map((key) => ({ id: key, title: textOf(objectOf(before.trackNames)[key]) || key })),
  ];
}

/**
 * Needed beside goneBetween, which finds nothing when a stretch is cut out of a clip whose parts
 * remain. Seconds 2 to 4.5 are named as 2–4.5 s.
 */
const stretchesIn = (operations: readonly JsonObject[]): ApprovalTarget[] =>
  operations
    .filter((operation) => isOfType(operation, ['deleterange']))
    .map(({ fromSec, toSec }) => ({ id: `${fromSec}-${toSec}`, title: `${fromSec}–${toSec} s` }));

/** Clips that a person has put there are taken away only when he says so. */
async function previewedSteps({ action, steps, ...params }: TimelineSteps, call: MethodCall) {
  const { document, held } = await readMethodAuthorityDocument(params, call);
  const before = timelineIn(document);
  // Only computes the step and commits nothing. isOfUser decides whether the loss has to be named
  // at all.
  const { data: after, isOfUser } = stepTimelineHistory(before, action, steps);
  const targets = isOfUser ? goneBetween(before, after) : [];
  const data = { status: 'validation_only' };
  // Where nothing of the user's would go, the step is allowed without asking. Otherwise the hash
  // ties his consent to the state that the targets were read from.
  return targets.length > 0
    ? { data, targets, documentHash: await pluginStateHash(held) }
    : { data, isAllowed: true };
}

async function stepped(
  { action: direction, steps, ...params }: TimelineSteps,
  call: MethodCall,
): Promise<MethodResult> {
  await flushPersistenceScope({ projectId: call.place.projectId });
  const open = () => readMethodAuthorityDocument(params, call);
  return onNewest(open, async (card) => {
    // Checked within each attempt, because the card may have been locked since the one before.
    requireUnlocked(card.stored);
    const timeline = timelineIn(card.document);
    const { data: next, result } = stepTimelineHistory(timeline, direction, steps);
    // A step that cannot be made is answered with its result and writes nothing, so it leaves no
    // ledger entry.
    if (!result.ok) return { data: result };
    // Brings the editor's own project in line with the timeline stepped to. Without it the card
    // would hold two different versions of the film.
    const data = clone(withEditorProject(timeline, next, `${call.place.projectId}:${card.nodeId}`));
    const summary = direction === 'undo' ? '撤销剪辑更改' : '重做剪辑更改';
    const payload = { method: 'project.history', action: direction };
    const answer = await commitTimeline({ nodeId: card.nodeId, data, summary, payload }, card, call);
    if (!answer.ok) throw failure(answer.error);
    // The commit went through, but what came back is not what was sent. As something has been
    // written, this is an unknown outcome and not a failure.
    if (!strictJsonEqual(answer.data, data)) throw outcomeUnknown(failure('PROJECT_AUTHORITY_ACK_MISMATCH'));
    const { revision, ledgerId } = answer;
    return { data: { ...result, revision, ledgerId, historyRef: `project-ledger:${ledgerId}` } };
  });
}

/** Files of the project are known to it by their asset, and others by where they lie. */
async function observationsOf(inputs: readonly string[], { backend, place }: MethodCall): Promise<unknown[]> {
  const { offers, checkMediaReadability: look } = backend;
  // Without a way to read the files the whole diagnosis is refused, so that unchecked media is not
  // passed over in silence.
  if (!offers('checkMediaReadability')) {
    throw failure('MEDIA_AUTHORITY_UNAVAILABLE', {
      text: 'MEDIA_AUTHORITY_UNAVAILABLE: project.diagnostics requires byte-read authority',
    });
  }
  // For example asset:fox goes to the assets and /fox.mp4 to the files. Either group may be
  // absent, hence the empty defaults.
  const { assets = [], files = [] } = Object.groupBy(inputs, (input) =>
    input.startsWith('asset:') ? 'assets' : 'files',
  );
  // Only assets are looked up with the project id. An empty group costs no request.
  const answers = [
    assets.length > 0 && (await look(assets, place.projectId)),
    files.length > 0 && (await look(files)),
  ];
  // Answers for assets come before those for files, whatever the order of the inputs, so they
  // cannot be matched to inputs by position.
  return answers.flatMap(listOf);
}

const METHODS: Readonly<Record<string, ClipMethod>> = {
  'project.get': {
    async execute(params, call) {
      const { document, nodeId } = await readMethodAuthorityDocument(params, call);
      return { data: { surfaceNodeId: nodeId, ...timelineView(document, params) } };
    },
  },
  'project.diagnostics': {
    async execute(params, call) {
      const card = await readMethodAuthorityDocument(params, call);
      const { document, nodeId } = card;
      const inputs = clipMediaInputs(document, nodeId);
      // A timeline without media asks nothing of the backend and can be diagnosed even where it
      // offers no readability check.
      const observations = inputs.length > 0 ? await observationsOf(inputs, call) : [];
      const seen = checkMediaObservations(document, nodeId, observations);
      const findings = timelineDiagnostics(document, seen);
      return { data: { ok: findings.length === 0, findings } };
    },
  },
  'project.edit': { preview: previewed, execute: edited },
  'project.history': { isAlwaysAsked: true, preview: previewedSteps, execute: stepped },
  'project.export': { preview: async () => ({ data: exportPreview }), execute: exportClipTimeline },
};

export function createClipMethods(editors: EditorHost = NO_EDITORS): readonly AgentMethod[] {
  // Preview methods are spread last and win if both sides have the same name.
  const methods = { ...METHODS, ...createPreviewMethods(editors) };
  // The declarations decide which methods exist. Each name in them needs a handler in one of the
  // two groups, or the method would be built without an execute, and a handler under an undeclared
  // name is not offered.
  return CLIP_STUDIO_METHODS.map(({ name: method, description, parameters }) =>
    ownMethod({
      method,
      description,
      parameters: OFFERED[method] ?? parameters,
      // Finds the card a call is meant for without carrying anything out. The answer is undefined
      // if the project does not open or no card is found.
      async nodeOf({ surfaceNodeId }, { projectId, canvasId }, backend) {
        const opened = await backend.projectOpen({ projectId, canvasId });
        return opened && clipCardIn(opened.document, surfaceNodeId)?.id;
      },
      ...methods[method]!,
    }),
  );
}
