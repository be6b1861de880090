// An agent puts a plug-in on the canvas, linked with the cards that it is to work with; the clip editor takes their media in.

import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { besideAllNodes, placeDerived } from '../../../../config/canvas-model/geometry/node-placement.ts';
import { findBuiltinPluginManifest } from '../../../../config/canvas-model/kinds/builtin-plugins.ts';
import type { CanvasDocument, Point } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import { isObject, isText, type JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  type PluginClipTrim,
  validPluginClipTrim,
} from '../../../../config/contracts/media/plugin-clip-trim.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import { type AgentMethod, invalidParam, type MethodCall } from '../agent-method.ts';
import { ownMethod } from '../method-rows.ts';
import { hashOf, openCanvas, requireUnlocked } from './canvas-write.ts';

interface PluginPlacement {
  pluginId: string;
  sourceNodeIds: string[];
  trim?: PluginClipTrim;
  position?: Point;
}

const PLUGIN_ID = /^[a-z0-9][a-z0-9-]{1,80}$/i;
const MAX_SOURCES = 20;
const SIZE = { width: 350, height: 400 };

export function checkPluginInstantiateParams(document: CanvasDocument, params: JsonObject): PluginPlacement {
  const { sourceNodeIds = [], position, trim } = params;
  const pluginId = String(params.pluginId ?? '').replace(/^plugin:/, '');
  if (!PLUGIN_ID.test(pluginId)) throw invalidParam('pluginId');
  const known = nodesById(document);
  const isNode = (id: unknown): id is string => isText(id) && known.has(id);
  if (!Array.isArray(sourceNodeIds) || sourceNodeIds.length > MAX_SOURCES || !sourceNodeIds.every(isNode)) {
    throw invalidParam('sourceNodeIds');
  }
  const place = isObject(position) ? { x: Number(position.x), y: Number(position.y) } : undefined;
  if (position !== undefined && !(place && Number.isFinite(place.x) && Number.isFinite(place.y))) {
    throw invalidParam('position');
  }
  const sources = [...new Set(sourceNodeIds)];
  const isTrim = pluginId === 'clip-studio' && validPluginClipTrim(trim, sources.length);
  if (trim !== undefined && !isTrim) throw invalidParam('trim');
  return {
    pluginId,
    sourceNodeIds: sources,
    ...(trim !== undefined && { trim: trim as PluginClipTrim }),
    ...(place && { position: place }),
  };
}

/** Beside what it works with. */
function freePlace(document: CanvasDocument, { pluginId, sourceNodeIds }: PluginPlacement): Point {
  const size = findBuiltinPluginManifest(pluginId)?.size ?? SIZE;
  const source = nodesById(document).get(sourceNodeIds.at(-1) ?? '');
  return source ? placeDerived(document, source, size) : besideAllNodes(document, size);
}

export async function instantiatePluginNode(params: JsonObject, call: MethodCall) {
  const { projectId, canvasId } = call.place;
  const { pluginInstantiate } = call.backend;
  const open = () => openCanvas(call);
  const answer = await onNewest(
    open,
    async ({ document, revision: expectedRevision }) => {
      requireUnlocked(document);
      const wanted = checkPluginInstantiateParams(document, params);
      const placement = { position: freePlace(document, wanted), ...wanted };
      const basis = { expectedRevision, expectedDocumentHash: await hashOf(document, call) };
      return pluginInstantiate({ projectId, canvasId, ...basis, ...placement });
    },
    call.signal,
  );
  if (!answer.ok) throw failure(failureOf(answer).code);
  return answer;
}

export const PLUGIN_NODE_METHODS: readonly AgentMethod[] = [
  ownMethod({
    method: 'plugin.instantiate',
    description:
      'Put a plug-in on the canvas as a card, linked with the cards that it works with. Sources for "clip-studio" go onto the timeline of the clip editor; trim {start, end} in seconds takes a part of one.',
    inputSchema: {
      type: 'object',
      properties: {
        pluginId: { type: 'string' },
        sourceNodeIds: { type: 'array', items: { type: 'string' }, maxItems: MAX_SOURCES },
        trim: {
          type: 'object',
          properties: { start: { type: 'number' }, end: { type: 'number' } },
          required: ['start', 'end'],
        },
        position: {
          type: 'object',
          properties: { x: { type: 'number' }, y: { type: 'number' } },
          required: ['x', 'y'],
        },
      },
      required: ['pluginId'],
      additionalProperties: false,
    },
    async preview(params, call) {
      const { document } = await openCanvas(call);
      requireUnlocked(document);
      const placement = checkPluginInstantiateParams(document, params);
      return {
        data: { status: 'validation_only', ...placement },
        documentHash: await hashOf(document, call),
      };
    },
    async execute(params, call) {
      const {
        document: _,
        canvasUpdate: __,
        ...answer
      }: JsonObject = { ...(await instantiatePluginNode(params, call)) };
      const { ledgerId, revision } = answer;
      const historyRef = `project-ledger:${ledgerId}`;
      const canonicalRevision = Number(revision);
      return { data: { ...answer, canonicalRevision, historyRef } };
    },
  }),
];
