// The road over cloud providers. An order may cost money: it is sent once, its task is kept until its result has come, and
// the result is written once for each task.
import type {
  CloudMediaTask,
  CloudReference,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { DEFAULT_LONG_MEDIA_TIMEOUT_MS } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { toBase64 } from '../../backend/binary-read.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import {
  type GenerationRoad,
  type GenerationRun,
  isMissingService,
  markNotSubmitted,
  markSubmitted,
  pageUpdate,
  placeBeside,
} from '../executor/generation-run.ts';
import { pause } from '../executor/revision-retries.ts';
import { untilAnswered } from '../executor/until-answered.ts';
import { cloudMediaTaskTerminalError } from '../failures/generation-errors.ts';
import { mediaProviderCredentialError } from '../failures/generation-failures.ts';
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

/**
 * A task whose id is certain. followCloudTask asks for it by that id, and writeCloudOutput names
 * the written result by it.
 */
export type KnownCloudTask = CloudMediaTask & { taskId: string };

const BACKEND = 'cloud-provider';
/**
 * In milliseconds. Each rest is half as long again as the one before, up to the longest: 3000,
 * 4500, 6750, 10125, then 15000 for the remainder.
 */
const FIRST_REST_MS = 3000;
const LONGEST_REST_MS = 15_000;
const MEDIA_KINDS: readonly string[] = ['image', 'video', 'audio'];
/**
 * Counted in a row: one poll that is answered sets the count back to zero.
 */
const MOST_LOST_ANSWERS = 5;
/**
 * With these nothing was ordered: the host refused it, or the provider did. Only the subscription key is missed later, in what
 * the provider answers to an order.
 */
const REFUSED =
  /^(?:media_provider_(?:http_4(?!08|99)\d\d|rejected|reference|prompt|resolution|ratio|duration|parameter|control|secure|upload|base_url|route|mode|image|text_image|voice|lyrics|operation|id_invalid)|gpt_image|cloud_workflow|(?!subscription_key)\w+_required$|audio_size_invalid|provider_not_configured|unknown_provider)/i;

/**
 * Everything that can fail without cost comes first: the services, the kind, the writer and the
 * reading of the references. Then the order goes out once. Its answer either carries the media,
 * which is written at once, or names a task, which is handed to the caller and followed. A route
 * from another source gets undefined before anything is checked.
 */
export const cloudProviderRoad: GenerationRoad = async (run) => {
  const { backend, request, route, state } = run;
  if (route.source !== 'cloud') return undefined;
  const { kind, requestSource } = request;
  const { submitMediaGeneration } = backend;
  if (!submitMediaGeneration) throw failure('MEDIA_PROVIDER_AUTHORITY_UNAVAILABLE');
  if (!MEDIA_KINDS.includes(kind)) throw failure('GENERATED_MEDIA_TARGET_INVALID');
  await requireWriter(run);
  const { providerId, modelId, deploymentId, workflowId, workflowApi } = route;
  // The references are read while this is built, so an asset that can't be read stops the run
  // before it is marked as submitted. The ids of deployment and workflow are left out when empty.
  const asked = {
    source: requestSource === 'agent' ? ('agent' as const) : ('canvas' as const),
    providerId,
    kind,
    route: {
      modelId,
      ...(deploymentId && { deploymentId }),
      ...(workflowId && { workflowId }),
      ...(workflowApi && { workflowApi }),
    },
    input: cloudInput(request, route, await references(request)),
  };
  // Marked before the call and not after it: if the connection breaks halfway, nobody knows
  // whether the order arrived, and the run must then count as submitted. Only a clear refusal
  // takes the mark back below.
  markSubmitted(run, route);
  const { response, taskField } = await submitMediaGeneration(asked).catch((error) => {
    // An end that the provider reports in its error belongs to an order that was taken, so the
    // mark stays.
    const terminal = reportedEnd(error);
    if (terminal) throw cloudMediaTaskTerminalError({ providerId, modelId, taskId: '', terminal });
    // A code such as media_provider_http_400 proves that nothing was ordered. With 408, 499 or 500
    // the order may have got through, so the mark stays. The error itself is thrown on in both
    // cases.
    if (mediaProviderCredentialError(error) || REFUSED.test(failureOf(error).code)) markNotSubmitted(state);
    throw error;
  });
  // Looked for before the task: an answer that already holds the media needs no following.
  const media = inlineMediaOf(response);
  if (media) return writeCloudOutput(run, response, media);
  const task = cloudTaskOf(response, taskField, { providerId, modelId, kind });
  // Neither media nor a task to ask for. The run stays marked as submitted, because the order did
  // go out.
  if (!task) throw failure('media_provider_response_invalid');
  // Awaited before the first poll, so the caller has had its chance to keep the task before
  // anything in the following can fail.
  await request.onCloudTask?.(task);
  return followCloudTask(run, task);
};

/** What could not be written must not be paid for. A service that works refuses a result without bytes. */
async function requireWriter({ backend, request, route }: GenerationRun): Promise<void> {
  const { projectMaterializeGeneratedBytes: write } = backend;
  const { projectId, canvasId, kind } = request;
  const { providerId, modelId } = route;
  if (!write) throw failure('GENERATED_MEDIA_AUTHORITY_UNAVAILABLE');
  // A trial write that needs no result: only the error of a missing service counts, and any other
  // error shows that there is somebody who answers.
  await write({ projectId, canvasId, kind, providerId, modelId, base64: '' }).catch((error) => {
    if (isMissingService(error)) throw error;
  });
}

/** Until the task has ended, or has taken so long that it is looked at another time. */
export async function followCloudTask(
  run: Omit<GenerationRun, 'route'>,
  task: KnownCloudTask,
  timeoutMs = DEFAULT_LONG_MEDIA_TIMEOUT_MS,
): Promise<MediaGenerationResult> {
  const { queryMediaGeneration: query } = run.backend;
  if (!query) throw failure('MEDIA_PROVIDER_AUTHORITY_UNAVAILABLE');
  const { taskId, context } = task;
  const { providerId, modelId } = context;
  // Set before the first poll, so that the state names the task even if the following throws.
  // audioOf also reads taskId to tell a followed task from an answer that came at once.
  Object.assign(run.state, { cloudTask: task, taskId });
  const deadline = Date.now() + timeoutMs;
  let lostAnswers = 0;
  // Has no end condition of its own: it is left by a written result, a thrown error or the
  // deadline.
  for (let rest = FIRST_REST_MS; ; rest = Math.min(LONGEST_REST_MS, rest * 1.5)) {
    const sent = context.endpoint ? context : undefined;
    try {
      const response = await pollCloudMediaTask(query, providerId, modelId, taskId, sent);
      lostAnswers = 0;
      const media = inlineMediaOf(response);
      // The await matters: without it a failed write would pass by the catch below. A write that
      // fails for want of a connection is tried again after the next poll, under the same task id.
      if (media) return await writeCloudOutput(run, response, media, task);
    } catch (error) {
      lostAnswers += 1;
      // Anything that isn't a lost connection is final and thrown at once, such as a failure that
      // the provider reports. A lost connection is borne four times in a row and thrown the fifth
      // time.
      if (!isOffline(error) || lostAnswers >= MOST_LOST_ANSWERS) throw error;
    }
    // The coming rest is counted in, so no rest runs past the deadline. With 10 seconds and quick
    // answers the polls come at 0, 3 and 7.5 seconds; the next would be at 14.25, so the task is
    // answered as still submitted. That is no error: the id lets it be followed again. Even with a
    // timeout of 0 it is asked once.
    if (Date.now() + rest > deadline) return { backend: BACKEND, status: 'submitted', taskId };
    await pause(rest);
  }
}

/** The provider, or the way to it, is away for a moment. */
const isOffline = (error: unknown): boolean =>
  /fetch failed|network|timed? ?out|aborted|ECONN|ENOTFOUND|EAI_AGAIN|media_provider_(?:output_)?http_(?:5|429)/i.test(
    error instanceof Error ? error.message : '',
  );

async function writeCloudOutput(
  run: Omit<GenerationRun, 'route'>,
  response: JsonObject,
  { base64 }: InlineMedia,
  task?: KnownCloudTask,
): Promise<MediaGenerationResult> {
  const { backend, request, state, sourceNodeId } = run;
  const { projectId, canvasId, node, kind, onOperation } = request;
  const { projectMaterializeGeneratedBytes, projectOpen } = backend;
  // Checked before the node is shown as committing.
  if (!projectMaterializeGeneratedBytes || !projectOpen)
    throw failure('GENERATED_MEDIA_AUTHORITY_UNAVAILABLE');
  onOperation?.(pageUpdate(node.id, 'committing'));
  // A followed task brings its provider and model in its context, since the run may come without a
  // route. Only an answer that came at once falls back on the route in the state.
  const { providerId, modelId } = task?.context ?? (state.route as MediaRoute);
  // What came at once exists only here. Under a name it is written once, however often that is tried.
  const providerTaskId = task?.taskId ?? `answer:${randomUUID()}`;
  // The project is opened anew in each attempt, so that the expected revision is the current one.
  // The task id is drawn outside, so that each attempt carries the same name; drawn in here, a
  // repeated write would pass for another result.
  const answer = await untilAnswered(async () => {
    const { revision, document } = await projectOpen({ projectId, canvasId });
    // The source may have been deleted in the meantime. The result is then written without a
    // source node, but still names the node that asked for it.
    const source = document.nodes.find(({ id }) => id === sourceNodeId);
    const sound = kind === 'audio' ? audioOf(run, source) : undefined;
    return projectMaterializeGeneratedBytes({
      projectId,
      canvasId,
      kind,
      base64,
      providerId,
      modelId,
      expectedRevision: revision,
      ...(source && !sound?.generationParametersUnknown && { sourceNodeId }),
      ...sound,
      providerTaskId,
      providerTaskSourceNodeId: node.id,
      position: placeBeside(node),
    });
  });
  if (!answer.ok) throw refusalError(answer);
  return {
    ...receiptResult(BACKEND, answer),
    ...(task && { taskId: task.taskId }),
    response: boundedAnswer(response),
  };
}

/**
 * What is stored with a sound about its making, derived from the recipe, the operation and the
 * output binding. If the source node is gone, the node of the request stands in for it.
 */
function audioOf(
  { request, state, audio }: Omit<GenerationRun, 'route'>,
  source: GenerationRun['request']['node'] | undefined,
) {
  const { operation } = request;
  const outputBinding = audio?.outputBinding ?? 'derive';
  const record = { recipe: state.generationRecipe, operation, outputBinding };
  const expected = { sameRoute: true, operation, binding: outputBinding };
  const { output } = audioOutputBindingOfRecord(record, source ?? request.node, expected);
  // Only what a kept task brings back is stored as a sound of unknown making.
  return state.taskId === undefined ? { ...output, generationParametersUnknown: undefined } : output;
}

/** The picture that is edited comes first, then what is connected, each once. */
async function references({
  projectId,
  node,
  operation,
}: GenerationRun['request']): Promise<CloudReference[]> {
  const { connectedInputAssets = [], sourceAssetId, assetId: shown } = dataOf(node);
  // A new generation edits nothing, so what the node shows isn't sent along as a reference of its
  // own. Otherwise the source asset goes before the shown one.
  const edited = operation !== 'generate' && (sourceAssetId || shown);
  // A Map keeps the order of first insertion. With A edited and B, A, B connected, the result is
  // A, B, and A keeps the role given here, since later mentions are passed over.
  const wanted = new Map<string, Partial<ConnectedMediaReference>>();
  if (edited) wanted.set(edited, { role: 'reference' });
  for (const reference of connectedInputAssets) {
    if (reference.assetId && !wanted.has(reference.assetId)) wanted.set(reference.assetId, reference);
  }
  // The order of the Map survives although the reads run side by side. One failed read fails them
  // all.
  return Promise.all(
    [...wanted].map(async ([assetId, { role = 'reference', title }]) => {
      const blob = await readProjectAssetBlob({ projectId, assetKey: assetId });
      // From image/png comes image. A type outside the three media kinds is sent without a kind.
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
