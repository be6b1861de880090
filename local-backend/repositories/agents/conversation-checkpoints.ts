// How a conversation is stored: each message in a file of its own, what belongs to the view apart from the rest,
// and a checkpoint that puts both together again, key by key in the conversation's own order.
import { hash } from 'node:crypto';
import { misshapenMembers, VIEW_KEYS } from '../../../config/contracts/agents/chat-message.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { isAccessError } from '../../files/error-code.ts';
import type { PayloadFiles } from '../database/payload-files.ts';

type Field = [key: string, value: unknown];

/** What a conversation's column refers to. */
interface ConversationCheckpoint {
  format: typeof CHECKPOINT_FORMAT;
  /**
   * Names the keys of body and view together, because splitting them in two loses their common
   * order.
   */
  keys: string[];
  body: { filePayload: { sha256: string } };
  view: JsonObject;
}

/**
 * Checkpoints are written in this format alone. The first format is still read, but its view can't
 * be read or patched separately.
 */
const CHECKPOINT_FORMAT = 'fabrio-conversation-checkpoint.v2';
const FIRST_CHECKPOINT_FORMAT = 'fabrio-conversation-checkpoint.v1';
const MAX_VIEW_BYTES = 1048576;

/**
 * Works from the inside out: messages, then the body that refers to them, then the view, and last
 * the checkpoint that refers to body and view. The returned text is what belongs in the
 * conversation's column.
 */
export function putConversation(payloads: PayloadFiles, conversation: JsonObject): string {
  const session = payloads.writeSessionDirectory(String(conversation.id));
  const fields = fieldsOf(conversation);
  const bodyFields = fields.filter(isBodyField).map(([key, value]): Field => {
    if (key !== 'messages' || !Array.isArray(value)) return [key, value];
    // What put returns is JSON text, parsed here so that the reference is nested as an object and
    // not as a string. An undefined message is stored as null, as JSON would do in a list.
    return [key, value.map((message) => JSON.parse(payloads.put(message ?? null, `${session}/objects`)))];
  });
  const body = JSON.parse(
    payloads.put({ fields: bodyFields }, `${session}/content`),
  ) as ConversationCheckpoint['body'];
  const view = putView(payloads, session, fields.filter(isViewField));
  const checkpoint: ConversationCheckpoint = {
    format: CHECKPOINT_FORMAT,
    keys: fields.map(keyOf),
    body,
    view,
  };
  // Handed over along with the reference, not just within the checkpoint; patchConversationView
  // later takes the id from the column itself.
  const { id, projectId, canvasId, title, ofOthers, createdAt, updatedAt, status, archivedAt } = conversation;
  return payloads.put(checkpoint, `${session}/checkpoints`, {
    id,
    projectId,
    canvasId,
    title,
    ofOthers,
    createdAt,
    updatedAt,
    status,
    archivedAt,
    bodyHash: body.filePayload.sha256,
  });
}

/** The conversation exactly as it was stored, down to the order of its keys. A message that is damaged takes no other along. */
export function readConversation(payloads: PayloadFiles, column: string): unknown {
  const stored = resolveColumn(payloads, column);
  const fields = conversationFields(payloads, stored);
  if (!fields) return stored.value;
  // Each message that can be read is wrapped in a list, since flatMap unpacks one level: a damaged
  // one yields an empty list and drops out, while the others keep their order.
  return Object.fromEntries(
    fields.map(([key, value]) => [
      key,
      key === 'messages' && Array.isArray(value)
        ? value.flatMap((message) => unlessDamaged(() => [payloads.resolve(message)], []))
        : value,
    ]),
  );
}

/** What can't be read only for the moment is no damage. */
export function unlessDamaged<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read();
  } catch (error) {
    // Passed on, as otherwise a file that is briefly inaccessible would look like a lost message,
    // and a conversation saved after that would lack it.
    if (isAccessError(error)) throw error;
    console.warn('[projects] a part of a conversation can no longer be read', error);
    return otherwise;
  }
}

/**
 * Changes to the view leave this hash as it is. A checkpoint already names it in its body
 * reference, so the body isn't opened; for other forms it is computed from the fields outside the
 * view.
 */
export function conversationBodyHash(payloads: PayloadFiles, column: string): string {
  const stored = resolveColumn(payloads, column);
  if (isCheckpoint(stored)) return stored.value.body.filePayload.sha256;
  const fields = conversationFields(payloads, stored) ?? fieldsOf(isObject(stored.value) ? stored.value : {});
  return hash('sha256', JSON.stringify({ fields: fields.filter(isBodyField) }));
}

export function readConversationView(payloads: PayloadFiles, column: string): JsonObject {
  return Object.fromEntries(readFields(payloads, readCheckpoint(payloads, column).view));
}

/**
 * Replaces the whole view: a view key that the new one lacks disappears. The body reference is
 * reused, so no message is read or written.
 */
export function patchConversationView(payloads: PayloadFiles, column: string, view: unknown): string {
  const checkpoint = readCheckpoint(payloads, column);
  const fields = requireView(view);
  const viewKeys = fields.map(keyOf);
  // Body keys and the surviving view keys hold their places, and new ones go to the end. If a and
  // b are body keys, and v, w and x view keys, then a, v, b, w patched with w and x becomes a, b,
  // w, x.
  const kept = checkpoint.keys.filter((key) => !VIEW_KEYS.includes(key) || viewKeys.includes(key));
  const reference = JSON.parse(column) as JsonObject;
  const session = payloads.writeSessionDirectory(String(reference.id));
  const changed: ConversationCheckpoint = {
    format: CHECKPOINT_FORMAT,
    keys: [...kept, ...viewKeys.filter((key) => !kept.includes(key))],
    body: checkpoint.body,
    view: putView(payloads, session, fields),
  };
  const updatedAt = fields.find(([key]) => key === 'updatedAt');
  // The old reference's members are handed on, with updatedAt replaced only if the new view has
  // one.
  return payloads.put(changed, `${session}/checkpoints`, {
    ...reference,
    ...(updatedAt && { updatedAt: updatedAt[1] }),
  });
}

interface StoredColumn {
  /** Whether the column holds the value itself. */
  isInline: boolean;
  value: unknown;
}

function resolveColumn(payloads: PayloadFiles, column: string): StoredColumn {
  const parsed: unknown = JSON.parse(column);
  const value = payloads.resolve(parsed);
  // Told by identity: if resolve hands back the very object it was given, there was no reference
  // to follow.
  return { isInline: value === parsed, value };
}

function isCheckpoint(stored: StoredColumn): stored is StoredColumn & { value: ConversationCheckpoint } {
  // An inline value is no checkpoint even if it has a matching format member, so a plain
  // conversation can hold such a key.
  return !stored.isInline && isObject(stored.value) && stored.value.format === CHECKPOINT_FORMAT;
}

/** The fields in the conversation's order, messages still as references; nothing for a plain conversation. */
function conversationFields(payloads: PayloadFiles, stored: StoredColumn): Field[] | undefined {
  if (isCheckpoint(stored)) {
    const { keys, body, view } = stored.value;
    const values = new Map([...readFields(payloads, body), ...readFields(payloads, view)]);
    // The list of keys decides both what appears and where; values from body and view are merely
    // looked up.
    return keys.map((key) => [key, values.get(key)]);
  }
  const isFirstFormat =
    !stored.isInline && isObject(stored.value) && stored.value.format === FIRST_CHECKPOINT_FORMAT;
  return isFirstFormat ? ((stored.value as JsonObject).fields as Field[]) : undefined;
}

function readCheckpoint(payloads: PayloadFiles, column: string): ConversationCheckpoint {
  const stored = resolveColumn(payloads, column);
  if (!isCheckpoint(stored)) throw new Error('project_conversation_view_format_unsupported');
  return stored.value;
}

function readFields(payloads: PayloadFiles, reference: unknown): Field[] {
  return (payloads.resolve(reference) as { fields: Field[] }).fields;
}

function putView(payloads: PayloadFiles, session: string, fields: Field[]): JsonObject {
  return JSON.parse(payloads.put({ fields }, `${session}/view`));
}

function requireView(view: unknown): Field[] {
  const fields = isObject(view) ? fieldsOf(view) : undefined;
  // Without an object, fields is undefined and the first condition already refuses it. An empty
  // object passes. The limit of 1048576 applies to the bytes of the JSON text, so a character
  // outside ASCII counts more than once.
  if (
    !fields?.every(isViewField) ||
    misshapenMembers(objectOf(view)).length > 0 ||
    Buffer.byteLength(JSON.stringify(view)) > MAX_VIEW_BYTES
  ) {
    throw new Error('project_conversation_view_invalid');
  }
  return fields;
}

/** The members that the record's JSON text holds, in its order. */
function fieldsOf(record: JsonObject): Field[] {
  return Object.entries(record).filter(([, value]) => value !== undefined);
}

function keyOf([key]: Field): string {
  return key;
}

function isViewField([key]: Field): boolean {
  return VIEW_KEYS.includes(key);
}

/**
 * Defined as the opposite of a view field, so each key lands on exactly one side, and a key
 * unknown to VIEW_KEYS goes into the body.
 */
function isBodyField(field: Field): boolean {
  return !isViewField(field);
}
