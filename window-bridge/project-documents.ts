// The canvas documents that this window was sent last. The host only tells what changed in them.
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import { isObject } from '../config/contracts/json-values.ts';
import { applyDocumentDelta } from '../config/contracts/transfer/document-delta.ts';
import type { DocumentParcel } from '../config/contracts/transfer/document-parcel.ts';
import { textOfJson, withDocumentText } from '../config/contracts/transfer/lazy-document.ts';
import type { Messaging } from './messaging.ts';

export interface ProjectDocuments {
  /** Gives a record of the host its `document`. To be called for each record in the order of arrival. */
  withDocument<Given>(record: Given): Given;
  /**
   * A listener hears of every project. When it names the one whose canvases it reads, changes of others come without
   * their document, unless another listener reads it.
   */
  onProjectChanged(listener: (event: unknown) => void, projectId?: string): () => void;
}

export function createProjectDocuments({ invoke, on }: Pick<Messaging, 'invoke' | 'on'>): ProjectDocuments {
  const held = new Map<string, CanvasDocument>();
  const followed = new Set<{ projectId?: string }>();

  function documentOf({ canvas, json, delta, released }: DocumentParcel): CanvasDocument {
    const before = held.get(canvas)!;
    const document =
      json !== undefined ? JSON.parse(textOfJson(json)) : delta ? applyDocumentDelta(before, delta) : before;
    held.set(canvas, document);
    if (released !== undefined) held.delete(released);
    return document;
  }

  function withDocument<Given>(record: Given): Given {
    if (!isObject(record) || !isObject(record.documentParcel)) return record;
    const parcel = record.documentParcel as unknown as DocumentParcel;
    delete record.documentParcel;
    if (parcel.isHeld) {
      const document = documentOf(parcel);
      const cards = Object.entries(parcel.cards ?? {}).map(([name, ids]) => [
        name,
        document.nodes.filter(({ id }) => ids.includes(id)),
      ]);
      return Object.assign(record, Object.fromEntries(cards), { document });
    }
    return withDocumentText(record, parcel.json!);
  }
  // The first listener: those of the page, which come later, find the document in the event.
  on(CHANNELS.onProjectChanged, withDocument);

  async function tellFollowed(): Promise<void> {
    const projects = new Set([...followed].map(({ projectId }) => projectId));
    const released = await invoke(CHANNELS.followedProjects, projects.has(undefined) ? 'all' : [...projects]);
    for (const canvas of released as string[]) held.delete(canvas);
  }

  return {
    withDocument,
    onProjectChanged(listener, projectId) {
      const entry = { projectId };
      const off = on(CHANNELS.onProjectChanged, listener);
      followed.add(entry);
      tellFollowed().catch(() => {});
      return () => {
        off();
        if (followed.delete(entry)) tellFollowed().catch(() => {});
      };
    },
  };
}
