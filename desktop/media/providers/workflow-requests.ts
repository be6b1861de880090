// Two services run the user's own workflows in the cloud. References go up first, after a trial of the whole request; then
// the workflow's inputs are sent.
import { createHmac, randomUUID } from 'node:crypto';
import type {
  CloudMediaInput,
  CloudMediaRoute,
  CloudMediaTask,
  CloudReference,
  CloudTaskContext,
  MediaProviderTaskQuery,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import {
  type CloudWorkflowConfig,
  validateCloudWorkflow,
} from '../../../config/contracts/cloud-workflow/binding.ts';
import {
  type CloudWorkflowRequest,
  compileCloudWorkflow,
} from '../../../config/contracts/cloud-workflow/request.ts';
import {
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ProviderCalls } from './provider-calls.ts';
import type { MediaProviderProfile } from './provider-settings.ts';
import { joined, type MediaProviderRequestPlan, type ProviderUploadFile, required } from './request-plan.ts';

/**
 * 100 MiB after decoding, five times what a plain reference picture may have.
 */
const MAX_REFERENCE_BYTES = 100 * 1024 * 1024;
const REFERENCE_TYPES = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'audio/mpeg',
  'audio/wav',
  'audio/x-wav',
  'audio/flac',
  'video/mp4',
];
/**
 * Besides choosing an output file by its extension, the keys decide which kinds a task may have
 * when its state is asked for.
 */
const OUTPUT_TYPES: Readonly<Record<string, string[]>> = {
  image: ['png', 'jpg', 'jpeg', 'webp'],
  video: ['mp4', 'webm', 'mov'],
  audio: ['wav', 'mp3', 'flac', 'ogg'],
  '3d': ['glb'],
};
const RUNNINGHUB = {
  workflow: '/task/openapi/create',
  app: '/task/openapi/ai-app/run',
  outputs: '/task/openapi/outputs',
  upload: '/task/openapi/upload',
};
const LIBLIB = {
  run: '/api/generate/comfyui/app',
  status: '/api/generate/comfy/status',
  signature: '/api/generate/upload/signature',
};
const JSON_ONLY = { 'Content-Type': 'application/json' };
const UPLOAD_FAILED = 'MEDIA_PROVIDER_UPLOAD_FAILED';

const isWorkflowProvider = (providerId: string) => providerId === 'runninghub' || providerId === 'liblib';

/** The secret stays here: the address only proves that it was known. */
export function signedLiblibUrl(
  { baseUrl, credentialFields = {} }: MediaProviderProfile,
  endpoint: string,
  now = Date.now(),
  nonce: string = randomUUID(),
): string {
  // Both keys are required before anything is signed, so a missing one gives its own error instead
  // of an address that the service would turn down.
  const accessKey = required(credentialFields.accessKey, 'access_key');
  const secretKey = required(credentialFields.secretKey, 'secret_key');
  const url = new URL(endpoint, `${baseUrl.replace(/\/+$/, '')}/`);
  // The signed text is path, time and nonce in this order, joined by ampersands. The same time and
  // nonce must go into the query, or the service can't arrive at the same signature.
  const signature = createHmac('sha1', secretKey)
    .update(`${url.pathname}&${now}&${nonce}`)
    .digest('base64url');
  const query = { AccessKey: accessKey, Signature: signature, Timestamp: String(now), SignatureNonce: nonce };
  url.search = new URLSearchParams(query).toString();
  return url.href;
}

export async function prepareCloudWorkflowInputs(
  profile: MediaProviderProfile,
  route: CloudMediaRoute,
  input: CloudMediaInput,
  calls: Pick<ProviderCalls, 'uploadForm' | 'requestJson'>,
): Promise<CloudMediaInput> {
  const { providerId } = profile;
  // Other providers get their input back untouched, so a caller needn't ask first.
  if (!isWorkflowProvider(providerId)) return input;
  const workflow = validateCloudWorkflow(route.workflowApi, providerId, route.kind);
  const references = input.images ?? [];
  // Nothing leaves the machine for a request that would be refused anyway.
  const tried = references.map((reference) => ({ ...reference, uploaded: 'upload' }));
  // The trial uses a made-up upload name for each reference and its result is dropped; only its
  // errors count. The real values are compiled in planCloudWorkflowRequest, from the input
  // returned here.
  compileCloudWorkflow(workflow, requestOf({ ...input, images: tried }), providerId, route.kind);
  // All files are decoded and checked before the first upload, so a bad third reference doesn't
  // leave two already sent.
  const files = references.map(referenceFile);
  const images: CloudReference[] = [];
  // Uploads run one after the other and keep the order of the references. If one fails, the rest
  // are not sent and no input is returned.
  for (const [index, reference] of references.entries()) {
    const file = files[index]!;
    const uploaded = await (providerId === 'runninghub' ? toRunningHub : toLiblib)(profile, file, calls);
    // Both uploaders return whatever the service named, so an absent or empty name is caught here
    // for either of them.
    if (!isNonEmptyText(uploaded)) throw new Error(UPLOAD_FAILED);
    images.push({ ...reference, uploaded });
  }
  return { ...input, images };
}

function referenceFile({ base64, mimeType, name }: CloudReference): ProviderUploadFile {
  // Going by textOf and the length below, a reference without usable base64 text ends as
  // unsupported, as an oversized one does.
  const bytes = Buffer.from(textOf(base64), 'base64');
  if (bytes.length < 1 || bytes.length > MAX_REFERENCE_BYTES || !REFERENCE_TYPES.includes(mimeType)) {
    throw new Error('MEDIA_PROVIDER_REFERENCE_UNSUPPORTED');
  }
  return { field: 'file', bytes, mimeType, filename: name || 'reference' };
}

type Upload = (
  profile: MediaProviderProfile,
  file: ProviderUploadFile,
  calls: Pick<ProviderCalls, 'uploadForm' | 'requestJson'>,
) => Promise<unknown>;

const toRunningHub: Upload = async (profile, file, { uploadForm }) => {
  const fields = { apiKey: required(profile.apiKey, 'credential'), fileType: 'input' };
  const answer = await uploadForm(joined(profile, RUNNINGHUB.upload), fields, file, false);
  // No answer at all counts as a failure, just like a code other than 0.
  if (answer?.code !== 0) throw new Error(UPLOAD_FAILED);
  return objectOf(answer.data).fileName;
};

const toLiblib: Upload = async (profile, file, { uploadForm, requestJson }) => {
  // Only the last dot counts: a.b.png gives a.b and png. Without a dot the extension is png,
  // whatever the type of the file.
  const dot = file.filename.lastIndexOf('.');
  const [name, extension] =
    dot < 0 ? [file.filename, 'png'] : [file.filename.slice(0, dot), file.filename.slice(dot + 1)];
  // Liblib takes a file in two steps: this signed request gets an address and form fields, then
  // the file itself goes to that address.
  const answer = await requestJson(signedLiblibUrl(profile, LIBLIB.signature), {
    method: 'POST',
    headers: JSON_ONLY,
    body: JSON.stringify({ name, extension }),
  });
  const data = objectOf(answer.data);
  const postUrl = textOf(data.postUrl);
  // The file goes to an address that the answer names, so anything but https is refused before it
  // is sent.
  if (answer.code !== 0 || !postUrl.startsWith('https://')) throw new Error(UPLOAD_FAILED);
  // The service answers in camel case, while the form wants the x-oss names. The expiry is made
  // into text as a form field.
  const fields = {
    key: textOf(data.key),
    policy: textOf(data.policy),
    'x-oss-date': textOf(data.xossDate),
    'x-oss-expires': String(data.xossExpires),
    'x-oss-signature': textOf(data.xossSignature),
    'x-oss-credential': textOf(data.xossCredential),
    'x-oss-signature-version': textOf(data.xossSignatureVersion),
  };
  await uploadForm(postUrl, fields, file);
  return new URL(fields.key, postUrl).href;
};

export function planCloudWorkflowRequest(
  profile: MediaProviderProfile,
  route: CloudMediaRoute,
  input: CloudMediaInput,
): MediaProviderRequestPlan | undefined {
  const { providerId, baseUrl } = profile;
  // Undefined tells the caller that the request isn't for a workflow, which is different from an
  // error.
  if (!isWorkflowProvider(providerId)) return undefined;
  const { kind, modelId } = route;
  const workflow = validateCloudWorkflow(route.workflowApi, providerId, kind);
  const workflowId = required(route.workflowId, 'workflow');
  // The references must already have been uploaded by prepareCloudWorkflowInputs, because nothing
  // is sent from here.
  const values = compileCloudWorkflow(workflow, requestOf(input), providerId, kind);
  const isApp = workflow.mode === 'app';
  const isLiblib = providerId === 'liblib';
  const endpoint = isLiblib ? LIBLIB.run : isApp ? RUNNINGHUB.app : RUNNINGHUB.workflow;
  // Liblib is authorised by its signed address and so has no key in the body. RunningHub has the
  // key in the body, and neither sends it in a header.
  const body = isLiblib
    ? { templateUuid: workflow.templateUuid, generateParams: generateParams(workflow, workflowId, values) }
    : {
        apiKey: required(profile.apiKey, 'credential'),
        ...(isApp ? { webappId: workflowId } : { workflowId }),
        nodeInfoList: values,
      };
  // The context holds the endpoint and address of the run, so that planCloudWorkflowStatus can
  // later tell whether a task belongs to this profile.
  return {
    url: isLiblib ? signedLiblibUrl(profile, endpoint) : joined(profile, endpoint),
    method: 'POST',
    headers: JSON_ONLY,
    body,
    taskField: isLiblib ? 'data.generateUuid' : 'data.taskId',
    asyncProtocol: 'cloud-workflow',
    context: { providerId, modelId, kind, endpoint, baseUrl },
  };
}

function generateParams(
  { fields }: CloudWorkflowConfig,
  workflowUuid: string,
  values: ReturnType<typeof compileCloudWorkflow>,
): JsonObject {
  // A node of that name would take the place of the workflow's own id.
  if (values.some(({ nodeId }) => nodeId === 'workflowUuid')) {
    // Checked before the nodes are spread after workflowUuid below, where the later member would
    // win.
    throw new Error('CLOUD_WORKFLOW_CONFIGURATION_INVALID');
  }
  // Values for the same node are gathered, so text and clip of node 6 end in one inputs object. If
  // a node gave the same fieldName twice, the later value would stay.
  const nodes = Map.groupBy(values, ({ nodeId }) => nodeId);
  const entries = [...nodes].map(([nodeId, inputs]) => {
    // The first field of the node decides: a classType that stands only on a later one isn't
    // looked for.
    const classType = fields.find((field) => field.nodeId === nodeId)?.classType;
    const filled = Object.fromEntries(inputs.map(({ fieldName, fieldValue }) => [fieldName, fieldValue]));
    return [nodeId, { ...(classType && { class_type: classType }), inputs: filled }];
  });
  return { workflowUuid, ...Object.fromEntries(entries) };
}

export function planCloudWorkflowStatus(
  profile: MediaProviderProfile,
  { taskId: givenId, context }: MediaProviderTaskQuery,
): MediaProviderRequestPlan | undefined {
  const { providerId, baseUrl } = profile;
  // A task without a context can't be checked against its run, so it is left to the caller as
  // undefined.
  if (!isWorkflowProvider(providerId) || !context) return undefined;
  const isLiblib = providerId === 'liblib';
  // The endpoint in the context is the one that started the run, not the one that tells its state.
  const endpoints = isLiblib ? [LIBLIB.run] : [RUNNINGHUB.workflow, RUNNINGHUB.app];
  // The base address is compared as exact text, so even an added closing slash makes a task
  // foreign. This comes before the plan is built, because the request carries the key or a
  // signature.
  const isOwn =
    context.providerId === providerId &&
    endpoints.includes(context.endpoint) &&
    context.baseUrl === baseUrl &&
    Object.hasOwn(OUTPUT_TYPES, context.kind);
  if (!isOwn) throw new Error('MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH');
  const taskId = required(givenId, 'task');
  return {
    url: isLiblib ? signedLiblibUrl(profile, LIBLIB.status) : joined(profile, RUNNINGHUB.outputs),
    method: 'POST',
    headers: JSON_ONLY,
    body: isLiblib ? { generateUuid: taskId } : { apiKey: required(profile.apiKey, 'credential'), taskId },
    asyncProtocol: 'cloud-workflow',
    context,
  };
}

/** Nothing for a code that says no state. */
export function runningHubTaskState(code: unknown): 'running' | 'queued' | undefined {
  // Failure is thrown rather than returned, so a caller that gets undefined still has to judge the
  // code itself.
  if (code === 805) throw new Error('MEDIA_PROVIDER_TASK_FAILED');
  if (code === 804) return 'running';
  return code === 813 ? 'queued' : undefined;
}

export function projectCloudWorkflowResult(
  providerId: string,
  body: JsonObject,
  context: CloudTaskContext | undefined,
  submitted = false,
): CloudMediaTask | undefined {
  if (!isWorkflowProvider(providerId) || !context) return undefined;
  const isLiblib = providerId === 'liblib';
  // Asked only about a RunningHub task that already runs. In the answer to the run itself, a code
  // such as 804 is no state and ends as a rejection.
  const running = isLiblib || submitted ? undefined : runningHubTaskState(body.code);
  // This must come before the check for 0, or a task that is still waiting with 813 would be
  // reported as rejected.
  if (running) return { state: running, complete: false, context };
  // The code of the service is kept in the message, as in MEDIA_PROVIDER_REJECTED:301; an answer
  // without one gives INVALID_RESPONSE.
  if (body.code !== 0) throw new Error(`MEDIA_PROVIDER_REJECTED:${body.code ?? 'INVALID_RESPONSE'}`);
  const data = objectOf(body.data);
  if (submitted) {
    const taskId = isLiblib ? data.generateUuid : data.taskId;
    if (!isNonEmptyText(taskId)) throw new Error('MEDIA_PROVIDER_TASK_ID_MISSING');
    // A run that was just accepted is always queued, whatever else the answer says.
    return { taskId, context, state: 'queued', complete: false };
  }
  // For RunningHub a code of 0 is enough for completion; body.data is passed whole because it is a
  // list of files, not an object.
  if (!isLiblib) return finished(context, 'completed', runningHubOutput(body.data, context.kind));
  const state = data.generateStatus;
  if (state === 6 || state === 7) throw new Error('MEDIA_PROVIDER_TASK_FAILED');
  // Only real numbers pass: the text 5 and the number 0 are both invalid. States 6 and 7 were
  // thrown as failures just before.
  if (![1, 2, 3, 4, 5].includes(state as number)) throw new Error('MEDIA_PROVIDER_RESPONSE_INVALID');
  if (state !== 5) return { context, state: String(state), complete: false };
  const isVideo = context.kind === 'video';
  // The first output with an auditStatus of 3 is taken. If none has it, the task is still complete
  // but has no outputUrl.
  const output = listOf(isVideo ? data.videos : data.images)
    .map(objectOf)
    .find(({ auditStatus }) => auditStatus === 3);
  return finished(context, String(state), textOf(isVideo ? output?.videoUrl : output?.imageUrl));
}

function finished(context: CloudTaskContext, state: string, outputUrl: string): CloudMediaTask {
  // An empty address is left out altogether, so a caller can test for the member.
  return { context, state, complete: true, ...(outputUrl && { outputUrl }) };
}

function runningHubOutput(data: unknown, kind: string): string {
  const types = OUTPUT_TYPES[kind] ?? [];
  const isWanted = ({ fileUrl, fileType }: JsonObject) => {
    // The query is cut off before the extension is read: b.PNG?c=d.mp4 gives png, not mp4. An
    // address without an extension can still count through its fileType.
    const extension = /\.([a-z0-9]+)(?:\?.*)?$/i.exec(textOf(fileUrl))?.[1]?.toLowerCase() ?? '';
    return (
      textOf(fileUrl) !== '' && (types.includes(extension) || types.includes(textOf(fileType).toLowerCase()))
    );
  };
  // The first file of the wanted kind wins, so a film that comes before a picture is passed over
  // when the task is for a picture.
  return textOf(listOf(data).map(objectOf).find(isWanted)?.fileUrl);
}

const requestOf = (input: CloudMediaInput) => input as CloudWorkflowRequest;
