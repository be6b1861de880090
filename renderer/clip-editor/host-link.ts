// What this page and the workspace around it say to each other, as "plugins/clip-studio/README.md" tells it.
import { createStore } from 'zustand/vanilla';
import type { Point } from '../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject, objectOf } from '../../config/contracts/json-values.ts';
import type { Language } from '../../config/contracts/messages/message-table.ts';
import {
  BREVLO_MESSAGE_CHANNEL,
  type ClipExportRequest,
  type ClipMediaType,
  type HostMessageBody,
} from '../../config/contracts/plugins/clip-editor-messages.ts';
import type { TimelineMediaEntry } from '../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { toMilliseconds } from '../../config/contracts/values/number-grid.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import { type ClipEditor, createClipEditor } from './editor.ts';
import { withFilm } from './film/film.ts';
import { createMediaStore } from './player/media.ts';
import { createPlayer, type Player } from './player/player.ts';

/**
 * The export that the page follows, from the request until it is dismissed. Without "end" it is
 * still running.
 */
export interface ExportState {
  /**
   * Progress and results that carry another id are dropped, so a dismissed export can't change the
   * state of a newer one.
   */
  readonly requestId: string;
  readonly format: string;
  /** From 0 to 1, once it is known. */
  readonly done?: number;
  readonly end?: { readonly ok: true } | { readonly ok: false; readonly error: string };
}

interface Wish {
  readonly medium: TimelineMediaEntry;
  /** Where it was dropped on this page. */
  readonly point: Point | undefined;
  /** The clip that it takes the place of. */
  readonly replaces: string | undefined;
}

export type HostLink = ReturnType<typeof connectToHost>;
/** A title is told while it is being written: whatever happens, no more is lost than was typed since. */
const WRITING_MS = 1000;

/**
 * The listener compares the channel before it casts to this type; "take" compares the session for
 * everything but host.init.
 */
type HostMessage = HostMessageBody & { channel: unknown; sessionId: string };

/**
 * Builds the stores of the page and listens to the host. The session is empty until host.init
 * brings one, and each message sent carries the session of that moment.
 */
export function connectToHost(host: Window) {
  const media = createMediaStore();
  // "report" is hoisted, but "told" and "reports" below are not set yet at this point, so the
  // editor must not call back while it is being created.
  const editor = createClipEditor((project) => report('user.edit', project));
  const player = createPlayer(editor, media);
  const language = createStore<Language>(() => (navigator.language.startsWith('zh') ? 'zh' : 'en'));
  const look = createStore<Readonly<Record<string, string>>>(() => ({}));
  /** Chosen beside this page, to be put in. */
  const wished = createStore<Wish | null>(() => null);
  const offered = createStore<{ media: readonly TimelineMediaEntry[] }>(() => ({ media: [] }));
  const exporting = createStore<ExportState | null>(() => null);
  /** What the host may not have seen yet. They share most of what they hold. */
  const told = new Map<number, JsonObject>();
  let sessionId = '';
  // The project of the latest host.init, to compare with when the host names no report that is
  // still kept.
  let given: JsonObject | undefined;
  // Counts on through every host.init and is never reset, so a number stands for one report as
  // long as the page lives. The first is 1.
  let reports = 0;
  let load: number | undefined;

  const send = (message: object) =>
    host.postMessage({ channel: BREVLO_MESSAGE_CHANNEL, sessionId, ...message }, '*');

  // Each state that is sent is also kept under its number, because a later host.init may name the
  // one that the host holds. Only "user.edit" marks it as dirty.
  function report(reason: string, project = editor.view.getState().project, more: object = {}): void {
    reports += 1;
    told.set(reports, project);
    const dirty = reason === 'user.edit';
    // Before a host.init has brought a load there is nothing to count within, so the number is
    // left out too.
    const place = load === undefined ? {} : { load, report: reports };
    send({ type: 'editor.state', project, reason, dirty, ...place, ...more });
  }

  /** A title that is being written belongs to the film, and its writer goes on. */
  const withWriting = (): JsonObject => {
    const { project, film, isTyping } = editor.view.getState();
    return isTyping ? withFilm(project, film) : project;
  };

  // One timer at a time, and the film is read when it fires, not when it is set: keys at 0, 300
  // and 900 ms make one report at 1000 ms with the text of that moment.
  let isTelling = false;
  editor.view.subscribe(({ film, isTyping }, before) => {
    // One that was left empty is told once more: it keeps the text that it had.
    const isChanged = isTyping ? film !== before.film : before.isTyping;
    if (!isChanged || isTelling) return;
    isTelling = true;
    setTimeout(() => {
      isTelling = false;
      const project = withWriting();
      // Compared by identity: if an edit has already sent this very project during the wait, it
      // isn't sent again.
      if (project !== told.get(reports)) report('user.edit', project);
    }, WRITING_MS);
  });

  // Runs are not queued: while one waits for a medium, later messages are already handled.
  async function take(message: HostMessage): Promise<void> {
    if (message.type === 'host.init') {
      // Session and load have to be set before the reports below, which carry both.
      ({ sessionId } = message);
      load = message.load;
      language.setState(message.language.startsWith('zh') ? 'zh' : 'en', true);
      if (message.look) look.setState(message.look, true);
      const { report: held = 0 } = message;
      // It may hold no report at all, but what was shown before.
      const known = told.get(held) ?? given;
      given = message.project;
      // What is older than the held report is no longer needed, but that one stays, since the next
      // host.init may name it again. With 3 held out of 1 to 5, 1 and 2 go.
      for (const number of told.keys()) if (number < held) told.delete(number);
      const hasMore = editor.load(message.project, known, message.readOnly);
      // The host's own project is reported first and what goes beyond it second, so that the last
      // number belongs to the newest state.
      report('host.init', message.project);
      if (hasMore) report('user.edit', withWriting());
    } else if (message.sessionId !== sessionId) {
      return;
    } else if (message.type === 'host.asset') {
      const { mediaId, name, words } = message;
      const source = 'file' in message ? message.file : { url: message.address, type: message.mimeType };
      // A failure becomes false instead of ending the run, so the host gets its answer either way.
      const isPlayable = await media.add(mediaId, name, source, words).then(
        () => true,
        (error) => {
          console.warn(`[clip-editor] ${name} can't be played`, error);
          return false;
        },
      );
      send({ type: 'editor.asset-result', mediaId, ok: isPlayable });
    } else if (message.type === 'host.insert') {
      // The wish is set only once the medium is here, so whoever takes it up can use the medium at
      // once.
      await media.arrived(message.medium.id);
      const { medium, point, replaces } = message;
      wished.setState({ medium, point, replaces }, true);
    } else if (message.type === 'host.media') {
      offered.setState({ media: message.media });
    } else if (message.type === 'host.persistence-request') {
      const { requestId } = message;
      // The state goes out before the readiness: messages between two windows arrive in order, so
      // the host has the project when it reads that it is ready.
      report('host.persistence', withWriting(), { requestId });
      send({ type: 'editor.persistence-ready', requestId, ok: true });
    } else if (message.type === 'host.call') {
      const { callId, method, params } = message;
      const result = answerCall(method, objectOf(params), editor, player);
      send({
        type: 'editor.result',
        callId,
        ...(result ? { ok: true, result } : { ok: false, error: `${method} is not known here` }),
      });
    } else if (message.type === 'host.export-progress') {
      const { requestId, done } = message;
      const running = exporting.getState();
      // With no export running the id is compared with undefined and doesn't match.
      if (requestId === running?.requestId) exporting.setState({ ...running, done });
    } else if (message.type === 'host.export-result') {
      const running = exporting.getState();
      if (message.requestId !== running?.requestId) return;
      // Merged into the state, so id, format and the last progress stay.
      exporting.setState({
        ...running,
        end: message.ok ? { ok: true } : { ok: false, error: message.error },
      });
    }
  }

  addEventListener('message', ({ source, data }) => {
    if (source === host && objectOf(data).channel === BREVLO_MESSAGE_CHANNEL) void take(data as HostMessage);
  });

  return Object.freeze({
    editor,
    media,
    player,
    language,
    look,
    wished,
    /** What the canvas has. */
    offered,
    exporting,
    begin: () => send({ type: 'editor.ready', takes: ['addresses', 'media'] }),
    requestMedium: (mediaId: string, clipId: string) =>
      send({ type: 'editor.medium-request', mediaId, clipId }),
    save: () => send({ type: 'editor.save-request' }),
    addFile: (mediaId: string, name: string, mediaType: ClipMediaType, blob: Blob) =>
      send({ type: 'editor.asset', mediaId, name, mediaType, blob }),
    export(request: ClipExportRequest): void {
      const requestId = randomUUID();
      // Replaces the whole state, so neither the progress nor the end of an earlier export is left
      // in it.
      exporting.setState({ requestId, format: request.format }, true);
      send({ type: 'editor.export', requestId, request });
    },
    /** What was exported last becomes a file of its user's own. */
    saveExport(): void {
      const running = exporting.getState();
      if (running) send({ type: 'editor.export-save', requestId: running.requestId });
    },
    cancelExport(): void {
      const running = exporting.getState();
      // A finished export has nothing to cancel, so the host is told only of a running one. The
      // state is cleared in both cases, and what still arrives for it is dropped.
      if (running && !running.end) send({ type: 'editor.export-cancel', requestId: running.requestId });
      exporting.setState(null, true);
    },
  });
}

/** For agents, and for who takes pictures of the film. */
function answerCall(
  method: string,
  { action, fromSec, toSec }: JsonObject,
  editor: ClipEditor,
  player: Player,
): object | undefined {
  // A function, because the playhead may have moved between the call and the answer.
  const playheadSec = () => toMilliseconds(editor.playhead.getState());
  if (method === 'preview.state') {
    return { playheadSec: playheadSec(), playbackState: player.rate.getState() === 0 ? 'paused' : 'playing' };
  }
  // Undefined stands for an unknown method, and "take" turns it into an error.
  if (method !== 'project.view') return method === 'project.get' ? editor.view.getState().project : undefined;
  if (action === 'seek' && isFiniteNumber(toSec)) editor.seek(toSec);
  if (action === 'pause') player.pause();
  if (action === 'play') {
    // The seek has to come before playing. With fromSec 2 and toSec 5 it goes to 2 and then plays
    // at rate 1 with 5 as the end.
    if (isFiniteNumber(fromSec)) editor.seek(fromSec);
    player.play(1, isFiniteNumber(toSec) ? toSec : undefined);
  }
  return { ok: true, action, playheadSec: playheadSec(), detail: `${action} at ${playheadSec()}s` };
}
