// Binds the inputs of a workflow that a cloud service runs to what a generation asks for. It holds public inputs only, never
// a key.
import { failure } from '../failure.ts';
import { hasControlCharacter, isFiniteNumber, isNonEmptyText, isObject, textOf } from '../json-values.ts';
import { type AudioControlCapabilities, validateAudioCapabilities } from '../models/audio-controls.ts';
import {
  type MediaControlCapabilities,
  type MediaControlKind,
  validateMediaCapabilities,
} from '../models/media-controls.ts';

export type CloudWorkflowProvider = 'runninghub' | 'liblib';
export type CloudWorkflowKind = MediaControlKind | 'audio';
export type CloudWorkflowValue = string | number | boolean;
export type ReferenceKind = 'image' | 'audio' | 'video';

/** What fills an input; "fixed" keeps the workflow's own value. */
export type CloudWorkflowSource = (typeof SOURCES)[number];

/**
 * One input of one node. The pair of nodeId and fieldName must be unique within a binding. The
 * fieldValue is the workflow's own value, which a request may replace depending on source.
 */
export interface CloudWorkflowField {
  nodeId: string;
  fieldName: string;
  fieldValue: CloudWorkflowValue;
  source: CloudWorkflowSource;
  classType?: string;
  referenceKind?: ReferenceKind;
  label?: string;
}

export interface CloudWorkflowConfig {
  version: 1;
  providerId: CloudWorkflowProvider;
  kind: CloudWorkflowKind;
  fields: CloudWorkflowField[];
  mode?: 'workflow' | 'app';
  /**
   * Required for liblib, as 32 hexadecimal digits; for runninghub it isn't looked at.
   */
  templateUuid?: string;
  capabilities?: MediaControlCapabilities | AudioControlCapabilities;
}

/**
 * An input bound to one of these must hold a number: isField refuses a string such as "512" there,
 * and the import leaves such an input fixed.
 */
export const NUMERIC_SOURCES = ['width', 'height', 'seed', 'steps', 'duration'] as const;
const SOURCES = ['prompt', 'negativePrompt', ...NUMERIC_SOURCES, 'resolution', 'reference', 'fixed'] as const;
export const REFERENCE_KINDS: readonly unknown[] = ['image', 'audio', 'video'];
export const MAX_FIELDS = 512;
const MAX_TEXT = 1_048_576;
const NAME = /^[\w.-]{1,120}$/;
/**
 * These match NAME, so they need a list of their own: on a plain object such keys reach inherited
 * members.
 */
const UNSAFE_NAMES = ['__proto__', 'constructor', 'prototype'];
/**
 * Matches anywhere in a name and in any case, so api_key and apiKey count, but so does max_tokens.
 */
const CREDENTIAL = /api.?key|access.?key|secret|authorization|token/i;

export const invalidWorkflow = () => new Error('CLOUD_WORKFLOW_CONFIGURATION_INVALID');

/** The same object, when it is a binding for this service and kind. */
export function validateCloudWorkflow(
  config: unknown,
  providerId: string,
  kind: string,
): CloudWorkflowConfig {
  if (!isObject(config) || !Array.isArray(config.fields)) throw invalidWorkflow();
  const { fields, mode, templateUuid, capabilities } = config;
  const isForRoute =
    config.version === 1 &&
    config.providerId === providerId &&
    config.kind === kind &&
    ['image', 'video', 'audio', '3d'].includes(kind) &&
    isProvider(providerId);
  // This runs before isField has looked at the entries, hence the optional chaining: a null entry
  // becomes "undefined:undefined" here and is refused below. Valid names hold no colon, so two
  // different pairs can't give the same string. If 3:width is listed twice, the set is smaller
  // than the list.
  const names = new Set(fields.map((field) => `${field?.nodeId}:${field?.fieldName}`));
  // The lower limit is needed because every() is true for an empty list.
  const areFieldsValid =
    fields.length >= 1 &&
    fields.length <= MAX_FIELDS &&
    fields.every(isField) &&
    names.size === fields.length;
  if (!isForRoute || !areFieldsValid || !fitsText(config)) throw invalidWorkflow();
  // Has a code of its own because an import leaves all texts fixed when it is unsure, and the user
  // then has to choose one.
  if (fields.filter(({ source }) => source === 'prompt').length !== 1) {
    throw failure('cloud_workflow_prompt_required');
  }
  if (mode !== undefined && mode !== 'workflow' && mode !== 'app') throw invalidWorkflow();
  const isLiblib = providerId === 'liblib';
  if (isLiblib && kind !== 'image' && kind !== 'video') throw invalidWorkflow();
  // The result is dropped: the config is returned as it was given. The cast of kind relies on the
  // list checked in isForRoute.
  if (capabilities !== undefined) workflowCapabilities(capabilities, kind as CloudWorkflowKind);
  if (isLiblib && !/^[a-f0-9]{32}$/i.test(textOf(templateUuid))) throw invalidWorkflow();
  return config as unknown as CloudWorkflowConfig;
}

export function workflowCapabilities(value: unknown, kind: CloudWorkflowKind) {
  return kind === 'audio' ? validateAudioCapabilities(value) : validateMediaCapabilities(value, kind);
}

export function isProvider(value: unknown): value is CloudWorkflowProvider {
  return value === 'runninghub' || value === 'liblib';
}

/**
 * Counts the characters of the JSON text, not its bytes. The value must be one that JSON can
 * represent; both callers have checked that it is an object.
 */
export function fitsText(value: unknown): boolean {
  return JSON.stringify(value).length <= MAX_TEXT;
}

export function isCredentialName(name: unknown): boolean {
  return CREDENTIAL.test(String(name));
}

/**
 * A reference must name a known kind, while for other sources referenceKind is ignored. Credential
 * names are refused here as well as dropped on import, since a binding needn't come from an
 * import.
 */
function isField(value: unknown): value is CloudWorkflowField {
  if (!isObject(value)) return false;
  const { nodeId, fieldName, fieldValue, source, classType, referenceKind } = value;
  return (
    isName(nodeId) &&
    isName(fieldName) &&
    !isCredentialName(fieldName) &&
    SOURCES.some((known) => known === source) &&
    (typeof fieldValue === 'string' || typeof fieldValue === 'boolean' || isFiniteNumber(fieldValue)) &&
    (typeof fieldValue === 'number' || !NUMERIC_SOURCES.some((name) => name === source)) &&
    (classType === undefined ||
      (isNonEmptyText(classType) && classType.length <= 160 && !hasControlCharacter(classType))) &&
    (source !== 'reference' || REFERENCE_KINDS.includes(referenceKind))
  );
}

const isName = (value: unknown) =>
  typeof value === 'string' && NAME.test(value) && !UNSAFE_NAMES.includes(value);
