// By which a list finds the runs that were to make a model usable, without reading any. Whatever is not quite so names none.
import { type ModelNodeFailure, validModelNodeFailure } from '../comfy/model-node-failure.ts';
import {
  isBoolean,
  isLabelUpTo,
  isObject,
  type JsonObject,
  parsedJson,
  withoutAbsent,
} from '../json-values.ts';
import type { AgentControllerRun } from './controller-runs.ts';

export interface ModelAdaptationIdentity {
  readonly projectId: string;
  readonly modelId: string;
  readonly kind?: 'image' | 'video' | 'audio' | '3d';
  readonly providerId?: string;
  readonly workflowId?: string;
  readonly agentProvider: string;
  readonly agentModel: string;
  readonly identityFingerprint: string;
  readonly productId?: string;
  readonly forceRepair?: boolean;
  readonly nodeFailure?: ModelNodeFailure;
  readonly environmentCheck?: true;
}

/** How models were set up before a repair. */
export interface RepairCheckpoint {
  readonly historyRef: string;
  readonly revision: number;
  readonly sourceDigest: string;
}

/** As its run has it in full. */
export interface ModelRepairIdentity extends ModelAdaptationIdentity {
  /** The weight that a repair must keep. */
  readonly repairPrimary?: { readonly artifactId: string; readonly modelIds: readonly string[] };
  /** Shared by all attempts at one repair. */
  readonly dedupeKey?: string;
  readonly repairRunIds?: readonly string[];
  readonly repairCheckpoint?: RepairCheckpoint;
}

export const adaptationContext = (identity: ModelRepairIdentity): string => HEAD + JSON.stringify(identity);

/** All that a run says of itself; nothing for another kind of run. */
export function modelRepairIdentity(run: AgentControllerRun): ModelRepairIdentity | undefined {
  const known = modelAdaptationIdentity(run);
  if (!known) return undefined;
  return parsedJson(run.executionContext!.split('\n', 2)[1]!) as ModelRepairIdentity;
}

/** With which the context of such a run begins; its identity is the line below. */
export const MODEL_ADAPTATION_CONTEXT_MARKER = '[FABRIO_MODEL_ADAPTATION_V1]';
export const ADAPTATION_RUN_PREFIX = 'adapt_';
const HEAD = `${MODEL_ADAPTATION_CONTEXT_MARKER}\n`;
const MAX_LENGTHS = {
  projectId: 240,
  modelId: 240,
  kind: 240,
  providerId: 64,
  workflowId: 240,
  agentProvider: 64,
  agentModel: 240,
  identityFingerprint: 240,
  productId: 240,
} as const;
const REQUIRED = ['projectId', 'modelId', 'agentProvider', 'agentModel', 'identityFingerprint'] as const;
const KINDS: readonly unknown[] = ['image', 'video', 'audio', '3d'];

export function modelAdaptationIdentity({
  executionContext,
  projectId,
}: AgentControllerRun): ModelAdaptationIdentity | undefined {
  if (typeof executionContext !== 'string' || !executionContext.startsWith(HEAD)) return undefined;
  const [line = ''] = executionContext.slice(HEAD.length).split('\n', 1);
  return boundedAdaptationIdentity(parsedJson(line), projectId);
}

export function boundedAdaptationIdentity(
  given: unknown,
  projectId: string,
): ModelAdaptationIdentity | undefined {
  if (!isObject(given) || given.projectId !== projectId) return undefined;
  const { kind, productId, forceRepair, nodeFailure, environmentCheck } = given;
  const texts = Object.entries(MAX_LENGTHS).map(([name, most]) => [name, given[name], most] as const);
  const isSound =
    REQUIRED.every((name) => given[name] !== undefined) &&
    texts.every(([, text, most]) => text === undefined || isLabelUpTo(text, most)) &&
    (kind === undefined || KINDS.includes(kind)) &&
    (productId === undefined || productId === given.modelId) &&
    (forceRepair === undefined || isBoolean(forceRepair)) &&
    (nodeFailure === undefined || validModelNodeFailure(nodeFailure)) &&
    (environmentCheck === undefined || isEnvironmentCheck(given));
  if (!isSound) return undefined;
  const isRepair = productId !== undefined || nodeFailure !== undefined;
  return withoutAbsent({
    ...Object.fromEntries(texts.map(([name, text]) => [name, text])),
    forceRepair: isRepair ? forceRepair === true : undefined,
    nodeFailure,
    environmentCheck,
  }) as unknown as ModelAdaptationIdentity;
}

const isEnvironmentCheck = ({ environmentCheck, kind, forceRepair, nodeFailure }: JsonObject): boolean =>
  environmentCheck === true && kind === 'audio' && forceRepair !== true && nodeFailure === undefined;
