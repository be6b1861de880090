// The agent has pictures, films and sounds made, and edits them: on cards of the canvas, by the ways that people use there. A film
// is put to the user first, with the settings with which it will be made.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { canvasPatch } from '../../../../config/canvas-model/merge/canvas-patch.ts';
import { TOOL_SETTINGS_KEPT } from '../../../../config/contracts/audit-actions.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { mediaProviderName } from '../../../../config/contracts/cloud-media/provider-names.ts';
import type { CloudMediaKind } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import {
  drawingAnimationExportContract,
  resolveDrawingAnimationExportSettings,
} from '../../../../config/contracts/drawingAnimation.ts';
import { failure, failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import {
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import {
  nativeImageActionSettingsDefinition,
  nativeImageActionSettingsSchema,
  normalizeNativeImageActionSettings,
} from '../../../../config/contracts/media/image-action-settings.ts';
import { saidCrop } from '../../../../config/contracts/media/image-crop.ts';
import { MEDIA_ACTIONS, type MediaActionSpec } from '../../../../config/contracts/media/media-actions.ts';
import { isSetInWords, settingsInBrief } from '../../../../config/contracts/media/settings-in-brief.ts';
import {
  nativeVideoActionSettingsDefinition,
  nativeVideoActionSettingsSchema,
  normalizeNativeVideoActionSettings,
} from '../../../../config/contracts/media/video-action-settings.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import {
  closed,
  flag,
  type Members,
  object,
  oneOf,
  optional,
  textUpTo,
} from '../../../../config/contracts/schema.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { repairModel } from '../../../media-actions/edits/action-product.ts';
import { mediaActionNodePatch } from '../../../media-actions/registry/media-action-patches.ts';
import { isOutcomeOpen } from '../../../media-generation/failures/generation-failures.ts';
import type { MediaGenerationResult } from '../../../media-generation/generation-request.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../../../model-routes/media-routes.ts';
import { type AgentMethod, type MethodCall, type MethodResult, outcomeUnknown } from '../agent-method.ts';
import { openCanvas, requireUnlocked, writeCanvas } from '../canvas/canvas-write.ts';
import { ownMethod } from '../method-rows.ts';
import { noModel } from './chosen-model.ts';
import { checkLocalAudioGeneration } from './local-audio-checks.ts';
import { orderOfCard, orderOfTool, requireOrdered, wordsForTool } from './media-orders.ts';
import { resolveMediaActionTarget } from './media-source.ts';
import { canvasOf, plannedCard, readGenerationConfirmation, refuse, withSource } from './planned-card.ts';
import { preparedSound } from './sound-generation.ts';
import { SOUND_PARAMETERS } from './sound-parameters.ts';

/**
 * Serves card ids, the expected asset id and the id of a voice alike, each of which a call may
 * leave out.
 */
const NODE = optional(textUpTo(240, 1));
/** It shows what its card holds, and no other film. */
const DRAWN = 'video.draw-animation';
/**
 * The audio.transcribe method fixes this id, and edit() compares the action with it rather than
 * the method's name. A transcript is therefore marked in the same way when it is asked for through
 * audio.edit.
 */
const TRANSCRIBE = 'audio.transcribe';
/**
 * Used by a voice change whose card resolves to no route, so that the check for local audio gets a
 * route in any case.
 */
const NO_ROUTE: MediaRoute = { source: 'local', providerId: '', modelId: '' };

/**
 * The order of steps matters. The card is planned and compared with what was agreed, then written
 * to the canvas, and only then is the service called. A refusal in the first steps leaves no card
 * behind and orders nothing.
 */
async function generate(kind: CloudMediaKind, params: JsonObject, call: MethodCall): Promise<MethodResult> {
  const { media, documentHash, place, signal } = call;
  if (!media) throw failure('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
  const planned = await plannedCard(kind, params, call);
  // For a film this is the digest that preview() handed out. The card has just been planned again
  // from the canvas as it is now, so a model or prompt changed since then gives another digest and
  // stops the call before anything is written.
  if (documentHash !== undefined && documentHash !== planned.digest) {
    throw failure('GENERATION_SETTINGS_CHANGED');
  }
  // The row of a film has a preview and no orderOf, so its agreement is the digest compared above.
  // The other kinds have their order worked out anew here and held against the service the call
  // names.
  if (kind !== 'video') requireOrdered(orderOfCard(kind, planned), call);
  const { node, isNew, configuration } = planned;
  // Taken from the route just planned, not from the call, so media.generate is told the service
  // that this very card leads to.
  const paidTo = mediaProviderName(textOf(configuration.route.providerId));
  // Its user has agreed to settings, not to the whole canvas.
  const { documentHash: _, ...free } = call;
  // Comes before writeCard, so when the preparation of a sound rejects, the card has not been
  // written yet.
  const sound = kind === 'audio' ? await preparedSound(planned, params, free) : undefined;
  // media.generate gets the card's id and not its settings, so the card has to stand on the canvas
  // with them before that call.
  await writeCard(node, isNew, free);
  // Read after the card is written and before the sound is made, so describe() can hold the result
  // against the canvas as it was at the start. Other kinds skip this, as `sound` is undefined for
  // them.
  const ready = sound && (await canvasOf(call)).document;
  const result = await landed(media.generate(node.id, { requestId: place.requestId, paidTo, signal }));
  const described = ready && (await sound.describe(ready, result));
  const { title, clipTitle } = dataOf(node);
  // A card without a title goes by its clipTitle; with neither, the answer has no `name` at all
  // rather than an empty one.
  const name = title || clipTitle;
  const model = translateHere(configuration.modelLabel);
  const facts = { sourceNodeId: node.id, model, ...described };
  return settled(result, { ...facts, ...(name && { name }) });
}

/** Nothing is written where the card says all that already. */
async function writeCard(node: CanvasNode, isNew: boolean, call: MethodCall) {
  // A function of the document and not a finished one: it is run once below to see whether
  // anything would change, and is then handed to writeCanvas. An existing card has only its data
  // replaced, so its place and its other members stay as they are.
  const apply = (before: CanvasDocument): CanvasDocument => ({
    ...before,
    nodes: isNew
      ? [...before.nodes, node]
      : before.nodes.map((each) => (each.id === node.id ? { ...each, data: node.data } : each)),
  });
  const { document } = await openCanvas(call);
  // A new card always gives a patch. An existing one gives none when its data are equal, and none
  // either when its id is no longer on the canvas, because the map then finds nothing to replace.
  if (canvasPatch(document, apply(document)).length === 0) return;
  await writeCanvas(
    {
      action: 'agent.canvas.edit',
      summary: isNew ? '新增待生成的卡片' : '更新生成设置',
      apply,
      // By which the order is found again.
      payloadOf: () => ({ mediaNodeId: node.id }),
      resultOf: () => ({}),
    },
    call,
  );
}

/** Which tool is meant, on which card, and with which settings. */
async function wantedEdit(kind: CloudMediaKind, given: JsonObject, call: MethodCall) {
  // Both orderOf and execute come through here, so what the user is asked about and what is run
  // are worked out by the same steps, each time from the canvas as it then stands.
  const { document } = await canvasOf(call);
  requireUnlocked(document);
  const method = `${kind}.edit`;
  const params = withSource(method, document, given, call);
  const { node, actionId } = resolveMediaActionTarget(method, document, params);
  // A card that shows a film, named in a call of image.edit, ends here, before any tool is looked
  // up for it.
  if (mediaKindOfNode(node) !== kind) throw refuse(`sourceNodeId shows no ${kind}`);
  const action = actionsOf(kind).find(({ id }) => id === actionId);
  if (!action) throw refuse(`actionId must be one of ${idsOf(kind).join(', ')}`);
  // Without any the tool does what it is set to at its card.
  const { editorSettings } = given.actionId === undefined ? dataOf(node) : {};
  // Settings in the call win over those kept at the card, and the card's count only when the call
  // names no actionId. With actionId "image.crop" and no settings, the tool starts from an empty
  // object, since what the card keeps may belong to another tool.
  const settings =
    action.id === DRAWN
      ? drawingSettings(node, params.settings)
      : checkedSettings(action, objectOf(params.settings ?? editorSettings));
  return { document, node, action, settings };
}

/**
 * Puts the tool's settings onto the card's data in memory and writes nothing, so the order shows
 * the route and the media that the tool would have with them. Later spreads win: what repairModel
 * returns goes over the tool's patch, and editorSettings over both. The result is undefined where
 * no route that may cost money is found.
 */
function orderOfEdit(
  { document, node, action, settings }: Awaited<ReturnType<typeof wantedEdit>>,
  call: MethodCall,
) {
  const told = {
    ...mediaActionNodePatch(action.id, settings),
    ...repairModel(dataOf(node), action.id, settings),
    editorSettings: settings,
  };
  const words = wordsForTool(action.label, settings);
  return orderOfTool(document, { ...node, data: { ...node.data, ...told } }, words, call);
}

/**
 * Checks come first: tool and settings, then the asset, then the order. After that the tool runs,
 * and the cards are marked last, because the ids of what was made are known only from the result.
 */
async function edit(kind: CloudMediaKind, given: JsonObject, call: MethodCall): Promise<MethodResult> {
  const { media, place, signal } = call;
  if (!media) throw failure('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
  const wanted = await wantedEdit(kind, given, call);
  const { node, action, settings } = wanted;
  const sourceAssetId = currentProjectMediaAssetId(node);
  const { expectedSourceAssetId: expected, validateOnly } = given;
  // Applies to a mere validation as well. A call that was thought out for one picture is refused
  // once the card shows another, before any order is made.
  if (expected !== undefined && expected !== sourceAssetId) throw failure('MEDIA_SOURCE_ASSET_MISMATCH');
  // Returns before the order is compared and before media.edit, which is why orderOf gives
  // undefined for such a call. A drawing is exempt from the need for an asset, as it can be
  // exported from a card that holds no media.
  if (validateOnly === true) {
    if (!sourceAssetId && action.id !== DRAWN) throw failure('MEDIA_SOURCE_ASSET_REQUIRED');
    const checked = { sourceNodeId: node.id, sourceAssetId, actionId: action.id, settings };
    return { data: { status: 'validation_only', validateOnly, persisted: false, ...checked } };
  }
  // Worked out again from the present canvas: the prompt, the model or the media sent may have
  // changed while the user was being asked.
  requireOrdered(await orderOfEdit(wanted, call), call);
  const run = { requestId: place.requestId, paidTo: call.paidTo, signal };
  // The one code that means no model is chosen becomes noModel(kind). Every other error goes on
  // unchanged, including the unknown outcome that landed() throws for a task which may still come.
  const result = await landed(media.edit(node.id, action.id, settings, run)).catch((error) => {
    throw failureOf(error).code === 'MEDIA_ROUTE_REQUIRED' ? noModel(kind) : error;
  });
  // Whoever speaks in a recording may be a stranger.
  const isTranscript = action.id === TRANSCRIBE;
  // Where the call can't tell, this is undefined and counts as no. Where it is true, the card that
  // was worked on is marked too, since it keeps settings the agent wrote after reading words of
  // others. For a transcript alone only what was made is marked.
  const isLed = await call.hasReadOthers?.();
  if (isTranscript || isLed) await markOfOthers([...madeBy(result), ...(isLed ? [node.id] : [])], call);
  const { title } = dataOf(node);
  // A card titled "Boat" gives "Boat · " and the tool's label in the user's language; an untitled
  // card gives no name.
  const name = title && { name: `${title} · ${translateHere(action.label)}` };
  const heard = isTranscript && { ofOthers: true };
  return settled(result, { sourceNodeId: node.id, actionId: action.id, ...name, ...heard });
}

/**
 * A result may name its cards in three places: on itself, in its outputs and in the outputs of the
 * response. Entries without a nodeId come out as undefined, which equals no card's id, so neither
 * gaps nor duplicates disturb the marking.
 */
const madeBy = ({ nodeId, outputs, response }: MediaGenerationResult): unknown[] =>
  [{ nodeId }, ...listOf(outputs), ...listOf(objectOf(response).outputs)].map(
    (made) => objectOf(made).nodeId,
  );

/** Tools write as they do for a person: the card that was worked on keeps the settings, and what was made stands beside it. */
async function markOfOthers(
  ids: readonly unknown[],
  { documentHash: _, ...call }: MethodCall,
): Promise<void> {
  // The call is passed on without its documentHash, which in this file stands for the order that
  // was agreed to and not for a state of the canvas.
  const change = {
    action: TOOL_SETTINGS_KEPT,
    summary: 'Agent 编辑画布',
    apply: (document: CanvasDocument) => ({
      ...document,
      nodes: document.nodes.map((node) =>
        ids.includes(node.id) ? { ...node, data: { ...node.data, ofOthers: true } } : node,
      ),
    }),
    resultOf: () => ({}),
  };
  // A failure here is only logged. The tool has finished by now and its result may have been paid
  // for, so a rejection would make a finished edit look like a failed one.
  await writeCanvas(change, call).catch((reason) => console.warn('[agent] cards are not marked', reason));
}

/**
 * Serves as orderOf of the method and is run again by changeVoice, so both see the order by the
 * same steps. Without media, or without a card that can be voiced, there is no order to tell.
 */
async function orderOfVoiceChange(given: JsonObject, call: MethodCall) {
  const { document } = await canvasOf(call);
  const { sourceNodeId } = withSource('audio.voice_change', document, given, call);
  // Undefined leaves the choice to the voice set at the card. changeVoice derives the id in the
  // same way, and the two must agree, or another voice would be ordered than the one told.
  const voiceId = isText(given.voiceId) ? given.voiceId : undefined;
  const card = await call.media?.voicedCard(String(sourceNodeId ?? ''), voiceId);
  return card && orderOfTool(document, card, translateHere('更换音色'), call);
}

/**
 * Refuses a missing card, a card of another kind and whatever the local check rejects before the
 * order is compared, so such calls get the reason that fits them and not a word about changed
 * settings.
 */
async function changeVoice(given: JsonObject, call: MethodCall): Promise<MethodResult> {
  const { media, place, signal } = call;
  if (!media) throw failure('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
  const { document } = await canvasOf(call);
  requireUnlocked(document);
  const { sourceNodeId } = withSource('audio.voice_change', document, given, call);
  const node = nodesById(document).get(String(sourceNodeId ?? ''));
  // An id that is on no card and an id that was never given are told apart, because the agent has
  // to mend them differently.
  if (!node) throw failure(sourceNodeId ? 'MEDIA_SOURCE_NODE_NOT_FOUND' : 'MEDIA_SOURCE_NODE_REQUIRED');
  if (mediaKindOfNode(node) !== 'audio') throw refuse('sourceNodeId is no card for audio');
  const route = resolveNodeMediaRoute(node, objectOf(document.settings), 'audio') ?? NO_ROUTE;
  const context = { node, operation: 'voice-change', sourceNodeId: node.id, route } as const;
  await checkLocalAudioGeneration(document, context, given, call.backend);
  requireOrdered(await orderOfVoiceChange(given, call), call);
  const run = { requestId: place.requestId, paidTo: call.paidTo, signal };
  const voiceId = isText(given.voiceId) ? given.voiceId : undefined;
  const result = await landed(media.changeVoice(node.id, voiceId, run));
  return settled(result, { sourceNodeId: node.id });
}

const actionsOf = (kind: CloudMediaKind): MediaActionSpec[] =>
  MEDIA_ACTIONS.filter((action) => action.kind === kind);
/**
 * These ids make up the choices of the actionId parameter and the text of the refusal, so the two
 * can't drift apart.
 */
const idsOf = (kind: CloudMediaKind): string[] => actionsOf(kind).map(({ id }) => id);

/** The drawing as it is saved, unless the call has one of its own. Who has put it over a film means to see both. */
function drawingSettings(node: CanvasNode, given: unknown): JsonObject {
  const { narrationSource: over } = dataOf(node);
  const settings = resolveDrawingAnimationExportSettings(node, given);
  // Only a call without any settings takes over the card's narrationSource. With `settings: {}`
  // given, `over` is not added, even if the card has such a source.
  return { ...settings, ...(given === undefined && over && { over }) };
}

/**
 * Every kind but image is looked up among the video tools. An id that has no definition there
 * gives undefined, which the callers read as having no controls to tell of.
 */
const nativeControls = (kind: string, id: string) =>
  (kind === 'image' ? nativeImageActionSettingsDefinition(id) : nativeVideoActionSettingsDefinition(id))
    ?.controls;

/** What its id doesn't tell of an action, and what it is set to: whoever knows that needn't be refused first. */
const toldOf = (kind: CloudMediaKind): string =>
  actionsOf(kind)
    .flatMap(({ id, english }) => {
      // Five letters of the first English word are enough to see whether the id already says it.
      // For "Crop picture" the word "crop" is in "image.crop", so the id would stand alone; a name
      // beginning with "Reframe" would be added in brackets.
      const [first = ''] = english.toLowerCase().split(' ');
      const name = id.includes(first.slice(0, 5)) ? id : `${id} (${english})`;
      const set = (nativeControls(kind, id) ?? []).filter(isSetInWords);
      if (set.length > 0) return [`${name}: ${settingsInBrief(set)}`];
      // A tool whose id says it all, and which has nothing to set in words, is left out to keep
      // the description short. The actionId parameter still lists it.
      return name === id ? [] : [name];
    })
    .join('; ');

/** Their members can't be told in a few words. */
const LISTS: readonly string[] = ['array', 'object'];

/** A refusal tells what there is to set. */
function checkedSettings({ id, kind, settings: complete }: MediaActionSpec, said: JsonObject): JsonObject {
  // Only a crop may be said in other ways than the settings are kept; saidCrop turns them round
  // before they are checked.
  const given = id === 'image.crop' ? saidCrop(said) : said;
  const isImage = kind === 'image' && nativeImageActionSettingsDefinition(id) !== undefined;
  const isVideo = kind === 'video' && nativeVideoActionSettingsDefinition(id) !== undefined;
  try {
    if (isImage) return normalizeNativeImageActionSettings(id, given);
    if (isVideo) return normalizeNativeVideoActionSettings(id, given);
    // A tool outside the native ones is checked by its own function if it has one; otherwise its
    // settings go on as they were given.
    return complete ? complete(given) : given;
  } catch (error) {
    // A failure that names the field gives a shorter sentence than its message would: for a field
    // `width`, "image.crop doesn't take this width".
    const { field } = failureOf(error).values ?? {};
    const fault = field ? `${id} doesn't take this ${field}` : messageOf(error);
    const controls = nativeControls(kind, id);
    // False as soon as one control is an array or an object, and undefined without controls. The
    // whole schema is then told instead, but only if there are controls at all.
    const brief = controls?.every(({ type }) => !LISTS.includes(type)) && settingsInBrief(controls);
    // A function, so the schema is turned into text only when the brief form is missing.
    const whole = () =>
      JSON.stringify(isImage ? nativeImageActionSettingsSchema(id) : nativeVideoActionSettingsSchema(id));
    const hint = controls ? ` Its settings are ${brief || whole()}.` : '';
    throw failure('INVALID_PARAMS', { text: `Nothing was made: ${fault}.${hint}` });
  }
}

/** What may have been ordered is never called failed: its card tells of it once it comes. */
async function landed(made: Promise<MediaGenerationResult>): Promise<MediaGenerationResult> {
  const result = await made.catch((error) => {
    throw isOutcomeOpen(error) ? outcomeUnknown(error) : error;
  });
  // The service has taken the task but has given no result yet. Treated as an unknown outcome, it
  // is reported neither as made nor as failed, so the agent has no reason to order it a second
  // time.
  if (result.status === 'submitted') throw outcomeUnknown(failure('MEDIA_TASK_SUBMITTED'));
  return result;
}

/**
 * Turns a finished result into the agent's answer. The preview and the timing are left out, and
 * `facts` come last, so they win over members of the result with the same name.
 */
function settled(
  { preview: _, writebackTiming: _timing, ...result }: MediaGenerationResult,
  facts: JsonObject,
): MethodResult {
  // Without a reference into the history nothing proves that the result was kept, so `ok: true`
  // may not be said of it.
  if (!result.historyRef) throw outcomeUnknown(failure('MEDIA_RESULT_UNCONFIRMED'));
  return { data: { ok: true, ...result, placedOnCanvas: true, ...facts } };
}

/**
 * Common to all four kinds; audio adds its own members. `parameters` is an open object because its
 * ids depend on the model, so they can't be checked by this schema.
 */
const GENERATION = {
  sourceNodeId: NODE,
  prompt: optional(textUpTo(20_000, 1)),
  title: optional(textUpTo(200, 1)),
  model: optional(textUpTo(240, 1)),
  parameters: optional(object),
};
/**
 * None ends in a full stop, because the description of the method adds one when it goes on.
 */
const DESCRIPTIONS: Readonly<Record<CloudMediaKind, string>> = {
  image: 'Have a picture made from a prompt',
  video: 'Have a film made from a prompt. The user confirms its settings first',
  audio: 'Have a text spoken, or a sound made. The prompt is the very text that is spoken',
  '3d': 'Have a 3D model made on a card for models',
};

/**
 * A film is confirmed through preview(), and the other kinds are told as an order through orderOf.
 * Each row has exactly one of the two, and generate() relies on that when it leaves out the
 * comparison of orders for a film.
 */
const generation = (kind: CloudMediaKind): AgentMethod =>
  ownMethod({
    method: `${kind}.generate`,
    description: `${DESCRIPTIONS[kind]}. sourceNodeId names the card that it is for; without one a new card is added. What is linked to the card goes in with it. model is one that model.catalog offers for cards, parameters are its settings by their ids; a refusal names what there is.`,
    parameters: closed<Members>({ ...GENERATION, ...(kind === 'audio' && SOUND_PARAMETERS) }),
    ...(kind === 'video' && {
      isAlwaysAsked: true,
      // The digest comes back to generate() as documentHash, which ties the user's yes to these
      // settings. A change of the card in between makes the film be refused rather than made
      // otherwise than shown.
      async preview(params, call) {
        const { summary, digest } = await readGenerationConfirmation(params, call);
        return {
          data: { status: 'validation_only' },
          targets: [{ id: digest, title: summary }],
          documentHash: digest,
          asksAgain: true,
        };
      },
    }),
    ...(kind !== 'video' && {
      orderOf: async (params, call) => orderOfCard(kind, await plannedCard(kind, params, call)),
    }),
    execute: (params, call) => generate(kind, params, call),
  });

/**
 * The type leaves out '3d', for which there is no edit method. The description is put together
 * once, when the module loads, from the list of tools, so a new tool with settings in words shows
 * up in it by itself.
 */
const editing = (kind: Exclude<CloudMediaKind, '3d'>): AgentMethod =>
  ownMethod({
    method: `${kind}.edit`,
    description: `Apply a tool to what a card shows; the result comes beside it. What a model is to do goes into settings.prompt. Others are set as follows. ${toldOf(kind)}. A refusal names all settings. With validateOnly the call is only checked, and nothing is made. expectedSourceAssetId is what the card has to show.${kind === 'video' ? ` ${drawingAnimationExportContract().description}` : ''}`,
    parameters: closed({
      sourceNodeId: NODE,
      expectedSourceAssetId: NODE,
      actionId: optional(oneOf(...idsOf(kind))),
      settings: optional(object),
      validateOnly: optional(flag),
    }),
    // A call that only validates makes nothing, so there is nothing for the user to agree to.
    orderOf: async (params, call) =>
      params.validateOnly === true ? undefined : orderOfEdit(await wantedEdit(kind, params, call), call),
    execute: (params, call) => edit(kind, params, call),
  });

export const MEDIA_METHODS = [
  ...(['image', 'video', 'audio', '3d'] as const).map(generation),
  ...(['image', 'video', 'audio'] as const).map(editing),
  ownMethod({
    method: 'audio.voice_change',
    description:
      'Have a recording said again in another voice. voiceId is that of a recording in the voice library, as model.voice_catalog or the user names it; without one the voice counts that is chosen at the card. The new recording comes beside the old one.',
    parameters: closed({ sourceNodeId: NODE, voiceId: NODE }),
    orderOf: orderOfVoiceChange,
    execute: changeVoice,
  }),
  ownMethod({
    method: 'audio.transcribe',
    description:
      'Write down what is said in a recording: a card with the text comes beside it, with its subtitles as a file. settings.language is the language that is spoken, as "zh" or "en".',
    parameters: closed({ sourceNodeId: NODE, settings: optional(object) }),
    // actionId stands last, so no parameter can turn a transcription into another tool, while
    // settings in the call replace the empty ones.
    execute: (params, call) => edit('audio', { settings: {}, ...params, actionId: TRANSCRIBE }, call),
  }),
];
