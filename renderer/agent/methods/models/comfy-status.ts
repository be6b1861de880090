// How the programs of this machine are, and what became of the films that ComfyUI makes.
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import type { AgentMethod } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { reading } from '../method-rows.ts';
import { text, whole } from '../parameter-schemas.ts';

const PAGE = { usual: 20, most: 50 };
const LONGEST_PROMPT = 2000;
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
];
const PROMPTS = ['prompt', 'text'];

function runSummary(run: JsonObject): JsonObject {
  const inputs = listOf(run.inputs).filter(isObject);
  const prompt = inputs.find(({ parameter }) => PROMPTS.includes(textOf(parameter).toLowerCase()));
  const others = inputs.filter((input) => input !== prompt);
  return {
    ...withoutAbsent(pick(run, TOLD)),
    ...(prompt && { prompt: String(prompt.value ?? '').slice(0, LONGEST_PROMPT) }),
    parameters: Object.fromEntries(others.map(({ parameter, value }) => [textOf(parameter), value])),
  };
}

export function isVideoComfyRun(run: JsonObject, videoNodes: ReadonlySet<unknown>): boolean {
  const { workflowId, workflowTitle, kind, mediaKind, sourceNodeId, sourceNodeIds } = run;
  const made = [...listOf(run.outputs), ...listOf(run.materializedOutputs)].map(objectOf);
  return (
    !workflowId ||
    [kind, mediaKind].includes('video') ||
    [sourceNodeId, ...listOf(sourceNodeIds)].some((id) => videoNodes.has(id)) ||
    made.some((output) => [output.mediaType, output.kind].includes('video')) ||
    /video/i.test(`${workflowId} ${workflowTitle}`)
  );
}

const countIn = (given: unknown): number => Math.max(0, Math.trunc(Number(given)) || 0);

export function summarizeComfyRuns(
  { projectId, runs }: { projectId: string; runs: readonly unknown[] },
  params: JsonObject,
  { nodes }: Pick<CanvasDocument, 'nodes'>,
): JsonObject {
  const films = new Set(nodes.filter(({ type }) => type === 'video' || type === 'clip').map(({ id }) => id));
  const found = runs.filter(isObject).filter((run) => isVideoComfyRun(run, films));
  const offset = countIn(params.offset);
  const limit = Math.min(countIn(params.limit) || PAGE.usual, PAGE.most);
  const page = found.slice(offset, offset + limit).map(runSummary);
  return { projectId, total: found.length, offset, limit, runs: page };
}

const unavailable = (what: string) =>
  failure('PROJECT_AUTHORITY_UNAVAILABLE', { text: `${what} authority unavailable` });

export const COMFY_STATUS_METHODS: readonly AgentMethod[] = [
  reading({
    method: 'backend.status',
    description: 'Read which programs of this machine run at the moment, as ComfyUI.',
    read(_params, { backend }) {
      if (!backend.runtimeStatus) throw unavailable('runtime status');
      return backend.runtimeStatus();
    },
  }),
  reading({
    method: 'video.status',
    description: 'Read the films that ComfyUI makes or has made here, the newest first, or one by its runId.',
    properties: { runId: text(240), offset: whole(0, 100_000), limit: whole(0, PAGE.most) },
    async read(params, call) {
      const { backend, place } = call;
      const { projectId } = place;
      const { runId } = params;
      if (isNonBlank(runId)) {
        if (!backend.comfyRunStatus) throw unavailable('ComfyUI run status');
        return runSummary({ ...(await backend.comfyRunStatus({ projectId, runId: runId.trim() })) });
      }
      if (!backend.comfyRunList) throw unavailable('ComfyUI run-list');
      const [answer, { document }] = await Promise.all([
        backend.comfyRunList({ projectId }),
        openCanvas(call),
      ]);
      return summarizeComfyRuns(answer, params, document);
    },
  }),
];
