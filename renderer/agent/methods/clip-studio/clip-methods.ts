import { failure } from '../../../../config/contracts/failure.ts';
import { isNonBlank, isObject, type JsonObject, listOf } from '../../../../config/contracts/json-values.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { CLIP_STUDIO_METHODS } from '../../../../config/contracts/plugins/clip-studio-methods.ts';
import { pluginStateHash } from '../../../plugins/editing/plugin-node-state.ts';
import { type AgentMethod, type MethodCall, withOwnParamsOnly } from '../agent-method.ts';
import { requireUnlocked } from '../canvas/canvas-write.ts';
import { type EditorHost, NO_EDITORS } from '../editor-calls.ts';
import { CLIP_PLUGIN, type ClipCard, clipCardIn, openClipCard, writeClipCard } from './clip-card.ts';
import { exportClipTimeline } from './clip-export.ts';
import { type EditOutcome, refusedBatch, runClipEditBatch } from './edit-batch.ts';
import { sourcesFor } from './edit-sources.ts';
import { createPreviewMethods, PREVIEW_SCHEMAS } from './preview-methods.ts';
import { prepareSilenceCuts } from './silence-cuts.ts';
import { allClips } from './timeline.ts';
import { stepTimelineHistory } from './timeline-history.ts';
import { operationName } from './timeline-operations.ts';
import {
  checkMediaObservations,
  clipMediaInputs,
  timelineDiagnostics,
  timelineView,
} from './timeline-reads.ts';

type ClipMethod = Pick<AgentMethod, 'execute' | 'preview'>;

function requireDone({ result }: EditOutcome): void {
  if (result.ok) return;
  const results = listOf(result.results).filter(isObject);
  const told = results.map(({ index, type, ok, detail }) => {
    const outcome = ok ? 'could be done, and was taken back' : detail;
    return `operations[${index}] ${type}: ${outcome}`;
  });
  const text = [...(told.length > 0 ? told : [result.note]), 'Nothing was changed.'].join('; ');
  throw failure('SURFACE_EDIT_REJECTED', { text });
}

async function edited({ document, state }: ClipCard, operations: unknown, call: MethodCall, isTrial = false) {
  const refused = refusedBatch(state, listOf(operations));
  if (refused) requireDone(refused);
  const given = listOf(operations).filter(isObject);
  const sources = await sourcesFor(given, document, call);
  // Nothing is listened to for a trial: it could take minutes.
  const prepared = isTrial ? given : await prepareSilenceCuts(state, given, sources, call);
  const identity = { appliedAt: Date.now(), seed: call.actionId.replaceAll(/\W/g, '_') };
  const outcome = runClipEditBatch(state, prepared, sources, identity);
  requireDone(outcome);
  return outcome;
}

async function observed(state: DezuDezuruTimeline, { backend, place }: MethodCall) {
  const inputs = clipMediaInputs(state);
  if (inputs.length === 0) return new Map();
  if (!backend.checkMediaReadability) {
    throw failure('MEDIA_AUTHORITY_UNAVAILABLE', {
      text: 'MEDIA_AUTHORITY_UNAVAILABLE: project.diagnostics requires byte-read authority',
    });
  }
  return checkMediaObservations(inputs, await backend.checkMediaReadability(inputs, place.projectId));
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
      const findings = timelineDiagnostics(state, await observed(state, call));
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
        const { result } = await edited(await openClipCard(params, call), operations, call, true);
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
  'project.export': {
    preview: async () => ({
      data: {
        status: 'validation_only',
        format: 'mp4',
        note: '执行时会把当前剪辑时间线渲染为 MP4，并作为项目视频资产回填画布。',
      },
    }),
    execute: exportClipTimeline,
  },
};

export function createClipMethods(editors: EditorHost = NO_EDITORS): readonly AgentMethod[] {
  const methods = { ...METHODS, ...createPreviewMethods(editors) };
  return CLIP_STUDIO_METHODS.map(({ name: method, description, mutates, inputSchema }) =>
    withOwnParamsOnly({
      pluginId: CLIP_PLUGIN,
      mutates,
      declaration: {
        method,
        description,
        inputSchema: PREVIEW_SCHEMAS[method] ?? (inputSchema as JsonObject),
      },
      async nodeOf({ surfaceNodeId }, { projectId, canvasId }, backend) {
        const opened = await backend.projectOpen?.({ projectId, canvasId });
        return opened && clipCardIn(opened.document, surfaceNodeId)?.id;
      },
      ...methods[method]!,
    }),
  );
}
