// What can be told of the hardware and the ComfyUI on which a model product would run. It reads, and asks a ComfyUI that
// runs already; it starts nothing and loads no model.

import { realpath, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { failureOf } from '../../config/contracts/failure.ts';
import { isObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';
import { type AcceleratorInspection, inspectComfyPythonAccelerator } from './accelerator-probe.ts';
import { COMFY_MANAGED_PORT, type ComfyAccelerator, type ComfyHealth } from './comfy-access.ts';
import { comfyCore, embeddedPython } from './comfy-folders.ts';
import { probeComfy, requestJson } from './comfy-health.ts';
import { resolveComfySpec } from './comfy-spec.ts';
import {
  inspectManagedRootStorage,
  readManagedComfyVersion,
  runPowerShell,
  type StorageInspection,
  UNKNOWN_STORAGE,
} from './installation-facts.ts';

export interface ProductFile {
  artifactId: string;
  role: string;
  /** Empty when no one file matched. */
  path: string;
}

export interface EvidenceInput {
  managedRoot?: string;
  connection: { inferenceServiceMode?: string; localComfyUrl?: string };
  launchArgs?: string;
  files: readonly ProductFile[];
  /** The classes of the loaders that the product needs. */
  loaders?: readonly string[];
}

export interface EvidenceCollaborators {
  healthProbe?: typeof probeComfy;
  acceleratorProbe?: typeof inspectComfyPythonAccelerator;
  storageProbe?: (path: string) => Promise<StorageInspection>;
  nodeLookup?(name: string): Promise<unknown>;
  /** The program behind ComfyUI's port; only Windows tells. */
  listenerProgram?(): Promise<string | undefined>;
}

/**
 * `resolved` is false when the path is empty or can't be followed; the path then stays as it was
 * given. `sizeBytes` is missing when the size can't be read.
 */
export type StorageRow = ProductFile & StorageInspection & { resolved: boolean; sizeBytes?: number };

/**
 * Both sources have a `backend` of their own type, so it is taken out of each and declared again
 * as either of them.
 */
export interface ModelRuntimeEvidence
  extends Partial<Omit<ComfyAccelerator, 'backend'>>,
    Partial<Omit<AcceleratorInspection, 'backend'>> {
  backend: ComfyAccelerator['backend'] | AcceleratorInspection['backend'];
  python: string;
  /**
   * The running service's version, replaced by the installation's once that was inspected, and by
   * the service's again when both are bound.
   */
  comfyVersion: string;
  storage: StorageRow[];
  /** Whether each one is known to the running ComfyUI. */
  loaders: Record<string, boolean>;
  /**
   * An answer carries at most one, since adding one also ends the inspection.
   */
  issues: string[];
  /** The running ComfyUI is surely this installation. */
  bound: boolean;
  /** The installation's Python was asked. */
  configurationChecked: boolean;
  /**
   * Something answers as ComfyUI at the address. Whether it is this installation is told by
   * `bound` alone.
   */
  runtimeReady: boolean;
  executionBackend?: string;
  attentionBackend?: string;
  strategyVerified?: true;
  strategy?: string;
}

const MAX_ISSUE = 300;
/**
 * Each name costs a request of its own.
 */
const MAX_LOADERS = 32;

const ISSUES = {
  remote: '当前选择的是远程或原生适配服务，不能用本机 Comfy Python 代替其硬件证据。',
  notManaged: '所选服务尚无可核对的受管 Python 归属，保留服务自身的元数据。',
  notRunning: '所选 Python 已离线核验；Comfy 服务未运行，服务层结论单列未知。',
  otherProcess: '所选 Python 已离线核验，但运行服务的进程、设备或版本未匹配；不冒充同一环境。',
};
const UNVERIFIED_STRATEGY = '沿原 Comfy 策略，无新增覆盖；原启动配置尚未核实，本次未加载模型或应用调优。';

/** Never fails: what goes wrong is one of the issues. */
export async function inspectModelProductRuntime(
  { managedRoot = '', connection, launchArgs = '', files, loaders = [] }: EvidenceInput,
  {
    healthProbe = probeComfy,
    acceleratorProbe = inspectComfyPythonAccelerator,
    storageProbe = inspectManagedRootStorage,
    nodeLookup = (name) => requestJson(COMFY_MANAGED_PORT, `/object_info/${encodeURIComponent(name)}`),
    listenerProgram = managedListenerProgram,
  }: EvidenceCollaborators = {},
): Promise<ModelRuntimeEvidence> {
  // Filled step by step, later facts over earlier ones. The files are examined first, so their
  // rows are in the answer whichever way it ends.
  const evidence: ModelRuntimeEvidence = {
    backend: 'unknown',
    device: '',
    architecture: '',
    python: '',
    torch: '',
    comfyVersion: '',
    packages: {},
    kitchen: {},
    storage: await storageRows(files, storageProbe),
    loaders: {},
    issues: [],
    bound: false,
    configurationChecked: false,
    runtimeReady: false,
  };
  // Copies the evidence as it stands at the call, so everything learned has to be assigned before.
  const withIssue = (issue: string) => ({ ...evidence, issues: [...evidence.issues, issue] });
  if (connection.inferenceServiceMode !== 'local-comfyui') return withIssue(ISSUES.remote);
  const port = loopbackPort(connection.localComfyUrl);
  if (port === undefined) return evidence;
  const live = await healthProbe(port);
  evidence.runtimeReady = live.ready;
  if (live.ready) {
    Object.assign(evidence, live.accelerator, {
      torch: live.accelerator.pytorchVersion ?? '',
      comfyVersion: live.version,
    });
  }
  // The lookups of the listener and of the loaders ask the managed port by default, so for another
  // port nothing below would hold. What the service told of itself is kept.
  if (port !== COMFY_MANAGED_PORT || !managedRoot) return withIssue(ISSUES.notManaged);

  try {
    // Links are followed here because the listener's program is compared by its real path later. A
    // missing Python throws, and becomes the issue.
    const python = await realpath(embeddedPython(managedRoot));
    const inspection = await acceleratorProbe(python, undefined, {
      metadata: true,
      comfyRoot: comfyCore(managedRoot),
      launchArgs,
    });
    // From here on device, backend and torch are those of the installation, no longer those that
    // the service told.
    Object.assign(evidence, inspection, {
      python,
      configurationChecked: true,
      comfyVersion: readManagedComfyVersion(managedRoot),
    });
    Object.assign(evidence, await launchStrategy(managedRoot, launchArgs, inspection, live.ready));
    // The backend that the launch settings choose goes before the detected one: a start forced
    // onto the processor has to be compared as such.
    const selected = evidence.executionBackend ?? inspection.backend;
    // The listener is asked for only when the service is ready. As a constant built on
    // `live.ready`, this also narrows the type of `live` below.
    const isOurs = live.ready && (await isSamePath(await listenerProgram(), python));
    if (isOurs && isCompatible(live, selected, inspection)) {
      evidence.bound = true;
      evidence.comfyVersion = live.version;
      // Asked only once the service is known to be this installation; otherwise the answers would
      // tell of another one's nodes.
      evidence.loaders = await registeredLoaders(loaders, nodeLookup);
      return evidence;
    }
    return withIssue(live.ready ? ISSUES.otherProcess : ISSUES.notRunning);
  } catch (error) {
    // What was assigned before the failure stays in the evidence, beside this text.
    const text = error instanceof Error ? error.message : failureOf(error).code;
    return withIssue(text.slice(0, MAX_ISSUE));
  }
}

async function storageRows(
  files: readonly ProductFile[],
  storageProbe: (path: string) => Promise<StorageInspection>,
): Promise<StorageRow[]> {
  // Holds promises, not results: files of one folder are examined at the same time, and the second
  // has to find the probe that the first began. Nothing may be awaited between looking up and
  // storing.
  const probed = new Map<string, Promise<StorageInspection>>();
  const rowOf = async ({ artifactId, role, path }: ProductFile): Promise<StorageRow> => {
    const found = path ? await realpath(path).catch(() => undefined) : undefined;
    if (found === undefined) return { ...UNKNOWN_STORAGE, artifactId, role, path, resolved: false };
    // The folder of the real path, so a linked file counts where it truly lies.
    const folder = dirname(found);
    const storage = probed.get(folder) ?? storageProbe(found);
    probed.set(folder, storage);
    const size = await stat(found).then(
      (file) => file.size,
      () => undefined,
    );
    // The storage is spread first, so that the row's own fields win. A size of 0 is kept, and only
    // an unreadable one is left out.
    return {
      ...(await storage),
      artifactId,
      role,
      path: found,
      resolved: true,
      ...(Number.isSafeInteger(size) && { sizeBytes: size }),
    };
  };
  return Promise.all(files.map(rowOf));
}

/** Of a plain address of this machine. */
function loopbackPort(address: unknown): number | undefined {
  const url = URL.parse(textOf(address));
  const isPlain =
    url?.protocol === 'http:' &&
    isLoopbackHost(url.hostname) &&
    `${url.username}${url.password}${url.search}${url.hash}` === '' &&
    url.pathname === '/';
  return isPlain ? Number(url.port || 80) : undefined;
}

async function launchStrategy(
  managedRoot: string,
  launchArgs: string,
  inspection: AcceleratorInspection,
  isRunning: boolean,
): Promise<Partial<ModelRuntimeEvidence>> {
  // The inspection at hand is passed as the probe, so it must have been made before. If no spec
  // can be resolved, only the unverified text is told, and the other strategy fields stay unset.
  const spec = await resolveComfySpec(managedRoot, process.pid, launchArgs, () => inspection).catch(
    () => undefined,
  );
  if (!spec) return { strategy: UNVERIFIED_STRATEGY };
  const { args = [], env = {} } = spec;
  const { FABRIO_COMFY_ACCELERATOR: accelerator, FABRIO_COMFY_MEMORY_STRATEGY: memory } = env;
  // Sage counts only without `--use-ck-attention`: with both flags the answer is `comfy-kitchen`.
  // Likewise `--force-fp16` goes before `--force-fp32`.
  const attention = args.includes('--use-sage-attention') ? 'sage' : 'default';
  const precision = args.includes('--force-fp16')
    ? '用户显式 FP16'
    : args.includes('--force-fp32')
      ? '用户显式 FP32'
      : '由原 Comfy 根据权重和设备自动选精度';
  // The text says whether a service runs, so that settings merely chosen don't read as settings
  // carried out.
  const binding = isRunning ? '服务绑定另行核对；未加载本模型。' : '服务未运行，未宣称已执行精度或内存调整。';
  return {
    executionBackend: accelerator,
    attentionBackend: args.includes('--use-ck-attention') ? 'comfy-kitchen' : attention,
    strategyVerified: true,
    strategy: `所选启动配置：设备 ${accelerator}；${precision}；内存 ${memory}。沿原默认/用户策略，无新增覆盖。${binding}`,
  };
}

function isCompatible(
  { accelerator }: ComfyHealth & { ready: true },
  selected: string,
  inspection: AcceleratorInspection,
): boolean {
  // The torch version has to be the same text, while the service's device name need only contain
  // the inspected one. For the processor the device isn't compared.
  return (
    accelerator.backend === selected &&
    accelerator.pytorchVersion === inspection.torch &&
    (selected === 'cpu' || (accelerator.device ?? '').includes(inspection.device))
  );
}

async function isSamePath(program: string | undefined, python: string): Promise<boolean> {
  const found = program ? await realpath(program).catch(() => undefined) : undefined;
  // An unknown program is undefined and equals no path, so where the listener can't be told
  // nothing is bound. Case is ignored, as Windows does in paths.
  return found?.toLowerCase() === python.toLowerCase();
}

/** A name that the service doesn't answer for stays unknown. */
async function registeredLoaders(
  names: readonly string[],
  lookup: (name: string) => Promise<unknown>,
): Promise<Record<string, boolean>> {
  // Doubles go before the cut: 40 names with 10 repeated are 30 requests, and none is lost.
  const asked = [...new Set(names)].slice(0, MAX_LOADERS).map(async (name) => {
    const answer = await lookup(name).catch(() => undefined);
    // The empty list vanishes in `flat`, so the name is missing from the record. False is told
    // only when an answer came without an input for that node.
    if (answer === undefined) return [];
    return [[name, isObject(objectOf(objectOf(answer)[name]).input)]] as const;
  });
  return Object.fromEntries((await Promise.all(asked)).flat());
}

async function managedListenerProgram(): Promise<string | undefined> {
  if (process.platform !== 'win32') return undefined;
  // Exactly one process must own the port, or the script ends without a path. `-Unique` counts a
  // process that listens on several addresses once. UTF-8 keeps folder names in other scripts
  // readable.
  const answer = await runPowerShell(`
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$owners = @(Get-NetTCPConnection -State Listen -LocalPort ${COMFY_MANAGED_PORT} |
  Select-Object -ExpandProperty OwningProcess -Unique)
if ($owners.Count -ne 1) { exit 1 }
@{ path = (Get-Process -Id $owners[0]).Path } | ConvertTo-Json -Compress`);
  return textOf(answer?.path) || undefined;
}
