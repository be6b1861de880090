/*
 * Edits the text of one canvas node as a draft that is shown over the stored value until its write
 * has gone through. A keystroke puts the whole text into the queue, which calls `write`; that
 * waits for a pause, takes the newest draft and commits a patched document. A small second store
 * mirrors the shown and the saved text for the draft keeper, whose own writes go through the same
 * queue.
 */
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { nodesById } from '../../config/canvas-model/document/document-index.ts';
import { withNodeData } from '../../config/canvas-model/edits/node-data-patch.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { useCanvasCards } from '../canvas-view/cards/canvas-cards.ts';
import { useCanvasStore } from '../canvas-view/use-canvas-store.ts';
import { useTranslate } from '../i18n/language.tsx';
import type { CanvasStore } from '../model/canvas-store.ts';
import { TextDraftOffer, useTextDraftKeeper } from '../nodes/text/text-draft-offer.tsx';
import { pause } from '../persistence/pause.ts';
import { Button } from '../ui/controls/button.tsx';
import { mobileNodeTextField } from './mobile-node-readers.ts';
import type { SerialDraftQueue } from './serial-draft-queue.ts';

const REST_MS = 1200;
/**
 * Bounds the wait for someone who types without a pause: the words are written after about 15
 * seconds all the same.
 */
const LONGEST_MS = 15_000;
const LOOK_MS = 60;

/** The words of a text card. They reach the desktop whenever one pauses. */
export function MobileTextEditor({
  node,
  canvas,
  drafts,
}: {
  node: CanvasNode;
  canvas: CanvasStore;
  drafts: SerialDraftQueue<string>;
}) {
  const t = useTranslate();
  const { locked } = useCanvasCards();
  const { field, value } = mobileNodeTextField(node);
  // The queue is handed in from above and outlives this editor, so the key names project and
  // canvas besides the node.
  const key = `${canvas.projectId}:${canvas.canvasId}:${node.id}`;
  const draft = useStore(drafts.drafts, (all) => all.get(key));
  const intent = { action: 'canvas.node.update', summary: '更新节点内容', payload: { nodeId: node.id } };
  // A ref, because a wait begun in an earlier render has to see later keystrokes and the leaving
  // of the editor.
  const typing = useRef({ last: 0, isLeft: false });
  /** Each write is a step that undo takes back, and a version of the text: a pause makes one, not a letter. */
  async function rest(): Promise<void> {
    // Keystrokes at 0, 1000 and 2000 ms end the wait at about 3200 ms. Leaving the editor or
    // hurrying the queue ends it at the next look.
    const longest = Date.now() + LONGEST_MS;
    const isTyping = () =>
      !typing.current.isLeft && !drafts.isHurried() && Date.now() < typing.current.last + REST_MS;
    while (isTyping() && Date.now() < longest) await pause(LOOK_MS);
  }
  const write = async (given: string) => {
    await rest();
    // Read after the wait, so that words typed meanwhile are included; `given` is what stood when
    // the write began.
    const text = drafts.drafts.getState().get(key) ?? given;
    const changed = withNodeData(canvas.getDocument(), node.id, { [field]: text });
    try {
      return await canvas.commitCanonicalDocument(changed, intent);
    } catch (error) {
      // The canvas has the words, and goes on trying. What keeps it from that is told above.
      const kept = nodesById(canvas.getDocument()).get(node.id);
      // If the node is gone or holds other text, the error goes on to the queue, which counts the
      // write as failed.
      if (kept && mobileNodeTextField(kept).value === text) return true;
      throw error;
    }
  };
  const shown = draft ?? value;
  const status = useCanvasStore(canvas, (state) => state.status);
  // A missing draft alone does not prove it, since `write` also answers true when the commit
  // failed but the canvas kept the words.
  const isStored = draft === undefined && status === 'ready';
  const [written] = useState(() => createStore(() => ({ draft: shown, savedText: value, isDirty: false })));
  useEffect(() => {
    // `savedText` moves only when the text is stored; in between it stays at the last one known to
    // be.
    written.setState({ draft: shown, isDirty: !isStored, ...(isStored && { savedText: shown }) });
  }, [written, shown, isStored]);
  // Phones end pages at which nobody looks, also without a connection.
  const keeper = useTextDraftKeeper({
    text: { state: written, write: (text) => void drafts.enqueue(key, text, write) },
    // Only `false` means a failed write. With nothing under way the answer is `undefined`, which
    // counts as saved.
    save: async () => (await drafts.pending(key)) !== false,
    projectId: canvas.projectId,
    documentId: `phone:${canvas.canvasId}:${node.id}`,
    canRecover: status === 'ready' && !locked,
  });
  useEffect(() => {
    const { current } = typing;
    // The cleanup sets this flag, and the effect runs again when `keeper` changes, so it is taken
    // back here. Otherwise later typing would be written without a pause.
    current.isLeft = false;
    return () => {
      current.isLeft = true;
      keeper.leave(Promise.resolve());
    };
  }, [keeper]);
  // A draft also stands while its write is waiting, so the notice needs the queue's `false` as
  // well.
  const isUnsaved = draft !== undefined && drafts.pending(key) === false;
  return (
    <div className="mobile-text">
      <textarea
        aria-label={t('文本')}
        value={shown}
        readOnly={locked}
        placeholder={t('写点什么…')}
        onChange={({ target }) => {
          // Set before `enqueue`, which can start the write at once: `rest` looks at this time
          // before its first await, and an old time would end the wait immediately.
          typing.current.last = Date.now();
          void drafts.enqueue(key, target.value, write);
        }}
      />
      <TextDraftOffer keeper={keeper} readOnly={locked} />
      {isUnsaved && (
        <p role="alert">
          {t('还没有保存到电脑。')}
          <Button size="s" onClick={() => void drafts.enqueue(key, draft, write)}>
            {t('重试')}
          </Button>
        </p>
      )}
    </div>
  );
}
