// The changes of every project, numbered, told to subscribers at once and kept for a client that comes back. A restart
// shows as another epoch.
import { randomUUID } from 'node:crypto';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import {
  type JsonText,
  joinDocument,
  splitDocument,
  withDocumentText,
} from '../../../config/contracts/transfer/lazy-document.ts';

/** The publisher's fields, with these five in place of any of the same names. */
export interface ProjectEvent extends JsonObject {
  readonly type: 'project.event';
  readonly projectId: string;
  readonly sequence: number;
  readonly kind: string;
  readonly occurredAt: number;
}

export interface ProjectEventResume {
  readonly projectId: string;
  readonly epoch: string;
  readonly currentSequence: number;
  /** The client missed events that are gone, and has to read the project again. */
  readonly resetRequired: boolean;
  readonly events: readonly ProjectEvent[];
}

export type ProjectEventListener = (event: ProjectEvent) => void;

export interface ProjectEventBus {
  readonly epoch: string;
  publish(projectId: string, kind: string, payload?: object): ProjectEvent;
  resume(projectId: string, afterSequence?: number, afterEpoch?: string): ProjectEventResume;
  /** Answers the function that removes the listener, which gets the events of every project. */
  subscribe(listener: ProjectEventListener): () => void;
  /** The event as JSON in parts, without writing its document out again. */
  textsOf(event: ProjectEvent): JsonText[];
}

export interface RetentionLimits {
  /** In characters or bytes of JSON, for one project and for all. */
  perProject: number;
  inAll: number;
}

/** An event as it is kept: as text, which takes a fraction of the memory of its objects. */
interface RetainedEvent {
  readonly head: JsonObject;
  /** Shared by the events that carry the same document. */
  readonly documentText?: JsonText;
  readonly size: number;
  /** Counts over all projects. */
  readonly order: number;
}

interface Channel {
  sequence: number;
  /** The last number that is no longer kept. */
  forgotten: number;
  events: RetainedEvent[];
}

export const MAX_RETAINED_EVENTS = 256;

const RETENTION: RetentionLimits = { perProject: 32 * 1024 * 1024, inAll: 128 * 1024 * 1024 };

export function createProjectEventBus(limits: RetentionLimits = RETENTION): ProjectEventBus {
  const epoch = randomUUID();
  const channels = new Map<string, Channel>();
  const listeners = new Set<ProjectEventListener>();
  const sources = new WeakMap<ProjectEvent, RetainedEvent>();
  let order = 0;
  let retainedSize = 0;

  const channelOf = (projectId: string): Channel => {
    const existing = channels.get(projectId);
    if (existing) return existing;
    const channel: Channel = { sequence: 0, forgotten: 0, events: [] };
    channels.set(projectId, channel);
    return channel;
  };

  const forgetOldest = (channel: Channel) => {
    const event = channel.events.shift()!;
    channel.forgotten = event.head.sequence as number;
    retainedSize -= event.size;
  };

  const retain = (channel: Channel, event: RetainedEvent) => {
    channel.events.push(event);
    retainedSize += event.size;
    let size = channel.events.reduce((sum, kept) => sum + kept.size, 0);
    while (channel.events.length > MAX_RETAINED_EVENTS || size > limits.perProject) {
      size -= channel.events[0]!.size;
      forgetOldest(channel);
    }
    while (retainedSize > limits.inAll) forgetOldest(channelWithOldestEvent(channels));
  };

  const restore = (source: RetainedEvent): ProjectEvent => {
    const { head, documentText } = source;
    const event = { ...head } as ProjectEvent;
    if (documentText !== undefined) withDocumentText(event, documentText);
    sources.set(Object.freeze(event), source);
    return event;
  };

  return Object.freeze({
    epoch,

    publish(projectId: string, kind: string, payload: object = {}) {
      const channel = channelOf(projectId);
      const { members, documentText: text } = splitDocument(payload);
      const latest = channel.events.at(-1)?.documentText;
      const documentText = text === latest ? latest : text;
      channel.sequence += 1;
      order += 1;
      const detailsText = JSON.stringify(members);
      const head = {
        ...objectOf(JSON.parse(detailsText)),
        type: 'project.event',
        projectId,
        sequence: channel.sequence,
        kind,
        occurredAt: Date.now(),
      };
      const source = {
        head,
        documentText,
        size: detailsText.length + (documentText?.length ?? 0),
        order,
      };
      retain(channel, source);
      const event = restore(source);
      for (const listener of [...listeners]) listener(event);
      return event;
    },

    resume(projectId: string, afterSequence = 0, afterEpoch?: string) {
      const { sequence, forgotten, events } = channelOf(projectId);
      const cursor = Number.isSafeInteger(afterSequence) && afterSequence >= 0 ? afterSequence : 0;
      return Object.freeze({
        projectId,
        epoch,
        currentSequence: sequence,
        resetRequired:
          (afterEpoch !== undefined && afterEpoch !== epoch) || cursor > sequence || cursor < forgotten,
        events: Object.freeze(
          events.filter(({ head }) => (head.sequence as number) > cursor).map((event) => restore(event)),
        ),
      });
    },

    subscribe(listener: ProjectEventListener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },

    textsOf(event: ProjectEvent) {
      const source = sources.get(event);
      if (source?.documentText === undefined) return [JSON.stringify(event)];
      return joinDocument(source.head, source.documentText);
    },
  });
}

function channelWithOldestEvent(channels: ReadonlyMap<string, Channel>): Channel {
  let oldest: Channel | undefined;
  for (const channel of channels.values()) {
    const [event] = channel.events;
    if (event && (!oldest || event.order < oldest.events[0]!.order)) oldest = channel;
  }
  return oldest!;
}
