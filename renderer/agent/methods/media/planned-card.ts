// The card that a medium will be made on, with the very settings that it will have: worked out before anybody is asked, and again
// before it is made.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { besideAllNodes } from '../../../../config/canvas-model/geometry/node-placement.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { mediaProviderName } from '../../../../config/contracts/cloud-media/provider-names.ts';
import type { CloudMediaKind } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure, messageOf } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isNonEmptyText,
  isText,
  type JsonObject,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import {
  completeMediaRoute,
  isFarRoute,
  isPaidRoute,
  isSameModel,
  type MediaRoute,
} from '../../../../config/contracts/models/media-routes.ts';
import { dataOf, withData } from '../../../../config/contracts/node-data/node-data.ts';
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';
import { newNodeGeometry, newNodeId } from '../../../canvas-engine/edits/node-factory.ts';
import { type Translate, translateText } from '../../../i18n/translate.ts';
import {
  mediaKindOfNode,
  nodeOwnMediaRoute,
  resolveNodeMediaRoute,
} from '../../../model-routes/media-routes.ts';
import {
  type Ask,
  nodeGenerationConfiguration,
} from '../../../model-routes/node-parameters/node-configuration.ts';
import {
  configurationModelIdentity,
  nodeDataWith,
} from '../../../model-routes/node-parameters/node-parameter-configuration.ts';
import type { NodeParameterConfiguration } from '../../../model-routes/node-parameters/node-parameters.ts';
import { schemaFor } from '../../../model-routes/node-parameters/parameter-schema.ts';
import { createNodeParameterPlatformRequest } from '../../../model-routes/node-parameters/platform-request.ts';
import type { QuestionSetting, SettingEdits } from '../../controller/question-settings.ts';
import {
  fillGenerationPrompt,
  videoParametersFromText,
  wantsSavedConfiguration,
} from '../../intent/generation-wishes.ts';
import { isNamedBy, ownWordsIn } from '../../intent/own-words.ts';
import { wantedBy } from '../../intent/wished-media.ts';
import { wishesOf } from '../../intent/wishes.ts';
import { languageOf } from '../../intent/words.ts';
import type { MethodCall, SentMedium } from '../agent-method.ts';
import { openCanvas, requireUnlocked } from '../canvas/canvas-write.ts';
import { beginning, cardTitle } from '../canvas/card-in-brief.ts';
import { canvasBundle } from './canvas-bundle.ts';
import { noModel, onlyModel, withChosenModel } from './chosen-model.ts';
import { filmSettings, paramsWithSettings } from './film-settings.ts';
import {
  type ConfirmedCard,
  type GenerationConfirmation,
  generationConfirmationFor,
} from './generation-confirmation.ts';
import { largerThanWished } from './large-media.ts';
import { isOtherThanChosen, resolveMediaSourceNode } from './media-source.ts';
import { changedRunningValues, OF_WORKFLOW } from './running-values.ts';
import { linkedMedia, linkedTexts, sentWords } from './sent-media.ts';
import { configuredSoundCard } from './sound-generation.ts';
import { soundParameters } from './sound-parameters.ts';

export const refuse = (reason: string) => failure('INVALID_PARAMS', { text: `INVALID_PARAMS: ${reason}` });

/** The user has agreed to settings here, not to the whole canvas. */
export const canvasOf = ({ documentHash: _, ...call }: MethodCall) => openCanvas(call);

export const withSource = (
  method: string,
  document: CanvasDocument,
  params: JsonObject,
  { said, place }: MethodCall,
): JsonObject => (said ? resolveMediaSourceNode(method, document, params, said, place.projectId) : params);

export interface PlannedCard extends ConfirmedCard {
  /** Its user has made it what it is, and nothing is to be changed. */
  readonly isSaved: boolean;
  /** A card that is there already, and was made by another model so far: its user would pay with his next press. */
  readonly becomesPaid: boolean;
  /** By a model far away that its user has neither used last nor named. Of a paid one only a new card. */
  readonly isOtherModel: boolean;
  /** How much of it there will be, where that is more than usual and its user has neither said nor set it. */
  readonly large: string | undefined;
  /** All that its model is told. */
  readonly words: string;
  /** Of all that decides what will be made. */
  readonly digest: string;
}

function cardFor(
  kind: CloudMediaKind,
  params: JsonObject,
  document: CanvasDocument,
  mediaRoute: MediaRoute | undefined,
): CanvasNode {
  const { sourceNodeId, title } = params;
  if (isNonEmptyText(sourceNodeId)) {
    const node = nodesById(document).get(sourceNodeId);
    if (!node) throw failure('MEDIA_SOURCE_NODE_NOT_FOUND');
    if (mediaKindOfNode(node) !== kind) throw refuse(`sourceNodeId is no card for ${kind}`);
    return node;
  }
  if (kind === '3d') throw failure('MEDIA_SOURCE_NODE_REQUIRED');
  if (!isNonBlank(params.prompt)) throw refuse('prompt is required for a new card');
  const data = { ...(isNonBlank(title) && { title }), ...(mediaRoute && { mediaRoute }) };
  const options = { id: newNodeId() };
  const { size = { width: 0, height: 0 } } = newNodeGeometry(kind, { x: 0, y: 0 }, data, options);
  return newNodeGeometry(kind, besideAllNodes(document, size), data, options);
}

/** In its user's own words. */
const isNamed = ({ route, modelLabel }: NodeParameterConfiguration, { said }: MethodCall): boolean =>
  isNamedBy(said, [modelLabel, route.modelId, mediaProviderName(textOf(route.providerId))]);

/** As far as the model of the card knows them. */
const knownSettings = ({ controls }: NodeParameterConfiguration, given: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(given).filter(([name]) => controls.some(({ id }) => id === name)));
/** The ids of a workflow's own settings say nothing by themselves. */
const namedSettings = ({ controls }: NodeParameterConfiguration): string[] =>
  controls.filter(({ id }) => OF_WORKFLOW.test(id)).map(({ id, label }) => `${id} is "${label}"`);

function statedSettings(before: NodeParameterConfiguration, { said }: MethodCall): JsonObject {
  const { durationSeconds, ...stated } = videoParametersFromText('video.generate', {}, said?.userText ?? '');
  const lasts = durationSeconds !== undefined && { durationSeconds, duration: durationSeconds };
  return knownSettings(before, { ...stated, ...lasts });
}

const worded = (method: string, params: JsonObject, { said }: MethodCall): JsonObject =>
  said ? fillGenerationPrompt(method, params, said.userText) : params;

export async function plannedCard(
  kind: CloudMediaKind,
  given: JsonObject,
  call: MethodCall,
): Promise<PlannedCard> {
  const { document } = await canvasOf(call);
  requireUnlocked(document);
  const params = worded(`${kind}.generate`, withSource(`${kind}.generate`, document, given, call), call);
  const request = createNodeParameterPlatformRequest(call.backend);
  const ask: Ask = (path, sent) => request('', path, sent);
  const bare = cardFor(kind, params, document, call.media?.paidModel(kind));
  const { model } = params;
  const card = isNonBlank(model) ? await withChosenModel(bare, kind, model.trim(), document, ask) : bare;
  const { prompt, parameters } = params;
  const isNew = !isNonEmptyText(params.sourceNodeId);
  // A text that was there before the prompt would be read first.
  const hasText = kind === 'audio' || Boolean(dataOf(card).text);
  const words = isText(prompt) && (hasText ? { text: prompt, prompt } : { prompt });
  const prompted =
    kind === 'audio' && !isNew
      ? await configuredSoundCard(card, document, params, call)
      : words
        ? { ...card, data: { ...card.data, ...words } }
        : card;
  const before = await nodeGenerationConfiguration(ask, document, prompted);
  if (!before.route.modelId && isNonBlank(model)) throw noModel(kind);
  if (!before.route.modelId) return plannedCard(kind, { ...given, model: await onlyModel(ask, kind) }, call);
  const ofSound = kind === 'audio' && isNew ? soundParameters(params, schemaFor(before)) : {};
  const stated = kind === 'video' ? statedSettings(before, call) : {};
  const asked = { ...stated, ...ofSound, ...objectOf(parameters) };
  const bundle = kind === 'video' ? await canvasBundle(ask, document, before, asked) : undefined;
  // What is put to the user is what runs.
  const wishes = {
    ...asked,
    ...(bundle && knownSettings(before, pick({ ...bundle }, ['steps', 'width', 'height']))),
  };
  const data = await nodeDataWith(ask, prompted, before, wishes).catch((error) => {
    const named = namedSettings(before);
    const reason = messageOf(error);
    throw refuse(
      named.length > 0 ? [reason.replace(/ \(allowed: [^)]*\)/, ''), ...named].join('; ') : reason,
    );
  });
  // It is made by the model that was told, whatever is used for other cards by then.
  const mediaRoute = nodeOwnMediaRoute(prompted) ?? completeMediaRoute(before.route);
  const node = { ...prompted, data: { ...(mediaRoute && { mediaRoute }), ...data } };
  const configuration = { ...before, value: { ...before.value, ...wishes } };
  const [run] = changedRunningValues(before.controls, configuration.value);
  if (run)
    throw refuse(
      `"${run}" is run, or says where something is read or written: only the user sets it, and makes this card by hand`,
    );
  const identity = configurationModelIdentity(configuration);
  // A tool that was used on the card before has no part in it.
  const plain = withData(node, { operation: 'generate' });
  const told = sentWords(document, plain);
  const sent = await linkedMedia(document, plain);
  const inputs = sent.map(({ assetId }) => assetId);
  const basis = [!isNew && node.id, identity, before.authorityDigest, configuration.value, told, inputs];
  const isSaved = !isNew && words === false && Object.keys(objectOf(parameters)).length === 0;
  const digest = sha256Hex(JSON.stringify(basis));
  const former = resolveNodeMediaRoute(bare, objectOf(document.settings), kind);
  const isOther = former !== undefined && !isSameModel(former, before.route);
  const isOtherPaid = isOther && isPaidRoute(before.route as MediaRoute);
  const becomesPaid = isOtherPaid && !isNew;
  const isOtherModel =
    isOther && !becomesPaid && isFarRoute(before.route as MediaRoute) && !isNamed(before, call);
  // Somebody else may have set what stands on its user's card.
  const ofUser = isNew || (await call.hasReadOthers?.()) ? undefined : bare;
  const large = largerThanWished(ofUser, node, before.route as MediaRoute, call.said);
  const plan = {
    node,
    isNew,
    configuration,
    inputs,
    words: told,
    sent,
    isSaved,
    becomesPaid,
    isOtherModel,
    large,
    digest,
  };
  return { ...plan, ...(bundle && { bundle }) };
}

/** Together they have room where a question is called something, in any language. */
const MOST = { title: 20, words: 36 };

/** The agent may have called it as its user would, and have another one made. */
function shownFilm({ node, words }: PlannedCard, t: Translate): string {
  const first = beginning(words.replaceAll(/\s+/g, ' '), MOST.words);
  return [beginning(cardTitle(node, t), MOST.title), first].filter(Boolean).join(': ');
}

/** How a film will be made, before anybody orders it. */
export interface ReadConfirmation extends GenerationConfirmation {
  readonly header: string;
  /** Another one once anything of it has changed. */
  readonly digest: string;
  /** The cards whose words its model gets. */
  readonly wordsFrom: readonly string[];
  /** The user's own words ask for just that, and nobody else's can have led to it. */
  readonly isAskedFor: boolean;
  /** Only of a film that he has asked for: the yes may answer something else that the agent was led to ask. */
  readonly takesWrittenYes: boolean;
  /** To a service that is paid for it. */
  readonly sent: readonly SentMedium[];
  /** What its model is told besides the prompt: of linked cards, or from where nobody sees it. */
  readonly sentText: string;
  /** By its name, with all that its model is told: for who agrees to it together with others. */
  readonly wholeText: string;
  /** What he may change before he says yes. */
  readonly settings: readonly QuestionSetting[];
  /** The call with his changes. Nothing where the model doesn't take one of them. */
  changed(edits: SettingEdits): JsonObject | undefined;
}

/** `first` is false where the user was asked before. */
export async function readGenerationConfirmation(
  params: JsonObject,
  call: MethodCall,
  first = true,
): Promise<ReadConfirmation> {
  const { document } = await canvasOf(call).catch((cause) => {
    throw failure('GENERATION_CONFIGURATION_READ_FAILED', {}, { cause });
  });
  const planned = await plannedCard('video', params, call);
  const { said, place } = call;
  const isOther =
    said && isOtherThanChosen('video.generate', planned.node.id, document, said, place.projectId);
  const language = languageOf(said?.userText ?? '');
  const t: Translate = (text, values) => translateText(language, text, values);
  const prompt = textOf(dataOf(planned.node).prompt).trim();
  // Others may have had the agent ask him to write just that, as if it were about something else.
  const isLed = (await call.hasReadOthers?.()) === true;
  return {
    ...generationConfirmationFor(planned, t, first),
    header: `${t('生成配置')} · ${shownFilm(planned, t)}`,
    digest: planned.digest,
    wordsFrom: [planned.node.id, ...linkedTexts(document, planned.node)],
    isAskedFor: planned.isSaved && !isOther && !isLed && wantsSavedConfiguration(ownWordsIn(said)),
    takesWrittenYes: !isLed && wishesOf(wantedBy(said)).includes('films'),
    sent: isPaidRoute(planned.configuration.route as MediaRoute) ? planned.sent : [],
    sentText: planned.words.startsWith(prompt) ? planned.words.slice(prompt.length).trim() : planned.words,
    wholeText: `${cardTitle(planned.node, t)}: ${planned.words}`,
    settings: filmSettings(planned, t),
    changed: (edits) => paramsWithSettings(params, edits, planned, t),
  };
}
