// A text card asks the agent to write its text. It is taken at its word only when the text has changed afterwards.

import type { ComposerReference } from '../../config/contracts/agents/composer-references.ts';
import { nodeReference } from '../../config/contracts/agents/composer-references.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../backend/local-backend.ts';
import { TEXT_GENERATION_EVENT, type TextGenerationRequest } from '../chat/text-generation.ts';

export interface TextGenerationChat {
  readonly projectId: string;
  readonly nodes: readonly CanvasNode[];
  /**
   * Checked before isBusy: a chat that is not ready is reported as such even if it is busy as
   * well.
   */
  readonly isReady: boolean;
  /** Answers, or takes in files. */
  readonly isBusy: boolean;
  /** Of the canvas that the conversation belongs to. */
  readonly backend: LocalBackend;
  send(prompt: string, references: readonly ComposerReference[]): Promise<void>;
  /** What the card shows. */
  told(problem: unknown): string;
}

const CHANGED = '文本节点已变化，请重新选择节点后重试。';
const BUSY = 'Agent 正在执行其他任务，请稍后重试。';
const NOT_READY = 'Agent 对话尚未就绪，请稍后重试。';
const NOT_CHECKABLE = '无法核对文本写入结果，请在 Agent 对话中查看执行情况。';
const NOT_WRITTEN = 'Agent 尚未将新正文写回此节点，请在对话中查看原因或重试。';

/** The chat as it is when the card asks, or as it will be once it has opened. */
export function listenTextNodeGenerate(
  chatNow: () => TextGenerationChat | Promise<TextGenerationChat>,
): () => void {
  const onRequest = (event: Event) => {
    const request = (event as CustomEvent<TextGenerationRequest>).detail;
    const chat = chatNow();
    if (!(chat instanceof Promise)) return void answer(request, chat);
    // Accepted at once, as opening the chat may take a while. The answer function accepts again
    // once its checks pass, so the receiver must bear a second call, and a rejection may still
    // follow.
    request.onAccepted();
    chat.then(
      (opened) => answer(request, opened),
      () => request.onRejected(NOT_READY),
    );
  };
  window.addEventListener(TEXT_GENERATION_EVENT, onRequest);
  return () => window.removeEventListener(TEXT_GENERATION_EVENT, onRequest);
}

/**
 * Up to the first await this runs synchronously, so with a chat that is already there the checks
 * and the acceptance happen while the event is being dispatched.
 */
async function answer(request: TextGenerationRequest, chat: TextGenerationChat): Promise<void> {
  const { projectId, nodeId, inputNodeIds = [], onRejected } = request;
  const { nodes, backend, isReady } = chat;
  const prompt = String(request.prompt ?? '').trim();
  const byId = new Map(nodes.map((node) => [node.id, node]));
  if (projectId !== chat.projectId || byId.get(nodeId)?.type !== 'text' || prompt === '') {
    return onRejected(CHANGED);
  }
  if (!isReady || chat.isBusy) return onRejected(isReady ? BUSY : NOT_READY);
  if (!backend.offers('canvasTextRead')) return onRejected(NOT_CHECKABLE);
  request.onAccepted();
  // Asks for a single character, because only the total length and the content hash of the result
  // are used.
  const look = async () =>
    objectOf(await backend.canvasTextRead({ projectId, nodeId, field: 'text', start: 0, length: 1 }));
  try {
    const before = await look();
    // The card itself comes first, duplicates fall away and ids without a node are skipped: card a
    // with inputs b, a, x, where x is gone, gives references to a and b.
    const references = [...new Set([nodeId, ...inputNodeIds])].flatMap((id) => {
      const node = byId.get(id);
      const { title, clipTitle } = dataOf(node);
      return node ? nodeReference(projectId, id, title || clipTitle || id) : [];
    });
    await chat.send(prompt, references);
    const after = await look();
    // Needs both a text and a different hash. The same text written again counts as not written,
    // and so does an emptied card, whose hash has changed but whose length is 0. A missing length
    // becomes NaN and fails the comparison too.
    const isWritten = Number(after.totalLength) > 0 && after.contentHash !== before.contentHash;
    if (isWritten) request.onSettled();
    else onRejected(NOT_WRITTEN);
  } catch (error) {
    // Catches failures of either reading and of the sending, all of which come after the request
    // was accepted.
    onRejected(chat.told(failureOf(error)));
  }
}
