/*
 * To which ComfyUI each run belongs: chosen when it is prepared, found again for a stored one, and found out for records of
 * older versions that don't say. All JSON requests of the runs are sent from here.
 */

import type { ComfyInputIssue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import {
  type ComfyRunReceipt,
  type RunEndpoint,
  validComfyPromptId,
} from '../../../config/contracts/comfy/comfy-run.ts';
import type { CompiledRequest } from '../../../config/contracts/comfy/product-execution.ts';
import {
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { assertLoopbackUrl } from '../../../config/contracts/values/loopback-url.ts';
import { COMFY_EXTERNAL_ORIGIN, COMFY_MANAGED_ORIGIN } from '../../comfy/comfy-access.ts';
import { assertComfyEndpoint, type ComfyEndpoint, comfyFetch } from '../../comfy/comfy-endpoint.ts';
import { boundedJson } from '../../network/bounded-body.ts';

export interface ConnectionPort {
  /** The endpoint that was saved under an id; without one, that of the settings. */
  resolve(serviceId?: string): ComfyEndpoint;
  readConnection?(): { localComfyUrl?: string };
}

export interface RunEndpointCollaborators {
  comfyOrigin: string;
  connectionStore: ConnectionPort;
  runRepository: {
    update(
      projectId: string,
      runId: string,
      change: (run: ComfyRunReceipt) => ComfyRunReceipt,
    ): Promise<ComfyRunReceipt>;
  };
  /** Older projects name their ComfyUI in their own settings. */
  projectRepository: {
    openProject(projectId: string, view?: { canvasId?: string }): Promise<Pick<ProjectSnapshot, 'document'>>;
  };
  fetchImpl: typeof fetch;
}

export interface JsonRequest {
  method?: string;
  body?: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

/** ComfyUI has looked at the prompt and not taken it. */
export interface PromptRefusal extends Error {
  preflightIssues: ComfyInputIssue[];
}

export type RunEndpoints = ReturnType<typeof createComfyRunEndpoints>;

const REQUEST_MS = 30_000;
const SEARCH_MS = 5000;
const LEGACY_MS = 1200;
const MAX_REFUSAL_BYTES = 65_536;
/** The last two name a class that ComfyUI doesn't have: older and newer versions say it in another way. */
const REFUSALS = [
  'prompt_outputs_failed_validation',
  'prompt_no_outputs',
  'invalid_prompt',
  'missing_node_type',
];
const MAX_TEXT = 2000;

export function createComfyRunEndpoints(collaborators: RunEndpointCollaborators) {
  const { connectionStore, runRepository, fetchImpl } = collaborators;
  const defaultOrigin = assertLoopbackUrl(collaborators.comfyOrigin, 'comfy_origin');
  let origin = defaultOrigin;

  async function json(endpoint: RunEndpoint, path: string, options: JsonRequest = {}): Promise<JsonObject> {
    const { signal = AbortSignal.timeout(REQUEST_MS), headers, ...request } = options;
    const response = await comfyFetch(fetchImpl, endpoint as ComfyEndpoint, path, {
      ...request,
      signal,
      headers: {
        Accept: 'application/json',
        ...(request.body !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
    });
    // Some nodes offer each of thousands of models fifty times.
    if (response.ok) return objectOf(await boundedJson(response));
    const isPrompt = path === '/prompt' && request.method === 'POST' && response.status === 400;
    const preflightIssues = isPrompt ? await refusalIssues(response) : undefined;
    if (!isPrompt) await response.body?.cancel();
    throw Object.assign(new Error(`comfy_http_${response.status}`), {
      httpStatus: response.status,
      ...(preflightIssues && { preflightIssues }),
    });
  }

  async function ownsPrompt(endpoint: RunEndpoint, promptId: string): Promise<boolean> {
    const ask = (path: string) =>
      json(endpoint, path, { signal: AbortSignal.timeout(LEGACY_MS) }).catch(() => ({}) as JsonObject);
    // In this order: one that ends in between leaves the queue for the history.
    if (queueItems(await ask('/queue')).some((item) => item[1] === promptId)) return true;
    return Object.hasOwn(await ask(`/history/${promptId}`), promptId);
  }

  async function originsOfProject({ projectId, canvasId }: ComfyRunReceipt): Promise<string[]> {
    try {
      const { document } = await collaborators.projectRepository.openProject(projectId, { canvasId });
      const { localComfyUrl } = objectOf(document.settings);
      return localComfyUrl ? [assertLoopbackUrl(localComfyUrl, 'comfy_origin')] : [];
    } catch {
      return [];
    }
  }

  return Object.freeze({
    json,
    /** Also one that waits or works there. */
    ownsPrompt,
    origin: () => origin,
    setOrigin(url: unknown): string {
      origin = assertLoopbackUrl(url, 'comfy_origin');
      return origin;
    },

    resolveProductEndpoint({ productExecution, serviceId }: CompiledRequest): ComfyEndpoint {
      if (productExecution?.snapshot.runtimeSelection) {
        return { mode: 'local-comfyui', origin: COMFY_MANAGED_ORIGIN };
      }
      const endpoint = connectionStore.resolve(isNonEmptyText(serviceId) ? serviceId : undefined);
      if (productExecution && endpoint.mode !== 'local-comfyui') {
        throw new Error('MODEL_EXECUTION_LOCAL_INDEX_REMOTE_FORBIDDEN');
      }
      return endpoint;
    },

    /** Checked anew each time: the user may have taken a service back. */
    runEndpoint({ endpoint }: Pick<ComfyRunReceipt, 'endpoint'>): ComfyEndpoint {
      if (!endpoint) throw new Error('COMFY_LEGACY_ENDPOINT_UNKNOWN');
      if (endpoint.serviceId) {
        const saved = connectionStore.resolve(endpoint.serviceId);
        if (saved.origin !== endpoint.origin || saved.mode !== endpoint.mode) {
          throw new Error('COMFY_RUN_ENDPOINT_MISMATCH');
        }
        return saved;
      }
      if (endpoint.mode === 'remote-comfyui') throw new Error('COMFY_SERVICE_NOT_AUTHORIZED');
      return assertComfyEndpoint(endpoint as ComfyEndpoint);
    },

    /** Asks those that it may have been, and only reads. */
    async bindLegacyEndpoint(run: ComfyRunReceipt): Promise<ComfyRunReceipt> {
      if (run.endpoint) return run;
      const { promptId, projectId, runId } = run;
      const unknown = () => new Error('COMFY_LEGACY_ENDPOINT_UNKNOWN');
      if (!validComfyPromptId(promptId)) throw unknown();
      const saved = connectionStore.readConnection?.().localComfyUrl;
      const candidates = [defaultOrigin, origin, COMFY_MANAGED_ORIGIN, COMFY_EXTERNAL_ORIGIN];
      if (saved) candidates.push(assertLoopbackUrl(saved, 'comfy_origin'));
      candidates.push(...(await originsOfProject(run)));
      const owners: RunEndpoint[] = [];
      for (const candidate of new Set(candidates)) {
        const endpoint = { mode: 'local-comfyui', origin: candidate };
        if (await ownsPrompt(endpoint, promptId)) owners.push(endpoint);
      }
      const [endpoint, ...others] = owners;
      if (!endpoint || others.length > 0) throw unknown();
      return runRepository.update(projectId, runId, (stored) =>
        stored.endpoint ? stored : { ...stored, endpoint, endpointMigratedAt: Date.now() },
      );
    },

    /** The prompt of a run whose answer was lost; nothing unless it is exactly one. */
    async findSubmittedPrompt(
      endpoint: RunEndpoint,
      run: ComfyRunReceipt,
      signal?: AbortSignal,
    ): Promise<string | undefined> {
      const limit = AbortSignal.timeout(SEARCH_MS);
      const ask = (path: string) =>
        json(endpoint, path, { signal: signal ? AbortSignal.any([signal, limit]) : limit }).catch(
          () => ({}) as JsonObject,
        );
      const [queue, history] = await Promise.all([ask('/queue'), ask('/history?max_items=32')]);
      const past = Object.entries(history)
        .map(([id, entry]) => [id, listOf(objectOf(entry).prompt)] as const)
        .filter(([id, item]) => item[1] === id)
        .map(([, item]) => item);
      const found = new Set(
        [...queueItems(queue), ...past].filter((item) => isPromptOf(item, run)).map((item) => item[1]),
      );
      return found.size === 1 ? ([...found][0] as string) : undefined;
    },
  });
}

/** Each is [number, prompt id, graph, extra data, outputs]. */
export function queueItems(queue: JsonObject, list?: 'queue_running' | 'queue_pending'): unknown[][] {
  const lists = list ? [queue[list]] : [queue.queue_running, queue.queue_pending];
  return lists.flatMap(listOf).filter((item) => Array.isArray(item));
}

/** What is sent along with a prompt, so that its run can be recognised. */
export function identityBlock(run: ComfyRunReceipt) {
  return {
    project_id: run.projectId,
    run_id: run.runId,
    workflow_id: run.workflowId,
    source_sha256: run.sourceSha256,
    snapshot_sha256: run.snapshotSha256,
  };
}

function isPromptOf(item: unknown[], run: ComfyRunReceipt): boolean {
  const extra = objectOf(item[3]);
  const sent = objectOf(extra.quillion);
  const isOfClient =
    !run.submissionClientId || extra.client_id === undefined || extra.client_id === run.submissionClientId;
  return (
    validComfyPromptId(item[1]) &&
    isOfClient &&
    Object.entries(identityBlock(run)).every(([name, value]) => sent[name] === value)
  );
}

/** Nothing for an answer that doesn't prove that the prompt was refused. */
async function refusalIssues(response: Response): Promise<ComfyInputIssue[] | undefined> {
  const body = objectOf(await boundedJson(response, MAX_REFUSAL_BYTES).catch(() => undefined));
  const error = objectOf(body.error);
  if (body.prompt_id || !REFUSALS.includes(textOf(error.type))) return undefined;
  const told = (issue: JsonObject) => (textOf(issue.details) || textOf(issue.message)).slice(0, MAX_TEXT);
  const issues = Object.entries(objectOf(body.node_errors))
    .slice(0, 32)
    .flatMap(([node_id, node]) =>
      listOf(objectOf(node).errors)
        .slice(0, 8)
        .map(objectOf)
        .map((issue) => ({
          node_id,
          code: (textOf(issue.type) || 'custom_validation_failed').slice(0, 160),
          message: told(issue),
        })),
    );
  return issues.length > 0 ? issues : [{ code: textOf(error.type), message: told(error) }];
}
