/*
 * Turns what cards, editors and the start of a project ask for into work for the active
 * conversation: text and references in the composer, or a message sent at once. The window
 * listeners are set up once per mount and read the newest threads, canvas and translation through
 * a ref, so they follow a change of canvas. Work that needs a conversation shows the chat,
 * hydrates the threads if they aren't ready and then takes the active one. Refusal or acceptance
 * is written into the event or its detail before the first wait, since dispatching is synchronous
 * and the sender can look right afterwards.
 */
import { useEffect, useRef } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import {
  type ComposerReference,
  nodeReference,
} from '../../../config/contracts/agents/composer-references.ts';
import { messagePromptTokens } from '../../../config/contracts/agents/composer-tokens.ts';
import { failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { type AgentService, type AgentThreads, goOnWithInterrupted } from '../../agent/agentService.ts';
import { readChosenProvider } from '../../agent-chat/provider-choice.ts';
import { listenTextNodeGenerate } from '../../agent-chat/text-node-generate.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import { ADD_TO_CHAT_EVENT } from '../../chat/add-to-chat.ts';
import {
  COMPOSER_REQUEST_EVENT,
  type ComposerRequest,
  takeWaitingComposerRequest,
} from '../../chat/composer-request.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { AGENT_NODE_REQUEST_EVENT, type AgentNodeRequest } from '../../nodes/toolbar/agent-hand-off.ts';
import { showToast } from '../../ui/notices/toasts.ts';

export interface ChatDoors {
  threads: AgentThreads;
  canvas: CanvasStore;
  canvasId: string;
  /** The canvas can be worked on. */
  isOpen: boolean;
  showChat(): void;
}

/** Brings a conversation of this canvas into sight. */
export const SELECT_THREAD_EVENT = 'quillion:select-thread';

/**
 * A request that brings files or wants to be submitted is accepted only for a node of this custom
 * type.
 */
const DRAWING = 'builtin-drawing-animation';

/** Takes what cards and editors hand to the conversation beside them. */
export function useChatDoors(doors: ChatDoors): void {
  const t = useTranslate();
  // Replaced on each render. Handlers that took the values from their closure would stay with the
  // canvas of the first render, as their effect has no dependencies.
  const newest = useRef({ ...doors, t });
  newest.current = { ...doors, t };
  const { threads, canvas, canvasId, isOpen } = doors;
  useEffect(() => {
    // A request may have been left before this canvas was ready. It is asked for only once the
    // canvas is open, and again when the canvas or its threads change.
    const request = isOpen ? takeWaitingComposerRequest(canvas.projectId, canvasId) : undefined;
    if (request) void beginWith(request, threads, newest.current.showChat);
  }, [threads, canvas, canvasId, isOpen]);
  useEffect(() => {
    // Going on is an extra: a failure here is dropped and doesn't disturb the user.
    if (isOpen) void goOnWithInterrupted(threads, readChosenProvider).catch(() => {});
  }, [threads, isOpen]);
  useEffect(() => {
    // One signal ends all listeners added through `listen`, so none has to be removed by name.
    const stop = new AbortController();
    const listen = <Detail>(name: string, take: (detail: Detail, event: Event) => void) =>
      window.addEventListener(name, (event) => take((event as CustomEvent<Detail>).detail, event), {
        signal: stop.signal,
      });
    const active = () => newest.current.threads.state.getState().active;
    // Files still being imported count as busy too, even when no turn is running.
    const isBusy = (service: AgentService) =>
      service.isBusy() || service.composer.state.getState().importing > 0;

    // Undefined when the node is no longer in the open canvas, which callers take as a reason to
    // stop.
    function referenceTo(nodeId: string): ComposerReference | undefined {
      const { canvas, t: translate } = newest.current;
      const node = nodesById(canvas.getDocument()).get(nodeId);
      if (!node) return undefined;
      const title = nodeDisplayTitle(node, nodeTypeLabel(node.type));
      return nodeReference(canvas.projectId, nodeId, shownNodeTitle(title, node.type, translate));
    }

    /** Also when nobody has looked at the conversations yet. */
    async function opened(): Promise<AgentService> {
      const { threads, showChat } = newest.current;
      showChat();
      if (threads.state.getState().status !== 'ready') await threads.hydrateProject();
      const service = active();
      if (!service) throw failure('AGENT_CHAT_NOT_READY');
      return service;
    }

    // Goes past the composer field, so what the user has written there stays. Without a
    // conversation or a chosen model it throws, and the caller has to report that.
    async function send(prompt: string, references: readonly ComposerReference[]): Promise<void> {
      const service = active();
      const chosen = await readChosenProvider();
      if (!service || !chosen) throw failure('AGENT_MODEL_MISSING');
      const tokens = messagePromptTokens({ commandText: prompt, references, overrideText: prompt });
      await service.send({ tokens, references, annotations: [] }, chosen);
    }

    const report = (error: unknown) => showToast(failureOf(error), { tone: 'error' });

    listen<{ nodeId: string }>(ADD_TO_CHAT_EVENT, ({ nodeId }) => {
      // Made before the chat opens, so the reference is to the node as it stood when the event
      // came.
      const reference = referenceTo(nodeId);
      if (!reference) return;
      void opened().then((service) => {
        service.composer.addReference(reference);
        // Waits a frame so that the field can be on the page before the caret is put into it.
        requestAnimationFrame(writeOn);
      }, report);
    });

    listen<{ projectId: string; threadId: string }>(SELECT_THREAD_EVENT, ({ projectId, threadId }) => {
      const { canvas, threads, showChat } = newest.current;
      // Threads are selected only within the project that is open; an event for another one is
      // ignored.
      if (canvas.projectId !== projectId) return;
      showChat();
      void threads.select(threadId);
    });

    listen<AgentNodeRequest>(AGENT_NODE_REQUEST_EVENT, (request, event) => {
      const { projectId, nodeId, prompt } = request;
      const service = active();
      const reference = referenceTo(nodeId);
      newest.current.showChat();
      // Without an active conversation nothing can be busy, and the request goes on to `opened`.
      // An error that already stands on the request stops it below just as this one does.
      if (service && isBusy(service)) request.deliveryError = finding('AGENT_CHAT_BUSY');
      if (!reference || projectId !== reference.projectId || request.deliveryError) return;
      event.preventDefault();
      // A conversation that can't be opened is told in a toast, as there is no composer to show
      // it; a failed message is reported in the composer itself.
      void opened().then(
        ({ composer }) => send(prompt, [reference]).catch((error) => composer.report(error)),
        report,
      );
    });

    listen<ComposerRequest>(COMPOSER_REQUEST_EVENT, (request) => {
      const { canvas, canvasId } = newest.current;
      const { target, prompt = '', submit = false, nodeId = '', attachmentFiles = [] } = request;
      const isOurs =
        target.surface === 'canvas' && target.projectId === canvas.projectId && target.canvasId === canvasId;
      // An accepted request is left alone, so it isn't carried out twice.
      if (!isOurs || request.accepted) return;
      // Mere text needs no node: it is put into the field and left for the user to send.
      if (!submit && attachmentFiles.length === 0) {
        request.accepted = true;
        void opened().then((service) => {
          if (prompt) service.composer.append(prompt);
          requestAnimationFrame(writeOn);
        }, report);
        return;
      }
      const node = nodesById(canvas.getDocument()).get(nodeId);
      const reference = referenceTo(nodeId);
      const service = active();
      // The missing reference is checked first, so `dataOf` is reached only with a node that
      // exists.
      if (!reference || dataOf(node).customNodeTypeId !== DRAWING) {
        request.deliveryError = finding('DRAWING_NODE_CHANGED');
      } else if (service && isBusy(service)) {
        request.deliveryError = finding('AGENT_CHAT_BUSY');
      } else {
        // Set before the chat opens. What fails later is told in a toast and no longer through
        // `deliveryError`.
        request.accepted = true;
        void opened().then((open) => takeOver(open, reference, prompt, attachmentFiles, submit), report);
      }
    });

    async function takeOver(
      { composer, submit }: AgentService,
      reference: ComposerReference,
      prompt: string,
      files: readonly File[],
      isSent: boolean,
    ): Promise<void> {
      // Half a thought of its user isn't sent with it, and stands in the field again afterwards.
      const written = isSent ? composer.depart() : undefined;
      // However this ends, by a failed import, a missing model, an error or a message sent, the
      // `finally` gives the user's own words back.
      try {
        // What was handed over stays in the field whatever becomes of the files.
        composer.append(prompt);
        composer.addReference(reference);
        // The files have to be in before anything is submitted. An import that doesn't succeed
        // ends here, and so does a request that was only to be prepared.
        if (!(await composer.importComposerFiles(files, undefined, true)) || !isSent) return;
        const chosen = await readChosenProvider();
        if (chosen) await submit(chosen);
      } finally {
        written?.settle(false);
      }
    }

    // Nodes, readiness and busyness are those of the moment of the call, while `send` looks up the
    // active conversation when it is used.
    const writer = (service: AgentService) => {
      const { canvas, canvasId, threads, t: translate } = newest.current;
      const { projectId } = canvas;
      return {
        projectId,
        nodes: canvas.getDocument().nodes,
        isReady: threads.state.getState().status === 'ready',
        isBusy: isBusy(service),
        backend: getLocalBackend({ projectId, canvasId }),
        send,
        told: (problem: unknown) => translate(problem as Parameters<typeof translate>[0]),
      };
    };
    // Answers at once if a conversation is active, and otherwise with a promise that waits for
    // one.
    const stopTexts = listenTextNodeGenerate(() => {
      const service = active();
      newest.current.showChat();
      return service ? writer(service) : opened().then(writer);
    });
    return () => {
      stop.abort();
      stopTexts();
    };
  }, []);
}

/** Behind what stands in the field. */
function writeOn(): void {
  const field = document.querySelector<HTMLElement>('.chat-composer-text');
  if (!field) return;
  field.focus({ preventScroll: true });
  // Selecting everything and collapsing to the end puts the caret behind the last character.
  getSelection()?.selectAllChildren(field);
  getSelection()?.collapseToEnd();
}

/** The first words of a project, with the files that were chosen for them. What can't be sent stays in the field. */
async function beginWith(
  { prompt = '', attachmentFiles = [] }: ComposerRequest,
  threads: AgentThreads,
  showChat: () => void,
): Promise<void> {
  showChat();
  if (threads.state.getState().status !== 'ready') await threads.hydrateProject();
  const service = threads.state.getState().active;
  if (!service) return;
  // The words go in before the files are attached, so they are in the field even if a file fails.
  if (prompt) service.composer.append(prompt);
  const isWhole = await service.composer.attachForSending(attachmentFiles);
  const chosen = await readChosenProvider();
  // Where these words stood is gone: one writes on beside the canvas.
  if (document.activeElement === document.body) {
    writeOn();
  }
  if (isWhole && chosen) await service.submit(chosen);
}
