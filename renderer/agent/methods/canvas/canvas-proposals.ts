// What the agent proposes for the canvas instead of doing it: a card whose kind and settings its user chooses, and a script cut
// into its shots.
import { isScriptSemanticNode } from '../../../../config/canvas-model/document/legacy-script.ts';
import { besideAllNodes } from '../../../../config/canvas-model/geometry/node-placement.ts';
import { shotScriptOf, splitScriptIntoClips } from '../../../../config/canvas-model/story/shot-script.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { closed, oneOf, optional, textUpTo } from '../../../../config/contracts/schema.ts';
import { newNodeGeometry } from '../../../canvas-engine/edits/node-factory.ts';
import type { MethodCall } from '../agent-method.ts';
import { ownMethod } from '../method-rows.ts';
import { newCardWords } from './canvas-additions.ts';
import {
  ADD_NODE,
  applyIntentConfirmation,
  type CanvasIntent,
  proposedType,
  proposedWords,
  SPLIT_SCRIPT,
} from './canvas-intents.ts';
import { openCanvas, requireUnlocked, writeCanvas } from './canvas-write.ts';
import { cardTitle } from './card-in-brief.ts';

/**
 * The kind is spread last, so nothing in params can replace it.
 */
const intentOf = (kind: string, params: Omit<CanvasIntent, 'kind'>): CanvasIntent => ({ ...params, kind });

/** Adding or cutting goes on whatever else has changed meanwhile. */
const anyCanvas = ({ documentHash: _, ...call }: MethodCall): MethodCall => call;

/**
 * Without documentHash on the call, openCanvas skips its comparison, so a canvas that has changed
 * since the proposal is still accepted. A locked one is refused with CANVAS_LOCKED, before the
 * user is asked as well as before anything is written.
 */
async function unlockedCanvas(call: MethodCall): Promise<CanvasDocument> {
  const { document } = await openCanvas(anyCanvas(call));
  requireUnlocked(document);
  return document;
}

/**
 * Builds the card that an intent stands for, with its place taken from the document passed in.
 * Preview and execute both go through here, so what can't be built already fails before the user
 * is asked.
 */
export function proposedNode(intent: CanvasIntent, document: CanvasDocument): CanvasNode {
  const { title, summary, nodeData } = intent;
  const asked = proposedType(intent.nodeType, summary);
  // A script is no node type of its own: it becomes a text card whose data says generationMode
  // 'script'.
  const type = asked === 'script' ? 'text' : asked;
  // Later spreads win: nodeData overrides the words and the generation mode, and a title that
  // isn't blank overrides them all. A title of '  Fox ' is stored as 'Fox'; one of spaces trims to
  // '', which spreads nothing and leaves any title set before it.
  const data = {
    ...(asked === 'script' && { generationMode: 'script' }),
    ...newCardWords(type, proposedWords(intent)),
    ...nodeData,
    ...(title?.trim() && { title: title.trim() }),
  };
  // The node is made twice. This first one, at 0, 0, only yields the size that besideAllNodes
  // needs to find a free place; the second is the one returned. A node without a size counts as 0
  // by 0.
  const { size = { width: 0, height: 0 } } = newNodeGeometry(type, { x: 0, y: 0 }, data);
  return newNodeGeometry(type, besideAllNodes(document, size), data);
}

const addNode = ownMethod({
  method: ADD_NODE,
  description:
    'Propose one new card whose kind, words and settings the user chooses in a form before it is added. Only for a card that he has left open; whatever he has already said is added with canvas.edit, without a question.',
  parameters: closed({
    summary: textUpTo(240, 1),
    nodeType: optional(oneOf('text', 'script', 'image', 'video', 'audio')),
    title: optional(textUpTo(200)),
    nodeText: optional(textUpTo(20_000)),
    prompt: optional(textUpTo(20_000)),
  }),
  isAlwaysAsked: true,
  // The node built here is thrown away. Only the intent goes back, for the user to confirm or
  // change.
  async preview(params, call) {
    const intent = intentOf(ADD_NODE, params);
    proposedNode(intent, await unlockedCanvas(call));
    return { data: { status: 'validation_only' }, intent };
  },
  async execute(params, call) {
    // What the user has changed in the form is merged in before the node is built, so the card may
    // differ from the one that preview tried out.
    const intent = applyIntentConfirmation(intentOf(ADD_NODE, params), call.edits);
    const document = await unlockedCanvas(call);
    // Built once, outside apply: should writeCanvas apply the change again to a newer document,
    // the same card with the same id goes in, and payloadOf and resultOf name the one that was
    // stored. Its place stays the one found in this first reading.
    const node = proposedNode(intent, document);
    return writeCanvas(
      {
        action: 'agent.canvas.add-node',
        summary: intent.summary,
        apply: (before) => ({ ...before, nodes: [...before.nodes, node] }),
        payloadOf: () => ({ addedNodeId: node.id }),
        resultOf: (_, changes) => ({ ...changes, node }),
      },
      anyCanvas(call),
    );
  },
});

/**
 * A nodeId is matched by id alone, without asking whether that card is a script. Without one, the
 * first script in the order of the nodes is taken.
 */
function scriptIn({ nodes }: CanvasDocument, nodeId: string | undefined): CanvasNode {
  const script = nodes.find((node) => (nodeId ? node.id === nodeId : isScriptSemanticNode(node)));
  if (!script) throw failure('CANVAS_SCRIPT_NOT_FOUND', { text: '当前画布没有可拆分的剧本节点。' });
  return script;
}

const ALL_THERE = 'all shots of this script stand on the canvas already';
const ONE_PIECE =
  'a text is cut at its paragraphs, or where a line begins a shot, and this one is a single piece. Leave it as it is, and add its shots by canvas.edit: a node of type clip for each, with its text, and the script among its sourceNodeIds';

/**
 * Finds the script and cuts it without storing anything: the cut document is only returned, and a
 * script that yields no new cards is refused.
 */
function splitIn(document: CanvasDocument, nodeId: string | undefined) {
  const script = scriptIn(document, nodeId);
  const split = splitScriptIntoClips(document, script.id);
  // Compared by identity: getting the very same object back means that nothing was cut. The shot
  // script then tells why: empty means that the text is one piece, otherwise its shots are there
  // already.
  if (split === document) {
    const text = shotScriptOf(script) === '' ? ONE_PIECE : ALL_THERE;
    throw failure('CANVAS_SCRIPT_UNSPLIT', { text: `CANVAS_SCRIPT_UNSPLIT: ${text}` });
  }
  return { script, split };
}

const splitScript = ownMethod({
  method: SPLIT_SCRIPT,
  description:
    'Propose to cut a script card into its shots, each a card for a film beside it. nodeId names the script; without one it is the first of the canvas. The user confirms it. Shots that stand already keep their films.',
  parameters: closed({ summary: textUpTo(240, 1), nodeId: optional(textUpTo(240, 1)) }),
  isAlwaysAsked: true,
  async preview(params, call) {
    // The cut is tried only to let it fail early. The target names the script, which the user may
    // not have chosen himself when nodeId was left out.
    const { script } = splitIn(await unlockedCanvas(call), params.nodeId);
    const targets = [{ id: script.id, title: cardTitle(script) }];
    return { data: { status: 'validation_only' }, targets, intent: intentOf(SPLIT_SCRIPT, params) };
  },
  async execute(params, call) {
    const { summary } = intentOf(SPLIT_SCRIPT, params);
    // Only the script's id is kept from this cut; the one that gets stored is made in apply.
    const { script } = splitIn(await unlockedCanvas(call), params.nodeId);
    return writeCanvas(
      {
        action: 'canvas.shots.split',
        summary,
        // Cut afresh from the document being written, so shots added meanwhile are taken into
        // account. It goes by script.id rather than params.nodeId, or else a script that has since
        // become the first could be cut instead.
        apply: (before) => splitIn(before, script.id).split,
        resultOf: (_, changes) => ({ ...changes, scriptNodeId: script.id }),
      },
      anyCanvas(call),
    );
  },
});

export const CANVAS_PROPOSALS = [addNode, splitScript];
