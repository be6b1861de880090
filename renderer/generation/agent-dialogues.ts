// Dialogues that an agent writes are dubbed by the ways of the dubbing workspace, without its window.
import { nodesById } from '../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject, listOf, objectOf } from '../../config/contracts/json-values.ts';
import {
  type AudioDialogueDraft,
  isHeardLine,
  validAudioDialogueDraft,
} from '../../config/contracts/media/dialogue-draft.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import type { LedgerEntry } from '../../config/contracts/project-answers.ts';
import type { DialogueOrder, DialogueWork } from '../agent/methods/media/dialogue-work.ts';
import type { CanvasScope } from '../backend/canvas-scope.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import type { DialogueClipTake, DialogueTake, DialogueTarget } from '../dialogue/draft/dialogue-take.ts';
import { repairDialogueTake } from '../dialogue/speech/repair-take.ts';
import { synthesizeDialogueLines } from '../dialogue/speech/synthesize-lines.ts';
import { withDialogueGroup } from '../dialogue/storage/grouped-dialogue.ts';
import { isSpokenAlike } from '../dialogue/storage/line-takes.ts';
import { readProjectAudioTake } from '../dialogue/storage/project-audio.ts';
import { persistDialogueTake } from '../dialogue/storage/stored-takes.ts';
import { writeDialogueGroup } from '../dialogue/storage/write-group.ts';
import { buildGroupDubbingContext, dialogueGroupBasis } from '../dialogue/timeline/dialogue-group.ts';
import { repairDraft } from '../dialogue/workspace/spoken-lines.ts';
import { collectConnectedMediaInputs } from '../media/connected-media-inputs.ts';
import type { ConnectedReference } from '../media-generation/voices/voice-reference-text.ts';
import { connectedReferenceAudio } from '../voices/voice-selection.ts';

/**
 * What one reading of the stored project tells about a card or a group. The basis stands for the
 * dialogue as it was at that moment, and write refuses an order that names another one.
 */
interface OpenedScript {
  readonly target: DialogueTarget;
  readonly basis: string;
  readonly script: AudioDialogueDraft | undefined;
  /**
   * Stored clips of a group's lines. A single card has an empty list here, so keptTakes finds
   * nothing to keep for it.
   */
  readonly clips: readonly DialogueClipTake[];
  /** A recording that is linked to the card, as a voice. */
  readonly reference: ConnectedReference | undefined;
}

/**
 * The limit that proofOf gives to projectLedger. If the entry isn't among those returned, the
 * answer to a write goes without its ledger fields.
 */
const NEWEST = 50;

/**
 * Keeps nothing between calls: each method opens the project anew, so the document can differ from
 * one call to the next. The way through is to read, which gives a basis, and then to write with
 * that basis.
 */
export function createAgentDialogues({ projectId, canvasId }: Required<CanvasScope>): DialogueWork {
  const scope = { projectId, canvasId };

  // The common start of read and write. It throws when the project or the node is missing, and
  // when the node is neither an audio card nor a group.
  async function open(nodeId: string): Promise<OpenedScript> {
    const { document } = (await getLocalBackend(scope).projectOpen(scope)) ?? {};
    const node = document && nodesById(document).get(nodeId);
    if (!document || !node) throw failure('MEDIA_SOURCE_NODE_NOT_FOUND');
    const isGroup = node.type === 'group';
    if (!isGroup && node.type !== 'audio') {
      throw failure('INVALID_PARAMS', { text: 'INVALID_PARAMS: sourceNodeId is no audio card and no group' });
    }
    // A single card puts the asset it holds now into the target. A group has undefined here and
    // brings its basis to the write instead, as groupBasis.
    const expectedAssetId = isGroup ? undefined : currentProjectMediaAssetId(node);
    const context = isGroup ? buildGroupDubbingContext(node, document.nodes) : undefined;
    // The context of a group gives basis, draft and clips from the same document. Each ?? covers
    // the single card, which has no context; a group whose context has no draft also falls back to
    // a script stored on its own node.
    return {
      target: { ...scope, nodeId, isGroup, expectedAssetId },
      basis: context?.basis ?? dialogueGroupBasis(node, document.nodes),
      script: context?.draft ?? storedScript(node),
      clips: context?.savedClips ?? [],
      reference: referenceOf(document, nodeId),
    };
  }

  /** What was written, as the project has it on record. */
  async function proofOf(actionId: string): Promise<JsonObject> {
    // The write passed order.actionId on as its operationId, and the same id is looked for here in
    // the payload. No match gives {}, which spreads to nothing, so missing proof doesn't turn a
    // finished write into a failure.
    const entries = listOf(await getLocalBackend(scope).projectLedger({ projectId, limit: NEWEST }));
    const entry = (entries as LedgerEntry[]).find(
      ({ action, payload }) => action === 'canvas.dialogue.group' && objectOf(payload).actionId === actionId,
    );
    if (!entry) return {};
    const { id: ledgerId, revision: canonicalRevision } = entry;
    return { ledgerId, canonicalRevision, historyRef: `project-ledger:${ledgerId}` };
  }

  return Object.freeze<DialogueWork>({
    async read(nodeId) {
      // The basis given out here is the one that write wants back as expectedBasis.
      const { basis, script } = await open(nodeId);
      return { basis, ...(script && { script }) };
    },
    // Tells which cards the draft would remove, without writing it: the draft is applied to the
    // document in memory, and the nodes before and after are compared by id. A missing project or
    // node gives an empty list here, not a failure as in open.
    async lostTo(nodeId, draft) {
      const { document } = (await getLocalBackend(scope).projectOpen(scope)) ?? {};
      if (!document || !nodesById(document).has(nodeId)) return [];
      const left = nodesById(withDialogueGroup(document, nodeId, { draft, sounds: new Map() }));
      // Of a line that nobody has spoken yet there is only the script, which is written anew.
      const isHeldByScript = (node: CanvasNode) =>
        dataOf(node).audioDialogueTake && !currentProjectMediaAssetId(node);
      // With cards a, b and c of which only a is left, b is reported if it holds a recording,
      // while c is passed over if it has an audioDialogueTake but no asset.
      return document.nodes.filter((node) => !(left.has(node.id) || isHeldByScript(node)));
    },
    async write(nodeId, order) {
      const opened = await open(nodeId);
      const { target, basis, script: base, clips, reference } = opened;
      // Stands before any line is spoken or stored, so an order made for an older dialogue ends
      // with nothing changed. The message carries the current basis.
      if (basis !== order.expectedBasis) {
        const text = `The dialogue is not the one that expectedBasis names. Its basis is ${basis}: read the script with validateOnly before you write.`;
        throw failure('DIALOGUE_BASIS_CHANGED', { text });
      }
      // The stored monitorText goes in first, so one that comes with the new script wins over it.
      // An order without a script works on the stored one, and with neither the order fails.
      const { monitorText } = base ?? {};
      // Who writes lines has said nothing of the prose around them: it is its user's.
      const draft = order.script ? { ...(monitorText && { monitorText }), ...order.script } : base;
      if (!draft)
        throw failure('DIALOGUE_SCRIPT_MISSING', { text: 'There is no script yet: save one first.' });
      // Has to come before the speaking: spokenTakes needs the kept sounds to tell which lines are
      // silent and to find the one to repair.
      const kept = await keptTakes(target, base, draft, clips);
      const spoken = await spokenTakes(target, draft, kept, order, reference);
      // The later entry wins, so a line spoken again replaces its kept sound. Kept a and b with
      // spoken b and c give a, the new b, and c.
      const takes = new Map([...kept, ...spoken]);
      // isFinished is false when no line was spoken or repaired in this order, as when only the
      // script is saved.
      const written = await writeDialogueGroup(target, {
        draft,
        base,
        groupBasis: target.isGroup ? basis : undefined,
        takes,
        unavailable: [],
        isFinished: spoken.size > 0,
        signal: order.signal,
        operationId: order.actionId,
      });
      // The lines are safe by now.
      const problem =
        written.problem ??
        (await written.addWhole?.().then(
          () => undefined,
          (error: unknown) => error,
        ));
      // A problem after the lines were written is told as a code beside ok: true, since a
      // rejection of addWhole was turned into a value above. The basis is read once more, so the
      // caller can name it in the next order. Silent are the heard lines without a take: of a, b
      // and c with a kept and b spoken, c.
      return {
        ok: true,
        projectId,
        sourceNodeId: nodeId,
        groupId: written.groupId,
        ...(await proofOf(order.actionId)),
        basis: (await open(nodeId)).basis,
        spokenLineIds: [...spoken.keys()],
        silentLineIds: draft.lines
          .filter((line) => isHeardLine(line) && !takes.has(line.id))
          .map(({ id }) => id),
        ...(problem !== undefined && { problem: failureOf(problem).code }),
      };
    },
  });
}

/**
 * An audio reference without a node id counts as none.
 */
function referenceOf(document: CanvasDocument, nodeId: string): ConnectedReference | undefined {
  const found = connectedReferenceAudio(collectConnectedMediaInputs(document, nodeId));
  return found?.nodeId ? { nodeId: found.nodeId, assetId: found.assetId } : undefined;
}

/**
 * A stored value that doesn't pass the check is treated as if no script had been saved.
 */
function storedScript(node: CanvasNode): AudioDialogueDraft | undefined {
  const { audioDialogueDraft: script } = dataOf(node);
  return validAudioDialogueDraft(script) ? script : undefined;
}

/** Lines that are said as before keep their sound. */
async function keptTakes(
  target: DialogueTarget,
  base: AudioDialogueDraft | undefined,
  draft: AudioDialogueDraft,
  clips: readonly DialogueClipTake[],
): Promise<Map<string, DialogueTake>> {
  // The clips are read side by side, and one failed reading rejects them all and with them the
  // write. Each line gives a list of one pair or none, so flat leaves out the lines without sound.
  const found = await Promise.all(
    draft.lines.map(async (line): Promise<[string, DialogueTake][]> => {
      // A sound is kept only if a clip belongs to this line id, there was an earlier script to
      // compare with, and isSpokenAlike accepts the line. A new line, or one said differently,
      // comes out empty.
      const clip = clips.find(({ lineId }) => lineId === line.id);
      if (!clip || !base || !isSpokenAlike(base, draft, line)) return [];
      // The key is spread last, so the clip's own key counts and not one from the reading.
      return [[line.id, { ...(await readProjectAudioTake(target, clip.assetId)), key: clip.key }]];
    }),
  );
  return new Map(found.flat());
}

/**
 * Either repairs one line or speaks several, never both: a repair returns before speak is looked
 * at. The map holds only what was made in this call.
 */
async function spokenTakes(
  target: DialogueTarget,
  draft: AudioDialogueDraft,
  kept: ReadonlyMap<string, DialogueTake>,
  { speak, repair, signal }: DialogueOrder,
  connectedReference: ConnectedReference | undefined,
): Promise<Map<string, DialogueTake>> {
  const spoken = new Map<string, DialogueTake>();
  // Each take is persisted as it arrives and not at the end, and the map gets what
  // persistDialogueTake returns. The ! relies on the line id being one of the draft's.
  const store = async (lineId: string, take: DialogueTake) => {
    const line = draft.lines.find(({ id }) => id === lineId)!;
    spoken.set(lineId, await persistDialogueTake(target, line, take));
  };
  const shared = { scope: target, connectedReference, signal };
  if (repair) {
    const { lineId, ...selection } = repair;
    // Looks among the kept sounds only, so a line whose wording changed in the same order can't be
    // repaired and has to be generated.
    const take = kept.get(lineId);
    if (!take)
      throw failure('DIALOGUE_LINE_SILENT', { text: 'This line has no sound yet: generate it first.' });
    const changed = repairDraft(draft, lineId, selection);
    await store(lineId, await repairDialogueTake({ ...shared, draft: changed, lineId, take, selection }));
    return spoken;
  }
  // Missing means three things at once: the line has text, names no audio asset of its own and has
  // no kept sound.
  const silent = draft.lines.filter(
    ({ id, text, audioAssetId }) => isNonBlank(text) && !audioAssetId && !kept.has(id),
  );
  // Ids that are listed are spoken even if they have a sound already. Without speak the list is
  // empty, and only the script is written.
  const lineIds = speak === 'missing' ? silent.map(({ id }) => id) : (speak ?? []);
  if (lineIds.length === 0) return spoken;
  await synthesizeDialogueLines({ ...shared, draft, lineIds, persistReturnedTakes: true, onTake: store });
  return spoken;
}
