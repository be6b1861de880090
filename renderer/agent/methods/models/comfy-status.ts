// How the programs of this machine are, and what became of the films that ComfyUI makes.
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { ComfyRunReceipt } from '../../../../config/contracts/comfy/comfy-run.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  type JsonObject,
  pick,
  textOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { optional, textUpTo, wholeBetween } from '../../../../config/contracts/schema.ts';
import films from '../../../../config/model-products/video.json' with { type: 'json' };
import type { LocalBackend } from '../../../backend/local-backend.ts';
import type { AgentMethod, MethodCall } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { reading } from '../method-rows.ts';

const PAGE = { usual: 20, most: 50 };
const LONGEST_PROMPT = 2000;
/**
 * What is passed on of a receipt as it stands. Its input values are left out here, because
 * runSummary splits them into prompt and parameters.
 */
const TOLD = [
  'runId',
  'projectId',
  'workflowId',
  'workflowTitle',
  'promptId',
  'status',
  'outputs',
  'materializedOutputs',
  'error',
  'failure',
  'createdAt',
  'updatedAt',
  'completedAt',
] as const;
/**
 * In lower case, since the names of inputs are lowered before they are looked up here.
 */
const PROMPTS = ['prompt', 'text'];
const MOST_ASKED = 100_000;

/** Those that come along to make films. */
const FILM_WORKFLOWS: ReadonlySet<unknown> = new Set(
  films.executionProfiles.flatMap(({ templateBindings }) =>
    Object.values(templateBindings).map(({ workflowId }) => workflowId),
  ),
);

/**
 * The first input named as a prompt is cut to LONGEST_PROMPT, and the others go under their names.
 * A second one of that kind stays among the parameters, uncut; of two with the same name the later
 * one wins.
 */
function runSummary(run: ComfyRunReceipt): JsonObject {
  const { inputValues = [] } = run;
  const prompt = inputValues.find(({ parameter }) => PROMPTS.includes(parameter.toLowerCase()));
  const others = inputValues.filter((input) => input !== prompt);
  return {
    ...withoutAbsent(pick(run, TOLD)),
    ...(prompt && { prompt: String(prompt.value ?? '').slice(0, LONGEST_PROMPT) }),
    parameters: Object.fromEntries(others.map(({ parameter, value }) => [parameter, value])),
  };
}

/**
 * One sign is enough: a workflow that comes along for films, a source card for films, a video
 * among the outputs, or the word in its id or title. A run without a workflowId counts too. An
 * absent title is tested as the word 'undefined', which matches nothing.
 */
export function isVideoComfyRun(run: ComfyRunReceipt, videoNodes: ReadonlySet<unknown>): boolean {
  const { workflowId, workflowTitle, sourceNodeId, sourceNodeIds = [] } = run;
  const { outputs, materializedOutputs = [] } = run;
  return (
    !workflowId ||
    FILM_WORKFLOWS.has(workflowId) ||
    [sourceNodeId, ...sourceNodeIds].some((id) => videoNodes.has(id)) ||
    [...outputs, ...materializedOutputs].some(({ mediaType }) => mediaType === 'video') ||
    /video/i.test(`${workflowId} ${workflowTitle}`)
  );
}

/**
 * Cuts off fractions and turns what is no number into 0: '7.9' gives 7, undefined gives 0.
 */
const wholeIn = (given: unknown): number => Math.trunc(Number(given)) || 0;

/**
 * Films are picked before the page is cut, so total counts them on all pages, and their order
 * stays that of the runs given.
 */
export function summarizeComfyRuns(
  { projectId, runs }: { readonly projectId: string; readonly runs: readonly ComfyRunReceipt[] },
  params: JsonObject,
  { nodes }: Pick<CanvasDocument, 'nodes'>,
): JsonObject {
  // Within this function the name hides the imported list of products.
  const films = new Set(nodes.filter(({ type }) => type === 'video' || type === 'clip').map(({ id }) => id));
  const found = runs.filter((run) => isVideoComfyRun(run, films));
  // A negative offset would make slice count from the end.
  const offset = Math.max(0, wholeIn(params.offset));
  // Nothing, 0 or an unreadable limit gives 20; -3 gives 1, and 500 gives 50.
  const limit = Math.min(Math.max(wholeIn(params.limit) || PAGE.usual, 1), PAGE.most);
  const page = found.slice(offset, offset + limit).map(runSummary);
  return { projectId, total: found.length, offset, limit, runs: page };
}

/** Films are ordered at their cards, never here. */
export async function answerComfyStatusMethod(
  method: string,
  document: Pick<CanvasDocument, 'nodes'>,
  params: JsonObject,
  projectId: string,
  { runtimeStatus, comfyRunStatus, comfyRunList }: ComfyReads,
): Promise<{ readonly method: string; readonly data: unknown }> {
  if (method === 'backend.status') return { method, data: await runtimeStatus() };
  if (method !== 'video.status') {
    const text = 'Video generation uses the selected canvas media route';
    throw failure('MEDIA_ROUTE_REQUIRED', { text });
  }
  const runId = textOf(params.runId).trim();
  // A run asked for by its id is told whether or not it is a film.
  if (runId) return { method, data: runSummary(await comfyRunStatus({ projectId, runId })) };
  return { method, data: summarizeComfyRuns(await comfyRunList({ projectId }), params, document) };
}

/**
 * A limit above PAGE.most passes here and is only cut down later, in summarizeComfyRuns.
 */
const WINDOW = optional(wholeBetween(0, MOST_ASKED));

type ComfyReads = Pick<LocalBackend, 'runtimeStatus' | 'comfyRunStatus' | 'comfyRunList'>;

const answered =
  (method: string) =>
  async (params: JsonObject, call: MethodCall): Promise<unknown> => {
    const { backend, place } = call;
    // Only a list needs the cards, to know films by their source, so the canvas is opened for
    // nothing else. This has to agree with the trim in answerComfyStatusMethod: a list made
    // without cards would miss the films that only their card gives away.
    const isList = method === 'video.status' && !isNonBlank(params.runId);
    const { nodes } = isList ? (await openCanvas(call)).document : { nodes: [] };
    return (await answerComfyStatusMethod(method, { nodes }, params, place.projectId, backend)).data;
  };

export const COMFY_STATUS_METHODS: readonly AgentMethod[] = [
  reading({
    method: 'backend.status',
    description: 'Read which programs of this machine run at the moment, as ComfyUI.',
    read: answered('backend.status'),
  }),
  reading({
    method: 'video.status',
    description: 'Read the films that ComfyUI makes or has made here, the newest first, or one by its runId.',
    parameters: { runId: optional(textUpTo(240)), offset: WINDOW, limit: WINDOW },
    read: answered('video.status'),
  }),
];
