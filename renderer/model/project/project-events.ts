// News of the open project: documents go to the canvas store, conversations are read again, and what an agent points
// at is shown. In the desktop they come from the host and from the local server.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isNonEmptyText, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { agentStreamConnectionState } from '../../backend/agent-stream-connection.ts';
import { hasDesktopAuthority } from '../../backend/backend-selection.ts';
import { createProjectEventStreams, type ProjectNotice } from '../../backend/project-event-streams.ts';
import type { IncomingChange } from './incoming-changes.ts';

export interface ProjectEventHost {
  projectId: string;
  /** Read when an event arrives. */
  canvasId(): string | undefined;
  nodes(): readonly CanvasNode[];
  onFocusNodes(nodeIds: string[]): void;
  /** The store decides what is new: revisions of several canvases arrive in no common order. */
  onRemoteDocument?(change: IncomingChange): void;
  /** Whatever the server tells, also what has no document: a canvas that came or went. */
  onNews?(notice: ProjectNotice): void;
  /** A run on ComfyUI has begun to count its steps. */
  onRunCounts?(): void;
  refreshConversations?(projectId: string): Promise<void>;
}

interface ProjectEventPage {
  dispatchEvent(event: Event): boolean;
  requestAnimationFrame(callback: () => void): number;
  cancelAnimationFrame(handle: number): void;
}

const MAX_REMEMBERED_FOCUSES = 128;

/** Answers the end of the subscription. */
export function followProjectEvents(
  backend: LocalBackend,
  host: ProjectEventHost,
  page: ProjectEventPage = window,
): () => void {
  const { projectId } = host;
  const handle = createProjectEventHandler(host, backend.runtimeKind === 'web-local-backend', page);
  const releases = [
    backend.onProjectChanged((event) => handle.receive(event as ProjectNotice, false), projectId),
    followServer(backend, host, (notice) => handle.receive(notice, true)),
  ];
  return () => {
    handle.dispose();
    for (const release of releases) release?.();
  };
}

export function createProjectEventHandler(host: ProjectEventHost, isWeb: boolean, page: ProjectEventPage) {
  const { projectId } = host;
  const focused = new Set<number>();
  let frame: number | undefined;

  const isOpen = (canvasId: unknown): boolean => {
    const open = host.canvasId();
    return !canvasId || !open || canvasId === open;
  };

  function focus(notice: Record<string, unknown>): void {
    const present = new Set(host.nodes().map(({ id }) => id));
    const ids = listOf(objectOf(notice.command).nodeIds)
      .filter(isNonEmptyText)
      .filter((id) => present.has(id));
    if (ids.length === 0) return;
    const { sequence } = notice;
    if (Number.isSafeInteger(sequence)) {
      if (focused.has(sequence as number)) return;
      focused.add(sequence as number);
      if (focused.size > MAX_REMEMBERED_FOCUSES) focused.delete(focused.values().next().value!);
    }
    page.dispatchEvent(new CustomEvent('quillion:navigate', { detail: { view: 'workspace' } }));
    if (frame !== undefined) page.cancelAnimationFrame(frame);
    frame = page.requestAnimationFrame(() => {
      frame = undefined;
      if (isOpen(notice.canvasId)) host.onFocusNodes(ids);
    });
  }

  return {
    receive(notice: ProjectNotice, isFromStream: boolean): void {
      const event = notice as ProjectNotice & Record<string, unknown>;
      if (event.projectId !== projectId) return;
      const { kind } = notice;
      if (isFromStream) host.onNews?.(notice);
      if (kind === 'comfy.run.status' && event.progress) host.onRunCounts?.();
      const isConversation = event.conversationBodyChanged === true && (isFromStream || isWeb);
      if (kind === 'resume-reset' || isConversation) {
        host.refreshConversations?.(projectId).catch(() => {});
      }
      if (kind === 'canvas.focus') {
        if (isOpen(event.canvasId)) focus(event);
      } else if (isFromStream && event.document && Number.isSafeInteger(event.revision)) {
        host.onRemoteDocument?.(event as IncomingChange);
      }
    },
    dispose(): void {
      if (frame !== undefined) page.cancelAnimationFrame(frame);
    },
  };
}

/** The server process makes changes of its own, of which the host knows nothing. */
function followServer(
  backend: LocalBackend,
  host: ProjectEventHost,
  notify: (notice: ProjectNotice) => void,
): (() => void) | undefined {
  const origin = backend.agentBridgeOrigin;
  if (!hasDesktopAuthority(backend) || !origin || !globalThis.WebSocket) {
    return undefined;
  }
  const { projectId } = host;
  const streams = createProjectEventStreams({
    url: `${origin.replace(/^http/, 'ws').replace(/\/$/, '')}/api/events`,
    authenticate: async () => backend.getAgentBridgeSessionToken(),
    readSnapshot: () => backend.projectOpen({ projectId, canvasId: host.canvasId() }),
    notify,
    shouldNotifyReplay: ({ kind }) => kind !== 'canvas.focus',
    connected: agentStreamConnectionState.markConnected,
    reconnecting: agentStreamConnectionState.markReconnecting,
  });
  const release = streams.retain(projectId);
  return () => {
    release();
    streams.dispose();
  };
}
