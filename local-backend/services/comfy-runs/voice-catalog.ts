/*
 * The voices of a reviewed workflow, as its declaration tells them: nothing is started or asked. A workflow that takes a
 * recording as its voice also says where the recording, the words and the text go in.
 */
import type { InputSlot } from '../../../config/contracts/comfy/frozen-manifest.ts';
import { type ComfyPromptGraph, classOf } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { clone, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { AdapterVoiceCatalog } from '../../../config/contracts/models/adapter-manifest.ts';
import { type FrozenComfyPolicy, isRunnable, type WorkflowDetail } from '../../comfy/frozen-policy.ts';
import { validateAdapterVoiceCatalog } from '../../models/adapters/voice-catalog.ts';

/** Where a workflow takes what it speaks, and in whose voice. */
export interface VoiceWorkflowBinding {
  /**
   * The slots below name places in the workflow's graph, each by node id and parameter, so they
   * are of use only with the very source that this id and hash stand for.
   */
  workflowId: string;
  sourceSha256: string;
  prompt: InputSlot;
  referenceAudio: InputSlot;
  /**
   * Stands only where the declaration names a slot for the words of the recording; a catalog that
   * requires the words is refused without one.
   */
  referenceText?: InputSlot;
  seed?: InputSlot;
}

/**
 * Told apart by `status`: voices and binding are there only when it is `ready`, a `code` only when
 * it is `unavailable`.
 */
export type ComfyVoiceCatalog = { modelId: string; source: string; message: string } & (
  | ({ status: 'ready'; workflowBinding?: VoiceWorkflowBinding } & AdapterVoiceCatalog)
  | { status: 'unavailable'; code: string }
);

export interface VoiceCatalogCollaborators {
  workflowCatalog?: { detail(request: { id: string; includeGraph: boolean }): Promise<WorkflowDetail> };
  frozenPolicy: Pick<FrozenComfyPolicy, 'verifyWorkflowSource'> & {
    manifest: Pick<FrozenComfyPolicy['manifest'], 'workflows'>;
  };
}

const PREFIX = 'workflow:';
/**
 * Given to the validator when the declaration takes a reference: at most one recording, and none
 * is allowed too.
 */
const TAKES_REFERENCE = [{ kind: 'audio', roles: ['reference'], minimum: 0, maximum: 1 }] as const;
const READY = '已读取工作流的音频能力声明；运行前仍会检查模型、参考录音和运行环境。';
const UNAVAILABLE = '当前工作流没有可用的音色能力声明，请检查工作流和参考输入配置。';

/** Never fails: what is wrong stands in the answer. */
export async function readComfyAudioVoiceCatalog(
  request: VoiceCatalogCollaborators & { modelId: string },
): Promise<ComfyVoiceCatalog> {
  const { modelId } = request;
  // What both answers begin with. Nothing can be generated and no voice is known until a
  // declaration has passed every check.
  const answer = {
    schema: 'fabrio.audio-voice-catalog.v1',
    modelId,
    voices: [],
    allowManual: false,
    referenceAudio: false,
    runtimeVerified: false,
    generationAvailable: false,
    voiceFormats: ['wav', 'mp3', 'flac'],
    source: 'frozen-workflow-metadata',
  };
  try {
    const { declaration, workflowBinding } = await readDeclaration(request);
    // The order counts: the declaration comes after the defaults, so its voices and flags replace
    // the empty ones, while `message` comes last and can't be replaced by it.
    return {
      ...answer,
      status: 'ready',
      generationAvailable: true,
      operations: ['generate'],
      ...declaration,
      ...(workflowBinding && { workflowBinding }),
      message: READY,
    } as ComfyVoiceCatalog;
  } catch (error) {
    // An error that carries no code of its own gets the general one, so `code` is never empty.
    const code = failureOf(error).code || 'AUDIO_COMFY_VOICE_CATALOG_UNAVAILABLE';
    return { ...answer, status: 'unavailable', code, message: UNAVAILABLE };
  }
}

/**
 * Checks from the cheapest to the dearest: the rule in the manifest, then the workflow itself,
 * then its source, then each slot against the graph. Whatever doesn't hold is thrown, and the
 * caller turns it into an `unavailable` answer.
 */
async function readDeclaration({
  modelId,
  workflowCatalog,
  frozenPolicy,
}: VoiceCatalogCollaborators & { modelId: string }) {
  // Taken off its object, so `verifyWorkflowSource` is called without a `this` and must not need
  // one.
  const { manifest, verifyWorkflowSource } = frozenPolicy;
  // `workflow:tts` becomes `tts`, the key in the manifest.
  const id = modelId.slice(PREFIX.length);
  // Only own keys count, so an id such as `toString` finds no rule instead of an inherited
  // function.
  const rule = Object.hasOwn(manifest.workflows, id) ? manifest.workflows[id] : undefined;
  if (!rule?.voiceCatalog || !workflowCatalog) {
    throw new Error('AUDIO_COMFY_VOICE_CATALOG_UNDECLARED');
  }
  const detail = await workflowCatalog.detail({ id, includeGraph: true });
  if (detail.id !== id || !isRunnable(detail)) throw new Error('AUDIO_COMFY_WORKFLOW_UNAVAILABLE');
  const { workflowId, sourceSha256 } = verifyWorkflowSource(detail);

  const graph = objectOf(detail.graph) as ComfyPromptGraph;
  const classes = new Set(Object.values(graph).map(classOf));
  // A rule that names no node types asks for none. Otherwise each must occur at least once in the
  // graph; further nodes do no harm.
  if (!(rule.requiredNodeTypes ?? []).every((type) => classes.has(type))) {
    throw new Error('AUDIO_COMFY_WORKFLOW_DECLARATION_INVALID');
  }
  const { prompt, inputAudio, referenceText, seed } = rule.semanticSlots ?? {};
  if (!holdsText(graph, prompt)) throw new Error('AUDIO_COMFY_PROMPT_SLOT_INVALID');
  const { referenceAudio, referenceTextRequired } = rule.voiceCatalog;
  // A recording goes in only through the `audio` parameter of a `LoadAudio` node, and that must
  // hold a text already.
  if (referenceAudio === true && !holdsText(graph, inputAudio, 'LoadAudio', 'audio')) {
    throw new Error('AUDIO_COMFY_REFERENCE_SLOT_INVALID');
  }
  // Looked at in any case, but a missing or unfit slot is an error only where the declaration says
  // that the words are required.
  const hasReferenceText = holdsText(graph, referenceText, 'CharacterVoicesNode', 'reference_text');
  if (referenceTextRequired === true && !hasReferenceText) {
    throw new Error('AUDIO_COMFY_REFERENCE_TEXT_SLOT_INVALID');
  }
  const conditioning = referenceAudio === true ? TAKES_REFERENCE : [];
  const declaration = validateAdapterVoiceCatalog(rule.voiceCatalog, 'audio', conditioning as never);
  // Music may do without voices and without a recording, if it says outright that no voice is
  // required.
  const isMusic = declaration?.task === 'music' && declaration.voiceRequired === false;
  if (!declaration || !(declaration.voices.length > 0 || declaration.referenceAudio || isMusic)) {
    throw new Error('AUDIO_COMFY_VOICE_CATALOG_UNDECLARED');
  }
  // Without a recording there is nothing to bind, so the caller gets the declaration alone.
  if (!declaration.referenceAudio) return { declaration };
  const slots = { prompt, referenceAudio: inputAudio, referenceText, seed };
  return {
    declaration,
    workflowBinding: clone({ workflowId, sourceSha256, ...slots }) as VoiceWorkflowBinding,
  };
}

/**
 * Without `type` and `parameter`, any node will do whose named input is a text. An input of
 * `'hello'` or `''` passes; one that is wired to another node, such as `['4', 0]`, is an array and
 * doesn't.
 */
function holdsText(
  graph: ComfyPromptGraph,
  slot: InputSlot | undefined,
  type?: string,
  parameter?: string,
): slot is InputSlot {
  if (!slot || (parameter && slot.parameter !== parameter)) return false;
  const node = Object.hasOwn(graph, slot.node_id) ? graph[slot.node_id] : undefined;
  return (!type || classOf(node) === type) && typeof valueAt(graph, slot) === 'string';
}

/**
 * Undefined for a missing node as for a missing parameter; inherited names count as missing.
 */
export function valueAt(graph: ComfyPromptGraph, { node_id, parameter }: InputSlot): unknown {
  const inputs: JsonObject = objectOf(Object.hasOwn(graph, node_id) ? graph[node_id]?.inputs : undefined);
  return Object.hasOwn(inputs, parameter) ? inputs[parameter] : undefined;
}
