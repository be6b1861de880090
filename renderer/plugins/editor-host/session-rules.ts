// What an open editor's session knows of its saved state, and when a draft is worth offering.
import { equalJson, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';

export const PLUGIN_DRAFT_SCHEMA = 'plugin-editor-draft.v1';

export type SessionStatus = 'opening' | 'loading' | 'ready' | 'saving' | 'error';

export interface PluginEditorSession {
  readonly key: string;
  /** Without "plugin:". */
  readonly pluginId: string;
  readonly nodeId: string;
  /** Of this opening of the editor. */
  readonly editSessionId: string;
  readonly status: SessionStatus;
  /** Of the last step that failed; also what is told after another card was made. */
  readonly error: unknown;
  readonly hasSavedState: boolean;
  readonly savedState: JsonObject | undefined;
  /** 0 when there is none. */
  readonly draftRevision: number;
  readonly recoveryDraft: JsonObject | undefined;
  readonly recoveryAvailable: boolean;
}

export const pluginSessionKey = (projectId: string, canvasId: string, nodeId: string): string =>
  [projectId, canvasId, nodeId].join('\0');

export const pluginCanvasKey = (projectId: string, canvasId: string): string => `${projectId}\0${canvasId}`;

export const samePluginEditorState = (one: unknown, other: unknown): boolean =>
  equalJson(one ?? {}, other ?? {});

/** Each edit lands on the canvas at once: the draft is the way back to what was saved last. The canvas can undo it. */
export const isDraftRecoverable = (draft: unknown, state: unknown): draft is JsonObject =>
  isObject(draft) && !samePluginEditorState(draft, state);

export const markPluginSessionSaved = (
  session: PluginEditorSession,
  savedState: JsonObject | undefined,
  draftRevision: number,
): PluginEditorSession => ({
  ...session,
  status: 'ready',
  error: undefined,
  hasSavedState: true,
  savedState,
  draftRevision,
  recoveryDraft: undefined,
  recoveryAvailable: false,
});

/** The state that a stored draft holds: earlier versions stored nothing else. */
export const draftContent = (draft: unknown): unknown =>
  isObject(draft) && draft.schema === PLUGIN_DRAFT_SCHEMA ? draft.state : draft;
