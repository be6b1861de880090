/*
 * Listens on the event stream of the local bridge for node actions asked for by phones, and has
 * them executed in this window. An event brings only the id of a request; the job runner claims
 * the command behind it, calls the given function and posts the receipt. Requests that no event
 * announced here are fetched as a list when the stream connects or is reset. The executing code is
 * imported when the first command arrives.
 */
import { useEffect, useRef, useState } from 'react';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import {
  REMOTE_NODE_ACTION_CHANNEL,
  REMOTE_NODE_ACTION_EVENT,
  type RemoteNodeActionCommand,
} from '../../../config/contracts/remote/remote-node-actions.ts';
import { hasDesktopAuthority } from '../../backend/backend-selection.ts';
import { bridgeFetch } from '../../backend/bridge-session.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { createProjectEventStreams } from '../../backend/project-event-streams.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import type { Workspace } from '../workspace.ts';
import { createRemoteNodeJobs } from './remote-node-jobs.ts';

type Execute = (command: RemoteNodeActionCommand) => Promise<unknown>;

/** A window of the desktop does what a paired phone can't. */
export function useRemoteDesktopNodeActions(executeCommand: Execute): void {
  // The stream is set up once per mount, while the function may change with each render; the ref
  // lets a late command reach the newest one.
  const newest = useRef(executeCommand);
  newest.current = executeCommand;
  useEffect(() => followRemoteNodeActions((command) => newest.current(command)), []);
}

function followRemoteNodeActions(execute: Execute): (() => void) | undefined {
  const backend = getLocalBackend();
  const { agentBridgeOrigin: origin, getAgentBridgeSessionToken: readToken } = backend;
  // Without authority or an origin no stream is opened, and the effect has nothing to put away.
  if (!hasDesktopAuthority(backend) || !origin) return undefined;
  const jobs = createRemoteNodeJobs({ send: bridgeFetch, execute });
  // Only the leading http is replaced, so https becomes wss; a slash at the end is dropped, as the
  // path brings its own.
  const streams = createProjectEventStreams({
    url: `${origin.replace(/^http/, 'ws').replace(/\/$/, '')}/api/events`,
    authenticate: async () => readToken(),
    // There is no document behind this channel: what waits is asked for instead.
    readSnapshot: async () => ({}) as ProjectSnapshot,
    notify({ kind, ...event }) {
      // After a reset events may have been missed, so the list is asked for again.
      if (kind === 'resume-reset') void jobs.catchUp();
      const { requestId } = event as { requestId?: unknown };
      // The event isn't typed as having a requestId, so it is checked here before it is used as
      // one.
      if (kind === REMOTE_NODE_ACTION_EVENT && typeof requestId === 'string') void jobs.take(requestId);
    },
    // What was announced before is in the list of those that wait, if it still does.
    shouldNotifyReplay: () => false,
    // An id that comes both in this list and as an event is begun once, as the runner passes over
    // ids in flight.
    connected: () => void jobs.catchUp(),
  });
  const release = streams.retain(REMOTE_NODE_ACTION_CHANNEL);
  return () => {
    // Stopped first, so that no event begins a job while the stream is put away; a job already
    // claimed still runs to its receipt.
    jobs.stop();
    release();
    streams.dispose();
  };
}

/** The work itself is loaded with the first job. */
export function useDesktopNodeActions(open: Workspace['open'], cards: CardHostOperations): void {
  // The initialiser runs once, so all renders share one function and with it one loaded module.
  const [execute] = useState(() => {
    let loaded: Promise<Execute> | undefined;
    return async (command: RemoteNodeActionCommand) => {
      // The promise is stored, not its result, so two commands that arrive together wait for the
      // same import.
      loaded ??= import('./execute-desktop-node-action.ts').then(({ createDesktopNodeActions }) =>
        createDesktopNodeActions({ canvas: () => open.getState().canvas, cards }),
      );
      return (await loaded)(command);
    };
  });
  useRemoteDesktopNodeActions(execute);
}
