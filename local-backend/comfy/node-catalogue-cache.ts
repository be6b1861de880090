// A copy of what ComfyUI last told about its nodes, for those who want to know without starting it.
import { join } from 'node:path';
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../config/contracts/json-values.ts';
import { atomicFile, readJson } from '../files/atomic-file.ts';
import { signedJson, writtenHere } from '../files/written-here.ts';
import type { RuntimeState } from '../runtime/runtime-state-store.ts';

/** Tells the ComfyUI that runs now from every other one. Its members are compared as text: their order counts. */
export interface RuntimeSchemaIdentity {
  ownership?: string;
  pid?: number | null;
  generation?: number;
  port?: number;
  profileId?: string;
  manifestSha256?: string;
  managedRoot?: string;
}

export interface ComfySchemaRecord {
  schemaVersion: 1;
  origin: string;
  /** In milliseconds since 1970. */
  capturedAt: number;
  nodeCount: number;
  runtimeIdentity?: RuntimeSchemaIdentity;
}

export interface ComfySchemaCache extends ComfySchemaRecord {
  /** By the name of the node's class. */
  objectInfo: JsonObject;
}

export interface SchemaCapture {
  projectRoot: string;
  origin: string;
  runtimeIdentity?: RuntimeSchemaIdentity;
  getRuntimeIdentity?(): RuntimeSchemaIdentity | undefined;
  fetch?: typeof fetch;
  now?(): number;
  timeoutMs?: number;
}

const LOCAL_ORIGIN = /^http:\/\/127\.0\.0\.1:\d+$/;
const CAPTURE_MS = 60_000;

const NAME = 'nodes of ComfyUI';

export function schemaCacheFile(dataRoot: string): string {
  return join(dataRoot, '.quillion', 'comfy-object-info.json');
}

/** Nothing for one that isn't ready. */
export function runtimeSchemaIdentity(state: RuntimeState | undefined): RuntimeSchemaIdentity | undefined {
  if (state?.status !== 'ready') return undefined;
  const { ownership, pid = null, generation, port, providers } = state;
  const profile = objectOf(providers?.runtimeProfile);
  return {
    ownership,
    pid,
    generation,
    port,
    ...(isObject(providers?.runtimeProfile) && {
      profileId: textOf(profile.id),
      manifestSha256: textOf(profile.manifestSha256),
      managedRoot: join(textOf(profile.coreRoot), '..'),
    }),
  };
}

/** Asks a ComfyUI that runs already, and answers what was kept, without the nodes. */
export async function captureComfySchema({
  projectRoot,
  origin,
  runtimeIdentity,
  getRuntimeIdentity = () => runtimeIdentity,
  fetch: send = fetch,
  now = Date.now,
  timeoutMs = CAPTURE_MS,
}: SchemaCapture): Promise<ComfySchemaRecord> {
  if (!LOCAL_ORIGIN.test(origin)) throw new Error('COMFY_ORIGIN_LOOPBACK_REQUIRED');
  const identity = getRuntimeIdentity();
  const answer = await send(`${origin}/object_info`, { signal: AbortSignal.timeout(timeoutMs) });
  if (!answer.ok) throw new Error(`comfy_object_info_${answer.status}`);
  const objectInfo = await answer.json().catch(() => undefined);
  const nodeCount = Object.keys(objectOf(objectInfo)).length;
  if (nodeCount === 0) throw new Error('comfy_object_info_invalid');
  if (JSON.stringify(getRuntimeIdentity()) !== JSON.stringify(identity)) {
    throw new Error('COMFY_SCHEMA_RUNTIME_CHANGED');
  }
  const record = { schemaVersion: 1 as const, origin, capturedAt: now(), nodeCount };
  const known = identity && { runtimeIdentity: identity };
  await atomicFile(schemaCacheFile(projectRoot), signedJson(NAME, { ...record, objectInfo, ...known }));
  return { ...record, ...known };
}

/** Nothing unless the copy is of the origin and the runtime that are asked for. */
export async function readComfySchemaCache(
  projectRoot: string,
  { origin, runtimeIdentity }: { origin?: string; runtimeIdentity?: RuntimeSchemaIdentity } = {},
): Promise<ComfySchemaCache | undefined> {
  const stored = objectOf(writtenHere(NAME, await readJson(schemaCacheFile(projectRoot), undefined)));
  const { objectInfo, capturedAt, nodeCount } = stored;
  if (!isObject(objectInfo) || (origin !== undefined && stored.origin !== origin)) return undefined;
  const identity = isObject(stored.runtimeIdentity) ? stored.runtimeIdentity : undefined;
  const isOfRuntime = Object.entries(runtimeIdentity ?? {}).every(
    ([name, value]) => identity?.[name] === value,
  );
  if (runtimeIdentity && (!identity || !isOfRuntime)) return undefined;
  return {
    schemaVersion: 1,
    origin: textOf(stored.origin),
    capturedAt: isFiniteNumber(capturedAt) ? capturedAt : 0,
    nodeCount: (isFiniteNumber(nodeCount) && nodeCount) || Object.keys(objectInfo).length,
    objectInfo,
    ...(identity && { runtimeIdentity: identity }),
  };
}
