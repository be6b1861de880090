// What the panel beside the canvas lists: the tasks of a project, and what came of them.

import { type ComfyRunReceipt, isTerminalRun } from '../../../config/contracts/comfy/comfy-run.ts';
import { isFiniteNumber, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { ReadModelState } from '../../model/project/read-models.ts';

export interface GenerationEntry {
  taskId: string;
  status: string;
  /** Of its card, else what the task says of itself; empty when nobody has given it a name. */
  title: string;
  /** The card with the result, as long as the canvas shows it. */
  nodeId?: string;
  updatedAt: number;
}

export interface OutputAsset {
  assetId: string;
  label: string;
  kind: string;
  contentVersion?: number;
  available: boolean;
  /** Where it came from: made here, or brought in. */
  source: 'generated' | 'imported';
  width?: number;
  height?: number;
  duration?: number;
  sha256?: string;
  updatedAt: number;
}

export type OutputType = 'all' | 'image' | 'video' | 'audio';
export type OutputSource = 'all' | OutputAsset['source'];

const FILMS = ['video', 'clip', 'output'];
const SHOWN = ['image', 'audio', ...FILMS];

export const isFilm = ({ kind }: Pick<OutputAsset, 'kind'>): boolean => FILMS.includes(kind);

export const outputMatchesSource = ({ source }: Pick<OutputAsset, 'source'>, wanted: OutputSource): boolean =>
  wanted === 'all' || source === wanted;

export const outputMatchesType = ({ kind }: Pick<OutputAsset, 'kind'>, wanted: OutputType): boolean =>
  wanted === 'all' || (wanted === 'video' ? isFilm({ kind }) : kind === wanted);

/** A card says this of itself also when its picture was only brought in. */
const AT_REST: readonly unknown[] = ['idle', 'ready', 'completed'];

/**
 * The newest first. What a browser notes of a node under the node's own id is listed already, and a card with nothing under way is
 * no task.
 */
export function generationEntries(
  { byTaskId }: Pick<ReadModelState, 'byTaskId'>,
  titleOfNode: (nodeId: string) => string | undefined,
): GenerationEntry[] {
  return Object.entries(byTaskId)
    .filter(([taskId, { status, nodeId, lifecycle }]) => {
      const isAtRest = lifecycle === 'projection' && AT_REST.includes(status);
      return status !== 'idle' && nodeId !== taskId && !isAtRest;
    })
    .map(([taskId, task]) => {
      const nodeIds = [task.nodeId, task.sourceNodeId].map(textOf);
      const nodeId = nodeIds.find((id) => titleOfNode(id));
      return {
        taskId,
        status: textOf(task.status),
        title: (nodeId && titleOfNode(nodeId)) || ownTitle(task, [taskId, ...nodeIds]),
        ...(nodeId && { nodeId }),
        updatedAt: Number(task.updatedAt ?? task.createdAt) || 0,
      };
    })
    .sort((one, other) => other.updatedAt - one.updatedAt);
}

/** An id says nothing to anybody. */
const ownTitle = ({ title, label, prompt }: JsonObject, ids: readonly string[]): string =>
  [title, label, prompt].map(textOf).find((text) => text !== '' && !ids.includes(text)) ?? '';

/** Media alone, and none that was hidden or deleted. */
export function outputAssets({ byAssetId }: Pick<ReadModelState, 'byAssetId'>): OutputAsset[] {
  const numberOf = (value: unknown) => (isFiniteNumber(value) ? value : undefined);
  return Object.entries(byAssetId)
    .filter(([assetId, { kind, hidden, tombstoned }]) => {
      const isMedium = SHOWN.includes(textOf(kind)) && assetId.startsWith('asset:');
      return isMedium && hidden !== true && tombstoned !== true;
    })
    .map(([assetId, asset]) => ({
      assetId,
      label: textOf(asset.label) || textOf(asset.name),
      kind: textOf(asset.kind),
      contentVersion: numberOf(asset.contentVersion),
      available: asset.available !== false,
      source:
        asset.taskId || asset.generationTaskId || asset.generated
          ? ('generated' as const)
          : ('imported' as const),
      width: numberOf(asset.width),
      height: numberOf(asset.height),
      duration: numberOf(asset.duration),
      sha256: textOf(asset.sha256) || undefined,
      updatedAt: Number(asset.updatedAt ?? asset.createdAt) || 0,
    }))
    .sort((one, other) => other.updatedAt - one.updatedAt);
}

export interface RunningGroup {
  readonly executionId: string;
  /** The card on the canvas. */
  readonly groupId: string;
  readonly count: number;
}

/** Runs that were started together, as long as any of them is under way. */
export function runningGroups(runs: readonly ComfyRunReceipt[]): RunningGroup[] {
  const open = runs.filter((run) => run.executionGroupId && run.canvasGroupId && !isTerminalRun(run));
  return [...Map.groupBy(open, ({ executionGroupId }) => executionGroupId!)].map(([executionId, own]) => ({
    executionId,
    groupId: own[0]!.canvasGroupId!,
    count: own.length,
  }));
}
