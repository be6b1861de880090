// The checks that every operation runs on ids and payloads from outside before it touches a project.
// A failure is an error whose message is the bare code.
import { failure } from './failure.ts';
import { hasControlCharacter, isObject, type JsonObject } from './json-values.ts';

export const PROJECT_ID = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,63}$/;
export const IDENTIFIER = /^[a-zA-Z0-9][a-zA-Z0-9:_-]{0,119}$/;
/** Of what an agent does: its turns, its steps and its runs. */
export const RUN_ID = /^[a-zA-Z0-9][a-zA-Z0-9:_-]{0,239}$/;
export const NODE_ID = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,119}$/;
/** Links are named after the nodes that they join: "a->b". */
export const EDGE_ID = /^[a-zA-Z0-9][a-zA-Z0-9:_>-]*$/;
export const isNodeId = (value: unknown): value is string => typeof value === 'string' && NODE_ID.test(value);
export const PLUGIN_ID = /^plugin:[a-z0-9][a-z0-9-]{1,80}$/i;
export const DEFAULT_PROJECT_ID = 'default';
/** Holds the canvases that belong to no project, and stands in no list of projects. */
export const UNGROUPED_PROJECT_ID = 'ungrouped';
export const MAX_ASSET_IMPORT_ITEMS = 100;

const MAX_IDENTIFIERS = 100;
export const MAX_VOICE_NAME_LENGTH = 80;

export function requirePayload(value: unknown): JsonObject {
  if (!isObject(value)) throw new Error('project_authority_payload_invalid');
  return value;
}

/** The project a payload names; without one, the fallback. */
export function projectIdFrom(value?: unknown, fallback: string = DEFAULT_PROJECT_ID): string {
  return requireProjectId((isObject(value) ? value.projectId : undefined) ?? fallback);
}

export function requireProjectId(value: unknown): string {
  if (typeof value !== 'string' || !PROJECT_ID.test(value)) throw new Error('project_id_invalid');
  return value;
}

export function requireProjectPayload(value: unknown): JsonObject {
  const payload = requirePayload(value);
  projectIdFrom(payload);
  return payload;
}

export function requireIdentifier(value: unknown, name: string, pattern: RegExp = IDENTIFIER): string {
  if (typeof value !== 'string' || !pattern.test(value)) throw new Error(`${name}_invalid`);
  return value;
}

export function requirePluginId(value: unknown): string {
  return requireIdentifier(value, 'plugin_id', PLUGIN_ID);
}

export function requireIdentifiers(
  value: unknown,
  name: string,
  minimum = 1,
  pattern: RegExp = IDENTIFIER,
): string[] {
  if (!Array.isArray(value) || value.length < minimum || value.length > MAX_IDENTIFIERS) {
    throw new Error(`${name}_invalid`);
  }
  const identifiers = Array.from(value, (entry) => requireIdentifier(entry, name, pattern));
  if (new Set(identifiers).size !== identifiers.length) throw new Error(`${name}_duplicate`);
  return identifiers;
}

/** For projects about to be created: existing ones open under any valid id. */
export function requireNewProjectId(value: unknown): string {
  const projectId = requireProjectId(value);
  if (isCanvasDirectoryName(projectId)) throw new Error('project_id_invalid');
  return projectId;
}

/** For canvases about to be created: existing ones open under any valid id. */
export function requireNewCanvasId(value: unknown): string {
  const canvasId = requireIdentifier(value, 'canvas_id');
  if (isCanvasDirectoryName(canvasId)) throw new Error('canvas_id_invalid');
  return canvasId;
}

export function voiceName(value: unknown): string {
  const name = typeof value === 'string' && !hasControlCharacter(value) ? value.trim() : '';
  if (name === '' || name.length > MAX_VOICE_NAME_LENGTH) {
    throw failure('voice_name_invalid');
  }
  return name;
}

export function assertAssetImportBatchCount(count: unknown): number {
  if (!Number.isInteger(count) || (count as number) < 1 || (count as number) > MAX_ASSET_IMPORT_ITEMS) {
    throw new Error('asset_import_batch_invalid');
  }
  return count as number;
}

// A canvas is stored as "canvases/<id>.json", and a default canvas has the project's id. "index.json" in that
// folder is the directory of canvases, which a canvas of this name would overwrite.
export function isCanvasDirectoryName(id: string): boolean {
  return id.toLowerCase() === 'index';
}
