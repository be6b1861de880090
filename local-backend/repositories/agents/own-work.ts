// Which requests of agents and which waiting messages were begun on this machine, and which on its phones. That stands beside the
// projects, with what they said: what comes along with one may have been written by anybody, and never goes on by itself.
import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type {
  AgentControllerRun,
  ControllerRunStatus,
} from '../../../config/contracts/agents/controller-runs.ts';
import {
  isObject,
  isSameText,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { replaceCacheFileSync } from '../../files/atomic-file.ts';
import { machineFolder } from '../../files/machine-folder.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { contentOfController } from './controllers/controller-storage.ts';
import { unlessDamaged } from './conversation-checkpoints.ts';

interface Begun {
  readonly by: 'here' | 'phone';
  /** Digests of its content: the newest, and for a request also the one before, in case its newest step isn't saved. */
  readonly as: readonly string[];
}

export interface OwnWorkQuery {
  /** A request, or the conversation in which a message waits. */
  of: string;
  /** The same request, or the message. */
  id: string;
  /** A phone goes on with what either has begun. */
  fromPhone?: boolean;
}

/** Each folder of projects has a first project of the same name, with a first conversation of the same name. */
const fileOf = ({ projectsRoot, projectId }: ProjectStore, of: string): string =>
  join(machineFolder(), 'own-work', `${hash('sha256', JSON.stringify([projectsRoot, projectId, of]))}.json`);

/** By their ids. */
function begunIn(store: ProjectStore, of: string): ReadonlyMap<string, Begun> {
  try {
    const kept = Object.entries(objectOf(parsedJson(readFileSync(fileOf(store, of), 'utf8'))));
    return new Map(kept.filter((entry): entry is [string, Begun & JsonObject] => isObject(entry[1])));
  } catch {
    return new Map();
  }
}

function keep(store: ProjectStore, of: string, begun: ReadonlyMap<string, Begun>): void {
  const [before, next] = [begunIn(store, of), begun].map((each) => Object.fromEntries(each));
  if (isSameText(before, next)) return;
  const file = fileOf(store, of);
  try {
    if (begun.size === 0) rmSync(file, { force: true });
    else {
      mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
      replaceCacheFileSync(file, [Buffer.from(JSON.stringify(next))]);
    }
  } catch (error) {
    // Then its user is asked before it goes on.
    console.error('[projects] what was begun here could not be noted', error);
  }
}

/** Whether it may go on by itself where it is asked for. */
export function isOwnAgentWork(store: ProjectStore, { of, id, fromPhone = false }: OwnWorkQuery): boolean {
  const begun = begunIn(store, of).get(id);
  if (!begun || (begun.by === 'phone' && !fromPhone)) return false;
  const message = () => storedQueue(store, of).find((item) => item.id === id);
  const content = of === id ? contentOfController(store.image.db, id) : digestOf(message());
  return listOf(begun.as).includes(content);
}

/** Any other may go on once its user says so. */
const ENDED: readonly ControllerRunStatus[] = ['completed', 'cancelled'];

/** With a step of a request that was just written: whoever writes it works on it. */
export function noteOwnRun(
  store: ProjectStore,
  { requestId, status }: Pick<AgentControllerRun, 'requestId' | 'status'>,
  fromPhone = false,
): void {
  const [before] = begunIn(store, requestId).get(requestId)?.as ?? [];
  const content = contentOfController(store.image.db, requestId);
  const as = [content, before].flatMap((each) => each ?? []);
  const begun = { by: fromPhone ? 'phone' : 'here', as } as const;
  keep(store, requestId, new Map(ENDED.includes(status) ? [] : [[requestId, begun]]));
}

const OVER: readonly unknown[] = ['failed', 'cancelled'];
const queueOf = (conversation: unknown) => listOf(objectOf(conversation).queue).map(objectOf);

function storedQueue({ image, payloadFiles }: ProjectStore, conversationId: string): JsonObject[] {
  const row = image.db.get<{ conversation_json: string }>(
    'SELECT conversation_json FROM agent_conversations WHERE conversation_id = ?',
    conversationId,
  );
  return queueOf(row && unlessDamaged(() => payloadFiles.readConversation(row.conversation_json), null));
}

const saidIn = ({ text, references, snapshot, annotations }: JsonObject) => [
  text,
  references,
  snapshot,
  annotations,
];
const digestOf = (message: JsonObject | undefined) =>
  message && hash('sha256', JSON.stringify(saidIn(message)));

/** Before a conversation is written. What waited in it already stays whose it was, until somebody sends it by his own hand. */
export function noteOwnMessages(store: ProjectStore, conversation: JsonObject, fromPhone = false): void {
  const of = textOf(conversation.id);
  const queue = queueOf(conversation);
  const begun = begunIn(store, of);
  const waited = new Map((queue.length > 0 ? storedQueue(store, of) : []).map((item) => [item.id, item]));

  function writerOf(item: JsonObject): Begun['by'] | undefined {
    const writer = fromPhone ? 'phone' : 'here';
    const before = waited.get(item.id);
    if (!before) return writer;
    const wasHeld =
      OVER.includes(before.status) || (before.status === 'queued' && before.manualOnly === true);
    if (wasHeld && item.status === 'queued' && item.manualOnly !== true) return writer;
    const known = begun.get(textOf(item.id));
    if (!known?.as.includes(digestOf(before)!)) return undefined;
    return fromPhone && !isSameText(saidIn(before), saidIn(item)) ? 'phone' : known.by;
  }

  const next = queue.flatMap((item) => {
    const by = writerOf(item);
    return by ? [[textOf(item.id), { by, as: [digestOf(item)!] }] as const] : [];
  });
  keep(store, of, new Map(next));
}
