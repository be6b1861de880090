// What of a project's data may leave this machine: what a person wrote or arranged, but no path, address, running state
// or secret.
import { isFiniteNumber, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import { isSecretName, isSecretText } from '../../../config/contracts/values/secret-texts.ts';

export const MAX_NESTING = 48;

/** What belongs to a run, a session or the state of this installation. */
const RUNTIME_KEY = wholeKey(
  `canonicalCanvasId checkpoint checkpoints controller controllerState providerSessions sessionId nativeSessionId
  requestId activeRequestId providerRequestId runId taskId jobId queueId mediaActionId actionId connectionGeneration
  runtimeGeneration retryPayload pendingApproval pendingApprovals approval approvals queue generationTasks toolCalls
  toolResults toolOutput toolOutputs receipt receipts evidence ledger history operationHistory renderJob recoverySummary
  previewCapture previewSnapshot isPlaying playing projectStorageDirectory projectDirectory assetDirectory databasePath`,
);
const BINARY_KEY = wholeKey(
  `dataBase64 base64 bytes binary buffer blob blobId thumbnail thumbnailUrl thumbnailData thumb thumbUrl imageData
  audioData videoData previewImage poster posterUrl frames waveformData`,
);
const LOCATION_KEY =
  /(?:url|uri|href|artifactPath|sourcePath|filePath|outputPath|localPath|canvasPath|directory)$|^(?:src|path|rootPath|cachePath)$/i;
const SECRET_KEY = /(?:api[_-]?key|(?:access|refresh)[_-]?token|secret|password|credential|authorization)$/i;
const RESERVED_KEYS: ReadonlySet<string> = new Set(['__proto__', 'prototype', 'constructor']);
/** A person's own words, which may name an address and stay as they are. */
const AUTHORED_KEY: ReadonlySet<string> = new Set(
  `title name label text rawScript scriptText prompt negativePrompt generationPrompt promptDescription description
  contentText sceneSummary systemPrompt quote note comment caption subtitle columns rows featureTags characters dialogue
  narration sourceText rawText editInstruction referenceText customNodeDescription customNodeInstruction shotText`.split(
    /\s+/,
  ),
);

/**
 * What a person set in a workflow, here or in the cloud, or in a model. Its names are those of the workflow or the model, so that "frames" may
 * be a number and "url" an address that was typed.
 */
const SETTINGS_KEY: ReadonlySet<string> = new Set(
  `comfyNodeInputs comfySemanticValues comfyInputValues apiPrompt workflow workflowApi mediaControls
  audioControls`.split(/\s+/),
);

const MEDIA_LOCATION = /^(?:blob:|data:|file:\/\/|https?:\/\/|[a-z]:[/\\]|\\\\)/i;

/** Names its user, wherever it stands. */
const PERSONAL_PATH = /^\/(?:home|root|Users)\//;
/** The same in a setting, where a path of this machine may stay as long as it names nobody. */
const PERSONAL_PLACE = /^(?:file:\/\/)?(?:\/(?:home|root|Users)\/|\/?[a-z]:[/\\]+Users[/\\])/i;

export const isMediaLocation = (value: unknown): value is string =>
  typeof value === 'string' && MEDIA_LOCATION.test(value);

/** A member whose text tells where a medium lies. */
export const isLocationKey = (key: string): boolean =>
  LOCATION_KEY.test(key) && !RUNTIME_KEY.test(key) && !SECRET_KEY.test(key) && !BINARY_KEY.test(key);

export const isDroppedKey = (key: string): boolean =>
  RESERVED_KEYS.has(key) ||
  RUNTIME_KEY.test(key) ||
  BINARY_KEY.test(key) ||
  LOCATION_KEY.test(key) ||
  SECRET_KEY.test(key);

export const isSettings = (key: string, member: unknown): member is object =>
  SETTINGS_KEY.has(key) && typeof member === 'object' && member !== null;

export const isAuthoredKey = (key: string): boolean => AUTHORED_KEY.has(key);

/** A copy of a value without what may not leave; nothing when that is all of it. */
export function portableValue(value: unknown, depth = 0, authoredContext = false): unknown {
  requireNesting(depth);
  if (value === null || typeof value === 'boolean') return value;
  if (typeof value === 'number') return isFiniteNumber(value) ? value : null;
  if (typeof value === 'string') {
    const isLocation = isMediaLocation(value) || PERSONAL_PATH.test(value);
    return isLocation && !authoredContext ? undefined : value;
  }
  if (Array.isArray(value)) {
    return value
      .map((element) => portableValue(element, depth + 1, authoredContext))
      .filter((element) => element !== undefined);
  }
  if (!isObject(value)) return undefined;
  return portableMembers(value, depth, (key, member) => portableValue(member, depth + 1, isAuthoredKey(key)));
}

/** What the rating of a shot rests on: an author's text, without which a story review is not valid. */
const isEvidenceOfRating = (value: JsonObject, key: string): boolean =>
  key === 'evidence' && value.schema === 'dramatic-tension-assessment.v1';

/** The members that may leave, each as `copy` answers it. */
export function portableMembers(
  value: JsonObject,
  depth: number,
  copy: (key: string, member: unknown) => unknown,
): JsonObject {
  const result: JsonObject = {};
  for (const [key, member] of Object.entries(value)) {
    if (isDroppedKey(key) && !isEvidenceOfRating(value, key)) continue;
    const copied = isSettings(key, member) ? portableSettings(member, depth + 1) : copy(key, member);
    if (copied !== undefined) result[key] = copied;
  }
  return result;
}

/** As they were set, without secrets and places that name their user. Lists keep their length: their values go by place. */
function portableSettings(value: unknown, depth: number): unknown {
  requireNesting(depth);
  if (typeof value === 'string') {
    return PERSONAL_PLACE.test(value) || isSecretText(value) ? undefined : value;
  }
  if (Array.isArray(value)) return value.map((element) => portableSettings(element, depth + 1) ?? null);
  if (!isObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(
        ([key, member]) => !RESERVED_KEYS.has(key) && !(isSecretName(key) && typeof member === 'string'),
      )
      .map(([key, member]) => [key, portableSettings(member, depth + 1)])
      .filter(([, member]) => member !== undefined),
  );
}

export function requireNesting(depth: number): void {
  if (depth > MAX_NESTING) throw new Error('project_file_nesting_limit');
}

function wholeKey(names: string): RegExp {
  return new RegExp(`^(?:${names.split(/\s+/).join('|')})$`, 'i');
}
