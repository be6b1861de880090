// Makes a model package ready to run as a workflow, or says what it still needs. It loads no weight and starts nothing.

import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { OnePackage, RemotePreparation } from '../../../config/contracts/models/model-requests.ts';
import type { WorkflowDetail } from '../../comfy/frozen-policy.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { RuntimePreparationRequest } from '../reviewed-runtime/reviewed-runtime-preparation.ts';
import type { PreparedRuntimeAnswer } from '../reviewed-runtime/runtime-candidate.ts';
import { inspectPackage, type PackageInspection } from './inspect-package.ts';
import {
  buildDiffusersImageWorkflow,
  dependencyPlan,
  findRemoteBinding,
  type PackageRoute,
  routeFor,
  type SchemaIssue,
  validateWorkflowSchema,
} from './package-route.ts';
import type { ModelTaskPreparation, ModelTaskPreparationRepository } from './preparation-records.ts';
import type { VoicePackRules } from './voice-pack.ts';

export interface PackagePreparationOptions {
  readonly repository: Pick<ModelTaskPreparationRepository, 'get' | 'put' | 'list' | 'remove'>;
  readonly workflowCatalog: {
    importWorkflow(request: { filename: string; dataBase64: string }): Promise<{ workflow: { id: string } }>;
    detail(request: { id: string; includeGraph: boolean }): Promise<WorkflowDetail>;
  };
  readonly now?: () => number;
  /**
   * May be missing. A package that needs no reviewed runtime can still be prepared then, while a
   * request that names one, or a call to prepareRuntime, fails with
   * COMFY_RUNTIME_PREPARATION_UNAVAILABLE.
   */
  readonly runtimePreparation?: { prepare(request: object): Promise<PreparedRuntimeAnswer> };
  /**
   * Called again for each inspection, so changed rules count from the next prepare or preflight
   * on.
   */
  voicePacks?(): VoicePackRules | undefined;
}

export interface PackageRequest {
  readonly packageRoot?: unknown;
  readonly operations?: unknown;
  readonly objectInfo?: unknown;
  readonly runtimePreparations?: readonly RuntimePreparationRequest[];
  /**
   * Wins over objectInfo when both are given. It is called once the runtimes are prepared, because
   * the right list of nodes may be that of a runtime which was just made ready.
   */
  resolveObjectInfo?(prepared: readonly PreparedRuntimeAnswer[]): Promise<unknown>;
}

interface RemoteRequest extends RemotePreparation {
  readonly remoteObjectInfo?: unknown;
  readonly operations?: unknown;
}

const SCHEMA = 'fabrio.model-task-preparation.v1';
/**
 * Has to stay equal to the code that validateWorkflowSchema gives for an empty list of files. With
 * another text, usableIssues would throw where it now lets the workflow through.
 */
const OPEN_CHOICE = 'choice_unverified_dynamic';
/**
 * Stored in the records and compared again by prepare and preflight. With a changed text, records
 * stored before would no longer be reused or count as prepared.
 */
const PREPARED = 'workflow-prepared';

/**
 * Anything but an array becomes ['generate']. An empty array stays empty, and the entries
 * themselves aren't checked.
 */
const operationsOf = (given: unknown): unknown => (Array.isArray(given) ? given : ['generate']);

export function createModelPackagePreparation(options: PackagePreparationOptions) {
  const { repository, workflowCatalog, now = Date.now, runtimePreparation, voicePacks } = options;
  if (!repository || !workflowCatalog) throw failure('model_package_preparation_dependencies_required');

  // Any failure to read the workflow counts as no workflow, not just a missing one. Then prepare
  // builds it again, and preflight answers missing-workflow.
  const workflowOf = (record: JsonObject) =>
    workflowCatalog.detail({ id: textOf(record.workflowId), includeGraph: false }).catch(() => undefined);

  // Imports the graph under a name made from the package, and under a second name with part of the
  // fingerprint when another graph holds the first. The hash is taken from the very text that is
  // imported.
  async function persist(name: string, graph: ComfyPromptGraph, fingerprint: string) {
    const text = JSON.stringify(graph);
    const graphHash = sha256(text);
    // 'My Model v1.5' becomes 'my-model-v1.5', so the file is model-package-my-model-v1.5.json. A
    // name with no Latin letter or digit shrinks to one dash, which is cut off as well; 'package'
    // stands in for it.
    const slug = name
      .toLowerCase()
      .replace(/[^a-z0-9._-]+/g, '-')
      .replace(/^-+|-+$/g, '');
    const stem = `model-package-${slug || 'package'}`;
    /** A workflow that is there already serves, when it is the same one. */
    const store = async (filename: string) => {
      const dataBase64 = Buffer.from(text).toString('base64');
      try {
        return (await workflowCatalog.importWorkflow({ filename, dataBase64 })).workflow.id;
      } catch (error) {
        // Only a conflict means that the name is taken. Any other error ends the preparation,
        // since a second name wouldn't help.
        if (failureOf(error).code !== 'workflow_conflict') throw error;
        const existing = await workflowCatalog.detail({ id: `user:${filename}`, includeGraph: true });
        // The hash covers the JSON text, so the order of keys counts: the same nodes in another
        // order are taken for a different graph. Undefined tells the caller to try the next name.
        return sha256(JSON.stringify(existing.graph)) === graphHash ? existing.id : undefined;
      }
    };
    // The second import runs only when the first name holds a different graph, so preparing an
    // unchanged package again adds no further file.
    const workflowId =
      (await store(`${stem}.json`)) ?? (await store(`${stem}-${fingerprint.slice(0, 8)}.json`));
    // Both names hold other graphs. Nothing is overwritten, and no record is stored.
    if (workflowId === undefined) throw failure('workflow_conflict');
    return { workflowId, graphHash };
  }

  // Inspects the files, prepares the runtimes, gets the list of nodes and picks the route, in this
  // order, as each step uses what came before. Then it reuses the earlier record, builds a
  // workflow, or stores what is lacking. A lacking dependency is an answer with a status, while a
  // graph that doesn't fit the schema is thrown.
  async function prepare(request: PackageRequest): Promise<ModelTaskPreparation> {
    const found = await inspectPackage(request.packageRoot, voicePacks?.());
    const wanted = request.runtimePreparations ?? [];
    // The non-null mark in the next statement relies on this check.
    if (wanted.length > 0 && !runtimePreparation) throw failure('COMFY_RUNTIME_PREPARATION_UNAVAILABLE');
    // They run side by side. If one fails, the whole preparation fails before a record is written.
    const prepared = await Promise.all(wanted.map((each) => runtimePreparation!.prepare(each)));
    // One answer goes under the singular key, several go under the plural one. With none there is
    // no key at all, so the spread into a reused record below keeps the runtime that was stored
    // earlier.
    const runtimes = {
      ...(prepared.length === 1 && { runtimePreparation: prepared[0] }),
      ...(prepared.length > 1 && { runtimePreparations: prepared }),
    };
    const objectInfo = request.resolveObjectInfo
      ? await request.resolveObjectInfo(prepared)
      : request.objectInfo;
    // Worked out before the earlier record is looked at, because the same files can get another
    // route once ComfyUI lists other nodes.
    const route = routeFor(found, { objectInfo });

    const before = await repository.get(found.packageName);
    const isSame =
      before?.fingerprint === found.fingerprint && before.route === route.route && before.status === PREPARED;
    // The workflow may have been deleted since, so the record alone isn't enough: without the
    // workflow, everything below runs again.
    if (isSame && (await workflowOf(before))) {
      // It may lie elsewhere by now, as when the models were moved to another disk.
      const { packageRoot } = found;
      const record = { ...before, packageRoot, ...runtimes };
      // Written only when a runtime or the folder is new. The mark 'reused' goes to the caller and
      // not into the file.
      if (prepared.length > 0 || before.packageRoot !== packageRoot) await repository.put(record);
      return { ...record, reused: true };
    }

    const record = recordOf(found, route, operationsOf(request.operations), now(), runtimes);
    // The only graph there is makes a picture. A diffusers package of another kind falls through
    // to the end, where it gets the reason 'route_unavailable', since its route carries none.
    if (route.route === 'comfy-diffusers' && found.kind === 'image') {
      const graph = buildDiffusersImageWorkflow(found.packageName);
      // Has to come before persist: it throws when the graph doesn't fit, and then no workflow has
      // been imported.
      const issues = usableIssues(graph, objectInfo, 'model_workflow_schema_mismatch');
      const workflow = await persist(found.packageName, graph, found.fingerprint);
      // Whatever issue is left here is an open choice, such as a model_path whose list is still
      // empty. One of them is enough to make this false.
      const dynamicChoicesVerified = issues.length === 0;
      const made = { status: PREPARED, ...workflow, issues, dynamicChoicesVerified, runtimeStarted: false };
      return repository.put({ ...record, ...made });
    }
    const reason =
      route.route === 'comfy-checkpoint'
        ? 'checkpoint_workflow_not_implemented'
        : (route.reason ?? 'route_unavailable');
    // Independent routes bring their own plan. For the others it is made here, with the same
    // reason that goes into the record.
    const plan = route.dependencyPlan ?? dependencyPlan(found, reason);
    const open = { reason, status: 'needs-dependency', dependencyPlan: plan, runtimeStarted: false };
    return repository.put({ ...record, ...open });
  }

  // Goes only by the list of nodes that the remote ComfyUI gave and reads no file on this machine.
  // It ends in a stored record whether the model was found or not; only a graph that doesn't fit,
  // or a failing import or write, is thrown.
  async function prepareForRemote(request: RemoteRequest): Promise<ModelTaskPreparation> {
    const { serviceId, packageName, kind = 'image', remoteObjectInfo } = request;
    // The prefix keeps a remote model apart from a local package of the same name. Model 'base' on
    // service 'studio' is stored as 'remote::studio::base', and preflight and remove have to be
    // given that whole name.
    const record = {
      schema: SCHEMA,
      packageName: `remote::${serviceId}::${packageName}`,
      sourcePackageName: packageName,
      kind,
      shape: 'remote-inventory',
      route: 'comfy-remote',
      target: { mode: 'remote-comfyui', serviceId },
      operations: operationsOf(request.operations),
      preparedAt: now(),
      provider: 'comfyui-remote',
    };
    const needs = (reason: string, more: JsonObject) =>
      repository.put({ ...record, status: 'needs-dependency', reason, ...more, runtimeStarted: false });
    const plan = (more: JsonObject) => ({ runtime: 'remote-comfyui', serviceId, ...more });

    const binding = findRemoteBinding(remoteObjectInfo, packageName, kind);
    if (!binding) {
      const dependencyPlan = plan({ note: '远端准备只使用远端可见模型名，不写本机路径。' });
      // A list with nodes but without the model means that it must be installed there. No nodes at
      // all means that the list was never read, so nothing can be said about the model.
      return Object.keys(objectOf(remoteObjectInfo)).length > 0
        ? needs('remote_model_not_installed', {
            action: `远端服务未列出 ${packageName}。本机路径不能被远端读取；请先在远端安装该模型，或经授权上传通道送达后再准备。`,
            dependencyPlan,
          })
        : needs('remote_inventory_unavailable', {
            action: '先连接远端服务并读取 object_info 作为 inventory 后再准备。',
            dependencyPlan,
          });
    }
    // The model can be seen, but through a loader for which there is no graph. The loader is kept
    // in the record, so that it shows what a template would have to use.
    if (binding.class !== 'DiffusersLoader') {
      const note = '远端已可见该模型，但本模块尚无该 kind 的工作流模板，需按远端 schema 补齐模板。';
      const dependencyPlan = plan({ loader: binding, note });
      return needs('remote_loader_binding_not_implemented', { dependencyPlan, loader: binding });
    }
    // Takes the name as the remote lists it, which can have a folder in front that the caller
    // didn't give.
    const graph = buildDiffusersImageWorkflow(binding.value);
    const issues = usableIssues(graph, remoteObjectInfo, 'remote_workflow_schema_mismatch');
    // There are no files to take a fingerprint from, so the hash of the listed name serves for the
    // second file name.
    const workflow = await persist(`${serviceId}-${packageName}`, graph, sha256(binding.value));
    // The choice counts as verified because the name was itself taken from the remote's list.
    const checked = { dynamicChoicesVerified: true, inventoryChecked: true, runtimeStarted: false };
    return repository.put({ ...record, status: PREPARED, ...workflow, loader: binding, issues, ...checked });
  }

  // Compares a stored record with what is there now and changes nothing. The first obstacle
  // decides the answer: no record, changed files, a preparation that is still open, a missing
  // workflow.
  async function preflight({ packageName }: OnePackage): Promise<JsonObject> {
    const record = await repository.get(packageName);
    if (!record) return { status: 'not-prepared', packageName };
    const { route, reason, dependencyPlan: plan, workflowId, sourcePackageName, target, action } = record;
    const isRemote = route === 'comfy-remote';
    const head = { packageName, route };
    // The order matters: a remote record has no packageRoot, so the folder is inspected only for
    // local ones.
    if (
      !isRemote &&
      (await inspectPackage(record.packageRoot, voicePacks?.())).fingerprint !== record.fingerprint
    ) {
      return { status: 'stale', ...head, reason: 'package_files_changed' };
    }
    const remote = isRemote
      ? { sourcePackageName, target, reason, action, dependencyPlan: plan, runtimeStarted: false }
      : {};
    if (record.status !== PREPARED) {
      const open = { reason, dependencyPlan: plan, runtimeStarted: false };
      return withoutAbsent({ status: record.status, ...head, ...open, ...remote });
    }
    const workflow = await workflowOf(record);
    if (!workflow) return withoutAbsent({ status: 'missing-workflow', ...head, workflowId, ...remote });
    const { issues, dynamicChoicesVerified } = record;
    // No ComfyUI is asked here. The issues and the verified mark date from the preparation, and
    // liveSchemaChecked says so by being false.
    return withoutAbsent({
      status: PREPARED,
      ...head,
      workflowId,
      sourceSha256: workflow.source_sha256,
      ...(isRemote
        ? { ...remote, inventoryChecked: record.inventoryChecked === true }
        : { issues, dynamicChoicesVerified, runtimeStarted: false }),
      liveSchemaChecked: false,
    });
  }

  return Object.freeze({
    prepare,
    prepareForRemote,
    preflight,
    // Throws at once when there is no preparer, not through a rejected promise: a bare .catch on
    // the result wouldn't see it.
    prepareRuntime: (request: object) => {
      if (!runtimePreparation) throw failure('COMFY_RUNTIME_PREPARATION_UNAVAILABLE');
      return runtimePreparation.prepare(request);
    },
    list: () => repository.list(),
    detail: (packageName: string) => repository.get(packageName),
    remove: (packageName: string) => repository.remove(packageName),
  });
}

/** A choice that can't be judged yet is told; any other issue means that the workflow doesn't fit. */
function usableIssues(graph: ComfyPromptGraph, schema: unknown, code: string): SchemaIssue[] {
  const issues = validateWorkflowSchema(graph, schema);
  // The issues travel on the error, so that a caller can tell which node and input didn't fit. An
  // empty list for model_path passes; a filled list without the package ends here, as does a
  // missing schema.
  if (issues.some((issue) => issue.code !== OPEN_CHOICE)) throw Object.assign(failure(code), { issues });
  return issues;
}

/**
 * The part that local records share, whichever way they end. The route's plan is left out on
 * purpose of the status: prepare adds plan, status and workflow afterwards, and its keys win over
 * these.
 */
function recordOf(
  found: PackageInspection,
  { route, reason, loader, pipeline }: PackageRoute,
  operations: unknown,
  preparedAt: number,
  runtimes: JsonObject,
): ModelTaskPreparation {
  const { packageName, packageRoot, shape, kind, fingerprint, sizeBytes } = found;
  return withoutAbsent({
    schema: SCHEMA,
    packageName,
    packageRoot,
    shape,
    kind,
    fingerprint,
    sizeBytes,
    route,
    reason,
    loader,
    pipeline,
    operations,
    preparedAt,
    provider: 'comfyui-frozen',
    ...runtimes,
  }) as ModelTaskPreparation;
}
