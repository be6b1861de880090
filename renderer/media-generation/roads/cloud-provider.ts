// The road over cloud providers. An order may cost money: it is sent once, its task is kept until its result has come, and
// the result is written once for each task.
import { composeCanvasReferencePrompt } from '../../../config/canvas-model/links/connected-inputs.ts';
import {
  type CloudOrder,
  ORDER_UNCONFIRMED,
  type OrderPlace,
  PART_ALONE,
  type PaintedPart,
} from '../../../config/contracts/cloud-media/cloud-orders.ts';
import { mediaProviderName } from '../../../config/contracts/cloud-media/provider-names.ts';
import type {
  CloudMediaInput,
  CloudMediaTask,
  CloudReference,
  MediaProviderSubmitResult,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import { DEFAULT_LONG_MEDIA_TIMEOUT_MS } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { USUAL_RATIOS } from '../../../config/contracts/values/aspect-ratio.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { blobFromBase64, toBase64 } from '../../backend/binary-read.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import { providerMediaCapabilities } from '../../model-routes/capabilities/model-capabilities.ts';
import { pause } from '../../persistence/pause.ts';
import {
  type GenerationRoad,
  type GenerationRun,
  isMissingService,
  markNotSubmitted,
  markSubmitted,
  pageUpdate,
  placeBeside,
} from '../executor/generation-run.ts';
import { untilAnswered } from '../executor/until-answered.ts';
import { cloudMediaTaskTerminalError, isGenerationError } from '../failures/generation-errors.ts';
import type { MediaGenerationResult } from '../generation-request.ts';
import { audioOutputBindingOfRecord } from '../recovery/audio-output-binding.ts';
import {
  boundedAnswer,
  cloudTaskOf,
  type InlineMedia,
  inlineMediaOf,
  pollCloudMediaTask,
  reportedEnd,
} from './cloud-answers.ts';
import { cloudInput } from './cloud-input.ts';
import { receiptResult, refusalError } from './generated-receipt.ts';
import { paintsPart, partToPaint, withPaintedPart } from './painted-part.ts';
import { requireReadRoute } from './read-cloud-route.ts';
import { sendablePicture } from './sendable-picture.ts';

/**
 * A task is asked after by its id alone, so what is followed or handed to onCloudTask has to carry
 * one.
 */
export type KnownCloudTask = CloudMediaTask & { taskId: string };
/**
 * An order that is taken up again has no route any more. Provider and model come from the order or
 * from the context of the task instead.
 */
type OrderRun = Omit<GenerationRun, 'route'>;

const BACKEND = 'provider-direct';
/**
 * The rests between two questions grow by half each time up to the longest one: 3000, 4500, 6750,
 * 10125, then 15000 ms, as 15187.5 would be over the limit.
 */
const FIRST_REST_MS = 3000;
const LONGEST_REST_MS = 15_000;
const MEDIA_KINDS: readonly string[] = ['image', 'video', 'audio'];
/**
 * Counted in a row: an answer sets the count back to nothing, and the fifth failure without one in
 * between is thrown.
 */
const MOST_LOST_ANSWERS = 5;
const RESULT_DELETED = 'PROVIDER_TASK_OUTPUT_UNAVAILABLE';

/**
 * Answers undefined for a route that isn't a cloud route. For the others the order of steps
 * matters: whatever can fail without cost (the rights of the agent, the route, the writer, reading
 * the pictures) comes before markSubmitted, and the one call that may cost money comes after it.
 * What the call answers goes to settleOrder, which takeUpCloudOrder uses as well.
 */
export const cloudProviderRoad: GenerationRoad = async (run) => {
  const { backend, request, route, state } = run;
  if (route.source !== 'cloud') return undefined;
  const { kind, requestSource } = request;
  const { offers, submitMediaGeneration } = backend;
  if (!offers('submitMediaGeneration')) throw failure('MEDIA_PROVIDER_AUTHORITY_UNAVAILABLE');
  if (!MEDIA_KINDS.includes(kind)) throw failure('GENERATED_MEDIA_TARGET_INVALID');
  // Whichever way has led here: its user was told of no other service, or of none.
  const isUnasked = requestSource === 'agent' && request.paidTo !== mediaProviderName(route.providerId);
  if (isUnasked) throw failure('GENERATION_SETTINGS_CHANGED');
  // An agent's request has just been held against the provider that its user was told of. Any
  // other request has its route checked here instead.
  if (requestSource !== 'agent') await requireReadRoute(backend, request, route);
  await requireWriter(run);
  const { providerId, modelId, deploymentId, workflowId, workflowApi } = route;
  // Without a canvas of its own the request belongs to the canvas that bears the id of the
  // project.
  const { projectId, canvasId = projectId, node } = request;
  // Reads and converts the pictures, which can fail. It stands before markSubmitted, so that such
  // a failure isn't taken for an order that has left.
  const ordered = await orderedInput(request, route);
  // The random id names this one order: its record is settled under it, and a result that comes
  // without a task is written under it.
  const place = { orderId: randomUUID(), projectId, canvasId, nodeId: node.id };
  // The painted part goes along with the order, because whoever brings in the result later needs
  // it to put the part back into its picture.
  const order = { ...place, ...(ordered.part && { part: ordered.part }) };
  const asked = {
    order,
    source: requestSource === 'agent' ? ('agent' as const) : ('canvas' as const),
    providerId,
    kind,
    route: {
      modelId,
      ...(deploymentId && { deploymentId }),
      ...(workflowId && { workflowId }),
      ...(workflowApi && { workflowApi }),
    },
    input: ordered.input,
  };
  // Set before the call, not after it: if the answer is lost, the state already says that an order
  // may be under way.
  markSubmitted(run, route);
  const answer = await submitMediaGeneration(asked).catch((error) => {
    // An end that the provider itself reports becomes a terminal error. There is no task id yet,
    // and the submitted mark stays.
    const terminal = reportedEnd(error);
    if (terminal) throw cloudMediaTaskTerminalError({ providerId, modelId, taskId: '', terminal });
    // Only an unconfirmed order may have reached the provider, so its mark stays. With any other
    // code the mark is taken back, and the node counts as not submitted.
    if (failureOf(error).code !== ORDER_UNCONFIRMED) markNotSubmitted(state);
    throw error;
  });
  return settleOrder(run, { ...order, providerId, modelId, kind }, answer);
};

/** Brings in what came of an order that left before, in this window or another one. */
export async function takeUpCloudOrder(run: OrderRun, order: CloudOrder): Promise<MediaGenerationResult> {
  const { backend, request } = run;
  const { projectId, orderId } = order;
  request.onOperation?.(pageUpdate(request.node.id, 'model-inference'));
  // Asks for the answer under the id of the order and submits nothing, so taking up an order
  // doesn't place a second one.
  return settleOrder(run, order, await backend.cloudOrderAnswer({ projectId, orderId }));
}

/** From here on either its result or its task is in the project, and the record has served. */
async function settleOrder(
  run: OrderRun,
  order: OrderPlace & Pick<CloudOrder, 'providerId' | 'modelId' | 'kind'>,
  { response, taskField }: MediaProviderSubmitResult,
): Promise<MediaGenerationResult> {
  const { backend, request } = run;
  const { projectId, orderId, providerId, modelId } = order;
  // Called at up to two places below: as soon as the task is kept elsewhere, and again when the
  // outcome is known.
  const settled = () => forgetCloudOrder(backend, projectId, orderId);
  // An answer holds either the finished medium or a task to follow. The medium goes first: where
  // there is one, the task is neither noted nor followed.
  const media = inlineMediaOf(response);
  const { part } = order;
  const open = cloudTaskOf(response, taskField, { providerId, modelId, kind: request.kind });
  // From here the part travels with the task, so a task that is followed later still knows where
  // its result belongs.
  const task = open && part ? { ...open, part } : open;
  // True if the record is no longer needed before the result is there: either the answer has
  // neither medium nor task, or onCloudTask has said with exactly true that it keeps the task.
  // Without that callback, or with another answer, the record stays.
  const isNoted = !media && (!task || (await request.onCloudTask?.(task)) === true);
  if (isNoted) await settled();
  try {
    // Thrown only after the record was settled above, since such an answer leaves nothing to ask
    // for again.
    if (!media && !task) throw failure('media_provider_response_invalid');
    const result = media
      ? await writeCloudOutput(run, response, media, { providerId, modelId, orderId, part })
      : await followCloudTask(run, task!);
    // The status 'submitted' means that followCloudTask has run out of time. The order is still
    // open then and isn't settled here.
    if (result.status !== 'submitted') await settled();
    return result;
  } catch (error) {
    // What couldn't be fetched or written is taken up another time.
    if (isOver(error)) await settled();
    throw error;
  }
}

/** The task has ended without a result, or all that will ever come of it has been on the canvas. */
export const isOver = (error: unknown): boolean =>
  isGenerationError(error, 'CloudMediaTaskTerminalError') ||
  [RESULT_DELETED, PART_ALONE].includes(failureOf(error).code);

/** Whoever keeps the node knows now what became of the order. It may stay on record: then it is looked into once more. */
export async function forgetCloudOrder(
  backend: Pick<LocalBackend, 'cloudOrderSettle'>,
  projectId: string,
  orderId: string,
): Promise<void> {
  // A failure is only logged. Were it thrown, a result that is already written would look like a
  // failed generation.
  await backend
    .cloudOrderSettle({ projectId, orderId })
    .catch((error) => console.warn('[generation] the order stays on record', error));
}

/** What could not be written must not be paid for. A service that works refuses a result without bytes. */
async function requireWriter({ backend, request, route }: GenerationRun): Promise<void> {
  const { projectId, canvasId, kind } = request;
  const { providerId, modelId } = route;
  const nothing = { projectId, canvasId, kind, providerId, modelId, base64: '' };
  // Only a missing service stops the order. Any other refusal shows that the writer is there and
  // has looked at the request.
  await backend.projectMaterializeGeneratedBytes(nothing).catch((error) => {
    if (isMissingService(error)) throw error;
  });
}

/** Until the task has ended, or has taken so long that it is looked at another time. */
export async function followCloudTask(
  run: OrderRun,
  task: KnownCloudTask,
  timeoutMs = DEFAULT_LONG_MEDIA_TIMEOUT_MS,
): Promise<MediaGenerationResult> {
  const { offers, queryMediaGeneration: query } = run.backend;
  if (!offers('queryMediaGeneration')) throw failure('MEDIA_PROVIDER_AUTHORITY_UNAVAILABLE');
  const { taskId, context, part } = task;
  const { providerId, modelId } = context;
  // Stored before the first question, so that a failure on the way leaves the task in the state.
  // The audioOf function also reads this taskId, to tell a followed task from a direct answer.
  Object.assign(run.state, { cloudTask: task, taskId });
  const deadline = Date.now() + timeoutMs;
  let lostAnswers = 0;
  for (let rest = FIRST_REST_MS; ; rest = Math.min(LONGEST_REST_MS, rest * 1.5)) {
    // The context is sent along only if it names an endpoint; otherwise the task is asked for by
    // provider, model and id alone.
    const sent = context.endpoint ? context : undefined;
    try {
      const response = await pollCloudMediaTask(query, providerId, modelId, taskId, sent);
      lostAnswers = 0;
      const media = inlineMediaOf(response);
      // The await is needed: without it a failed write would leave the function past the catch
      // below, and a short loss of connection would not lead to another round.
      if (media) return await writeCloudOutput(run, response, media, { providerId, modelId, taskId, part });
    } catch (error) {
      lostAnswers += 1;
      // What doesn't look like a lost connection is thrown at once, a reported end included. The
      // rest is tried again until the limit is reached.
      if (!isOffline(error) || lostAnswers >= MOST_LOST_ANSWERS) throw error;
    }
    // Looks ahead: with 10 s left and a rest of 15 s it returns now instead of sleeping past the
    // deadline. As this comes after the question, the task is asked for at least once, whatever
    // the timeout. Running out of time is no failure; the result says 'submitted' and names the
    // task.
    if (Date.now() + rest > deadline) return { backend: BACKEND, status: 'submitted', taskId };
    await pause(rest);
  }
}

/** The provider, or the way to it, is away for a moment. */
const isOffline = (error: unknown): boolean =>
  /fetch failed|network|timed? ?out|aborted|ECONN|ENOTFOUND|EAI_AGAIN|media_provider_(?:output_)?http_(?:5|429)/i.test(
    error instanceof Error ? error.message : '',
  );

/**
 * Writes a finished medium into the project. A painted part is first put back into its picture; if
 * that fails, the part is stored alone and PART_ALONE is thrown afterwards, so the bytes are kept
 * and the caller still learns of it.
 */
async function writeCloudOutput(
  run: OrderRun,
  response: JsonObject,
  made: InlineMedia,
  {
    providerId,
    modelId,
    taskId,
    orderId,
    part,
  }: { providerId: string; modelId: string; taskId?: string; orderId?: string; part?: PaintedPart },
): Promise<MediaGenerationResult> {
  const { backend, request, sourceNodeId } = run;
  const { projectId, canvasId, node, kind, onOperation } = request;
  const { projectMaterializeGeneratedBytes, projectOpen } = backend;
  onOperation?.(pageUpdate(node.id, 'committing'));
  const isFilmOfShot = node.type === 'clip' && kind === 'video' && request.operation === 'generate';
  const whole = part ? await inItsPlace(projectId, part, made) : made.base64;
  // A part alone gets a name of its own: for task t1 the whole picture is written as "t1" and the
  // lone part as "t1:part". An answer without a task uses the order, as in "answer:" and its id.
  const isPartAlone = whole === undefined;
  // Under a name it is written once, however often that is tried.
  const providerTaskId = `${taskId ?? `answer:${orderId}`}${isPartAlone ? ':part' : ''}`;
  const answer = await untilAnswered(async () => {
    // Opened anew within each try, so that the source is looked up in the document as it is then.
    // If the source node has gone from the canvas, no sourceNodeId is sent.
    const { document } = await projectOpen({ projectId, canvasId });
    const source = document.nodes.find(({ id }) => id === sourceNodeId);
    const sound = kind === 'audio' ? audioOf(run, source) : undefined;
    // The link to the source node is left out for a part alone and for a sound whose settings are
    // unknown. The node of the request is still named, as providerTaskSourceNodeId.
    return projectMaterializeGeneratedBytes({
      projectId,
      canvasId,
      kind,
      base64: whole ?? made.base64,
      providerId,
      modelId,
      operation: part ? 'edit' : request.operation,
      ...(isPartAlone ? { isPartAlone } : source && !sound?.generationParametersUnknown && { sourceNodeId }),
      ...sound,
      // The film belongs into its shot, also in place of an earlier one.
      ...(isFilmOfShot && { outputBinding: 'replace-source' }),
      providerTaskId,
      providerTaskSourceNodeId: node.id,
      position: placeBeside(request),
    });
  });
  if (!answer.ok) throw refusalError(answer);
  // Comes after the write on purpose: isOver counts this code as an end, so settleOrder settles
  // the record, and by then the part has to be stored.
  if (isPartAlone) throw failure(PART_ALONE);
  return {
    ...receiptResult(BACKEND, answer),
    ...(taskId && { taskId }),
    response: boundedAnswer(response),
  };
}

/**
 * Works out how a sound is bound to its source. The record and what is expected of it are built
 * from the same operation and binding, with 'derive' where the run names none. If the source node
 * is gone, the node of the request stands in for it.
 */
function audioOf({ request, state, audio }: OrderRun, source: GenerationRun['request']['node'] | undefined) {
  const { operation } = request;
  const outputBinding = audio?.outputBinding ?? 'derive';
  const record = { recipe: state.generationRecipe, operation, outputBinding };
  const expected = { sameRoute: true, operation, binding: outputBinding };
  const { output } = audioOutputBindingOfRecord(record, source ?? request.node, expected);
  // Only what a kept task brings back is stored as a sound of unknown making.
  return state.taskId === undefined ? { ...output, generationParametersUnknown: undefined } : output;
}

/** Nothing where its picture is gone, or can't be read any more. */
async function inItsPlace(
  projectId: string,
  part: PaintedPart,
  { base64, mimeType }: InlineMedia,
): Promise<string | undefined> {
  try {
    // Both the reading and the fitting lie within the try: either failure gives undefined, which
    // tells writeCloudOutput to store the part alone rather than lose it.
    const original = await untilAnswered(() => readProjectAssetBlob({ projectId, assetKey: part.assetId }));
    return await toBase64(await withPaintedPart(part, original, blobFromBase64(base64, mimeType)));
  } catch (error) {
    console.error('[generation] the part could not be put into its picture', error);
    return undefined;
  }
}

/** Of a picture of which only a part is to be painted, the service gets that part alone. */
async function orderedInput(
  request: GenerationRun['request'],
  route: MediaRoute,
): Promise<{ input: CloudMediaInput; part?: PaintedPart }> {
  const { projectId, node, operation } = request;
  // Everything but the painting of a part takes the plain way: the input is built from the request
  // as it is, and no part is returned.
  if (!paintsPart(node, operation)) {
    return { input: cloudInput(request, route, await references(request)) };
  }
  const { providerId, modelId: id } = route;
  // The part has to be cut in a ratio that the model can make. A model that lists none gets the
  // usual ones.
  const ratios = providerMediaCapabilities('image', { id, providerId })?.ratios;
  const { part, picture, ratio, prompt } = await partToPaint(node, ratios ?? USUAL_RATIOS, (assetKey) =>
    readProjectAssetBlob({ projectId, assetKey }),
  );
  // The node may hold the size of the whole picture. It is cleared here, so that the service is
  // asked for the ratio of the part and not for that size.
  const size = { width: undefined, height: undefined, modelParameterIntent: { aspectRatio: ratio } };
  const asked = { ...request, node: withData(node, { ...size, aspectRatio: ratio, ratio }) };
  const shown = { kind: 'image', role: 'reference', mimeType: picture.type } as const;
  // Asked for as 'generate', so that references leaves out the whole edited picture. The cut part
  // takes its place at the head of the list.
  const connected = await references({ ...request, operation: 'generate' });
  const images = [{ ...shown, base64: await toBase64(picture) }, ...connected];
  const wish = composeCanvasReferencePrompt(dataOf(node).referenceText ?? '', prompt);
  // The prompt stands after the spread and so replaces the one that cloudInput has made.
  return { input: { ...cloudInput(asked, route, images), prompt: wish }, part };
}

/** The picture that is edited comes first, then what is connected, each once. */
async function references({
  projectId,
  node,
  operation,
}: GenerationRun['request']): Promise<CloudReference[]> {
  const { connectedInputAssets = [], sourceAssetId, assetId: shown } = dataOf(node);
  // While editing, the named source goes before the picture that the node shows. For 'generate'
  // neither is sent.
  const edited = operation !== 'generate' && (sourceAssetId || shown);
  // A Map keeps the order of entry and holds each asset once. With a edited and a, b connected, it
  // gives a with the role 'reference', then b.
  const wanted = new Map<string, Partial<ConnectedMediaReference>>();
  if (edited) wanted.set(edited, { role: 'reference' });
  for (const reference of connectedInputAssets) {
    if (reference.assetId && !wanted.has(reference.assetId)) wanted.set(reference.assetId, reference);
  }
  // The files are read side by side, yet the list keeps the order of the Map. One that can't be
  // read fails the whole order, which hasn't been sent by then.
  return Promise.all(
    [...wanted].map(async ([assetId, { role = 'reference', title }]) => {
      const stored = await readProjectAssetBlob({ projectId, assetKey: assetId });
      const blob = await sendablePicture(stored, wanted.size);
      // Taken from the stored type, so "image/png" gives "image". For other types the kind is left
      // out.
      const kind = blob.type.split('/')[0];
      return {
        ...(kind === 'image' || kind === 'audio' || kind === 'video' ? { kind } : {}),
        role,
        base64: await toBase64(blob),
        mimeType: blob.type,
        ...(title && { name: title }),
      } as CloudReference;
    }),
  );
}
