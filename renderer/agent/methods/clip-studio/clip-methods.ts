// The agent cuts films on the timeline of a clip editor's card, whether its editor is open or not.
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonBlank, isObject, type JsonObject, listOf } from '../../../../config/contracts/json-values.ts';
import { CLIP_STUDIO_METHODS } from '../../../../config/contracts/plugins/clip-studio-methods.ts';
import { pluginStateHash } from '../../../plugins/editing/plugin-node-state.ts';
import { type AgentMethod, type MethodCall, withOwnParamsOnly } from '../agent-method.ts';
import { requireUnlocked } from '../canvas-write.ts';
import { CLIP_PLUGIN, type ClipCard, clipCardIn, openClipCard, writeClipCard } from './clip-card.ts';
import { exportClipTimeline } from './clip-export.ts';
import { type EditOutcome, refusedBatch, runClipEditBatch } from './edit-batch.ts';
import { sourcesFor, withSilences } from './edit-sources.ts';
import { allClips } from './timeline.ts';
import { stepTimelineHistory } from './timeline-history.ts';
import { operationName } from './timeline-operations.ts';
import { clipMediaInputs, timelineDiagnostics, timelineView, unreadableOf } from './timeline-reads.ts';

type ClipMethod = Pick<AgentMethod, 'execute' | 'preview'>;

function requireDone({ result }: EditOutcome): void {
  if (result.ok) return;
  const faults = listOf(result.results)
    .filter(isObject)
    .filter(({ ok }) => !ok)
    .map(({ index, type, detail }) => `operations[${index}] ${type}: ${detail}`);
  const text = [...(faults.length > 0 ? faults : [result.note]), 'Nothing was changed.'].join('; ');
  throw failure('SURFACE_EDIT_REJECTED', { text });
}

async function edited({ document, state }: ClipCard, operations: unknown, call: MethodCall) {
  const refused = refusedBatch(state, listOf(operations));
  if (refused) requireDone(refused);
  const given = listOf(operations).filter(isObject);
  const sources = await sourcesFor(given, document, call);
  const prepared = await withSilences(state, given, sources, call);
  const identity = { appliedAt: Date.now(), seed: call.actionId.replaceAll(/\W/g, '_') };
  const outcome = runClipEditBatch(state, prepared, sources, identity);
  requireDone(outcome);
  return outcome;
}

const METHODS: Readonly<Record<string, ClipMethod>> = {
  'project.get': {
    async execute(params, call) {
      const { state, nodeId } = await openClipCard(params, call);
      return { data: { surfaceNodeId: nodeId, ...timelineView(state, params) } };
    },
  },
  'project.diagnostics': {
    async execute(params, call) {
      const { state } = await openClipCard(params, call);
      const inputs = clipMediaInputs(state);
      const { projectId } = call.place;
      const seen = inputs.length > 0 && (await call.backend.checkMediaReadability?.(inputs, projectId));
      const findings = timelineDiagnostics(state, unreadableOf(seen));
      return { data: { ok: findings.length === 0, findings } };
    },
  },
  'project.edit': {
    async preview({ operations, ...params }, call) {
      const card = await openClipCard(params, call);
      requireUnlocked(card.document);
      const { state } = await edited(card, operations, call);
      const left = new Set(allClips(state!).map(({ clip }) => clip.id));
      const gone = allClips(card.state).filter(({ clip }) => !left.has(clip.id));
      return {
        data: { status: 'validation_only' },
        targets: gone.map(({ clip: { id, title } }) => ({ id: String(id), title: String(title || id) })),
        documentHash: await pluginStateHash(card.held),
      };
    },
    async execute({ description, operations, validateOnly, ...params }, call) {
      if (!isNonBlank(description)) {
        throw failure('INVALID_PARAMS', { text: 'project.edit description is required' });
      }
      if (validateOnly === true) {
        const { result } = await edited(await openClipCard(params, call), operations, call);
        return { data: { ...result, validateOnly, applied: 0, affectedClipIds: [] } };
      }
      return writeClipCard(params, call, async (card) => {
        const operationTypes = listOf(operations).filter(isObject).map(operationName);
        const audit = { method: 'project.edit', operationCount: operationTypes.length, operationTypes };
        return { ...(await edited(card, operations, call)), audit, summary: description.trim() };
      });
    },
  },
  'project.history': {
    execute: ({ action, steps, ...params }, call) =>
      writeClipCard(params, call, ({ state: given }) => {
        const direction = action === 'redo' ? 'redo' : 'undo';
        const { state, result } = stepTimelineHistory(given, direction, steps as number | undefined);
        const audit = { method: 'project.history', action: direction };
        const summary = direction === 'undo' ? '撤销剪辑更改' : '重做剪辑更改';
        return { result, audit, summary, ...(result.ok === true && { state }) };
      }),
  },
  'project.export': { execute: exportClipTimeline },
};

export const CLIP_METHODS: readonly AgentMethod[] = CLIP_STUDIO_METHODS.flatMap(
  ({ name: method, description, mutates, inputSchema }) => {
    if (!Object.hasOwn(METHODS, method)) return [];
    return withOwnParamsOnly({
      pluginId: CLIP_PLUGIN,
      mutates,
      declaration: { method, description, inputSchema: inputSchema as JsonObject },
      async nodeOf({ surfaceNodeId }, { projectId, canvasId }, backend) {
        const opened = await backend.projectOpen?.({ projectId, canvasId });
        return opened && clipCardIn(opened.document, surfaceNodeId)?.id;
      },
      ...METHODS[method]!,
    });
  },
);
