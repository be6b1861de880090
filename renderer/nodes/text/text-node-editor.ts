// The draft of a text node and the road to its versioned document. Lives apart from the card on the screen: a save
// goes on when the card is gone.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { textDocumentId } from '../../../config/canvas-model/document/text-document-id.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, renamed, thrown } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  dataOf,
  type NodeData,
  readNodeData,
  type Stored,
  type TextAnnotation,
} from '../../../config/contracts/node-data/node-data.ts';
import { canvasLockedMessage, isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import { flushPersistenceScope, isPersistencePreparing } from '../../persistence/persistence-registry.ts';
import type { NodeTextDocuments } from './text-node-documents.ts';

export interface TextVersion {
  version: number;
  title: string;
  pinned: boolean;
  createdAt: number;
}

export interface TextNodeState {
  draft: string;
  savedText: string;
  isDirty: boolean;
  isBusy: boolean;
  /** What went wrong last. */
  message: Failure | null;
  versions: readonly TextVersion[];
  isDocumentOpen: boolean;
}

/** What the editor asks of the card it stands behind, as it is at the moment of the question. */
export interface TextNodeCard {
  projectId: string;
  node: CanvasNode;
  readOnly: boolean;
  onUpdate(patch: Stored<NodeData>): void;
  /** A save took the place of words that somebody else had stored and that the card never heard of. */
  onReplaced?(text: string): void;
  documents(): NodeTextDocuments;
  /** Runs a write that changes the node with its text. */
  storing<Answer extends object>(work: () => Promise<Answer>): Promise<Answer>;
}

export interface TextNodeEditor {
  readonly state: StoreApi<TextNodeState>;
  /** The node's text changed elsewhere. Answers false where a draft stands before it. */
  follow(text: string): boolean;
  write(draft: string): void;
  saveTextNode(text?: string, annotations?: readonly TextAnnotation[]): Promise<boolean>;
  openTextNodeVersions(text?: string): Promise<void>;
  closeDocument(): void;
  restoreTextNodeVersion(version: number): Promise<void>;
  updateTextNodeVersion(version: number, fields: { title?: string; pinned?: boolean }): Promise<void>;
  materializeTextNodeVersion(version: number): Promise<void>;
  removeTextNodeVersion(version: number): Promise<void>;
  /** Everything written so far has reached the store, and the node knows. */
  settle(): Promise<void>;
  isUnsettled(): boolean;
}

const READY = { status: 'ready', errorMessage: '' };
const NO_VERSIONS = 'TEXT_DOCUMENT_VERSION_AUTHORITY_UNAVAILABLE';

export function createTextNodeEditor(card: () => TextNodeCard): TextNodeEditor {
  const { text = '' } = dataOf(card().node);
  const state = createStore<TextNodeState>(() => ({
    draft: text,
    savedText: text,
    isDirty: false,
    isBusy: false,
    message: null,
    versions: [],
    isDocumentOpen: false,
  }));
  let lastSave: Promise<unknown> | null = null;
  let pendingUpdate: Stored<NodeData> | null = null;
  /** What this editor last wanted to put into the document, and what it did. */
  let sent: string | null = null;
  let written: string | null = null;
  /** What the node's text last became elsewhere while a draft stood before it. */
  let heard: string | null = null;

  /** A save that failed may have been stored all the same: going back to the text before is a change, too. */
  const isUnsaved = (draft: string): boolean => {
    const { savedText } = state.getState();
    return draft !== savedText || (sent !== written && sent !== savedText);
  };

  const documentId = () => textDocumentId(card().node);
  const target = () => ({ projectId: card().projectId, documentId: documentId() });

  /** Answers what stood there before. */
  async function writeTextNodeDocument(id: string, body: string, nodeData: object): Promise<string> {
    const { node, projectId, documents, storing } = card();
    const request = { projectId, documentId: id, nodeId: node.id, text: body, nodeData };
    const send = () => storing(async () => objectOf(await documents().projectTextDocumentWrite(request)));
    const isFirst = !dataOf(node).backingDocumentId && projectId;
    // Edits made earlier are stored before it, also the one that added the node. One that failed is tried again first.
    const answer = await send().catch(async (error) => {
      if (!isFirst) throw error;
      await flushPersistenceScope({ projectId, resource: 'canvas' });
      return send();
    });
    if (answer.ok !== true || answer.documentId !== id || answer.nodeId !== node.id) {
      throw new Error('TEXT_DOCUMENT_WRITE_NOT_CONFIRMED');
    }
    return textOf(answer.replacedText);
  }

  async function save(body: string, annotations: readonly TextAnnotation[]): Promise<boolean> {
    if (isCanvasLocked(card().readOnly)) {
      state.setState({ message: canvasLockedMessage('save-text') });
      return false;
    }
    const id = documentId();
    const kept = annotations.filter(({ from = -1, to = -1 }) => from >= 0 && to > from && to <= body.length);
    state.setState({ isBusy: true, message: null });
    try {
      const labels = { annotations: kept, ...READY };
      const known = ['', sent, written, state.getState().savedText];
      sent = body;
      const replaced = await writeTextNodeDocument(id, body, labels);
      written = body;
      if (![...known, heard, state.getState().savedText].includes(replaced)) card().onReplaced?.(replaced);
      state.setState(({ draft }) => ({ savedText: body, isDirty: draft !== body }));
      const update = { text: body, backingDocumentId: id, ...labels };
      if (isPersistencePreparing()) {
        pendingUpdate = update;
      } else {
        card().onUpdate(update);
        if (state.getState().isDocumentOpen) {
          await loadVersions().catch((error) => console.warn('文本已保存，版本列表刷新失败。', error));
        }
      }
      return true;
    } catch (error) {
      console.error('[text-document] save failed', error);
      state.setState({ message: textFailure(error) });
      return false;
    } finally {
      state.setState({ isBusy: false });
    }
  }

  async function loadVersions(): Promise<void> {
    const { versions } = objectOf(await card().documents().projectTextDocumentVersions(target()));
    state.setState({ versions: listOf(versions).map(readVersion) });
  }

  /** One operation on the document at a time; what fails is told on the card. */
  async function run(work: () => Promise<void>): Promise<void> {
    if (state.getState().isBusy) return;
    state.setState({ isBusy: true, message: null });
    try {
      await work();
    } catch (error) {
      state.setState({ message: textFailure(error, NO_VERSIONS) });
    } finally {
      state.setState({ isBusy: false });
    }
  }

  /** Shows what the document holds, unless something was written since it was asked for: those words stay. */
  function takeStored(body: string, asked: string, shown = body): void {
    state.setState(({ draft }) => {
      const next = draft === asked ? shown : draft;
      return { draft: next, savedText: body, isDirty: next !== body };
    });
  }

  function saveTextNode(
    body = state.getState().draft,
    annotations = dataOf(card().node).annotations ?? [],
  ): Promise<boolean> {
    const saving = Promise.resolve(lastSave).then(() => save(body, annotations));
    lastSave = saving;
    void saving.finally(() => {
      if (lastSave === saving) lastSave = null;
    });
    return saving;
  }

  function follow(next: string): boolean {
    const { draft, isDirty, savedText } = state.getState();
    // News of one's own save may come before its answer, and more may be typed by then.
    if (isDirty && (draft !== savedText || next === sent)) {
      const isOwn = [draft, savedText, sent].includes(next);
      if (!isOwn) heard = next;
      return isOwn;
    }
    if (next !== savedText) state.setState({ draft: next, savedText: next, isDirty: false });
    return true;
  }

  function showNode(): void {
    const { text = '' } = readNodeData(pendingUpdate ?? card().node.data);
    if (lastSave === null) follow(text);
  }

  return Object.freeze<TextNodeEditor>({
    state,
    follow,
    write(draft) {
      state.setState({ draft, isDirty: isUnsaved(draft), message: null });
      const { isDirty, isDocumentOpen } = state.getState();
      // The text before one's own words may have been changed elsewhere while they stood there.
      if (!isDirty && !isDocumentOpen) showNode();
    },
    saveTextNode,
    async openTextNodeVersions(shown = state.getState().draft) {
      // The newest words may be on their way.
      await lastSave;
      await run(async () => {
        const { draft, isDirty } = state.getState();
        if (!isDirty) {
          const reading = card().documents().projectTextDocumentRead(target());
          const stored = objectOf(await reading.catch(() => undefined));
          const body = typeof stored.text === 'string' ? stored.text : shown;
          // A step back on the canvas changed the node and not its document: the node's text is the newer one.
          const isUndone = body === written && body !== shown;
          takeStored(body, draft, isUndone ? shown : body);
        }
        state.setState({ isDocumentOpen: true });
        await loadVersions();
      });
    },
    closeDocument() {
      state.setState({ isDocumentOpen: false });
      // After a step back the node and its document differ; the card shows the node.
      showNode();
    },
    restoreTextNodeVersion: (version) =>
      run(async () => {
        // What was written since the last save becomes a version first.
        if (state.getState().isDirty && !(await saveTextNode())) return;
        state.setState({ isBusy: true });
        const { draft } = state.getState();
        const request = { ...target(), version, nodeData: READY };
        const answer = await card().storing(async () =>
          objectOf(await card().documents().projectTextDocumentVersionRestore(request)),
        );
        if (typeof answer.text !== 'string')
          throw thrown(answer.error ? answer : 'TEXT_DOCUMENT_WRITE_NOT_CONFIRMED');
        const body = answer.text;
        sent = body;
        written = body;
        takeStored(body, draft);
        card().onUpdate({ text: body, backingDocumentId: documentId(), ...READY });
        await loadVersions();
      }),
    updateTextNodeVersion: (version, fields) =>
      run(async () => {
        await card()
          .documents()
          .projectTextDocumentVersionUpdate({ ...target(), version, ...fields });
        await loadVersions();
      }),
    materializeTextNodeVersion: (version) =>
      run(async () => {
        const answer = objectOf(
          await card()
            .documents()
            .projectTextDocumentVersionMaterialize({ ...target(), version }),
        );
        if (answer.ok !== true) {
          throw thrown(answer.error ? answer : 'TEXT_DOCUMENT_VERSION_MATERIALIZE_FAILED');
        }
      }),
    removeTextNodeVersion: (version) =>
      run(async () => {
        await card()
          .documents()
          .projectTextDocumentVersionRemove({ ...target(), version });
        await loadVersions();
      }),
    async settle() {
      await lastSave;
      if (state.getState().isDirty && !card().readOnly && !(await saveTextNode())) {
        throw thrown(state.getState().message);
      }
      const update = pendingUpdate;
      pendingUpdate = null;
      if (update) card().onUpdate(update);
    },
    isUnsettled: () => state.getState().isDirty || lastSave !== null || pendingUpdate !== null,
  });
}

function readVersion(value: unknown): TextVersion {
  const { version, title, pinned, createdAt } = objectOf(value);
  return {
    version: Number(version),
    title: textOf(title),
    pinned: pinned === true,
    createdAt: Number(createdAt) || 0,
  };
}

const textFailure = (error: unknown, absent = 'TEXT_DOCUMENT_AUTHORITY_UNAVAILABLE'): Failure =>
  renamed(error, {
    local_backend_unreachable: 'TEXT_DOCUMENT_AUTHORITY_UNAVAILABLE',
    operation_unavailable: absent,
  });
