import { useEffect, useState } from 'react';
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
import { Button } from '../ui/controls/button.tsx';
import { mobileNodeTextField } from './mobile-node-readers.ts';
import type { SerialDraftQueue } from './serial-draft-queue.ts';

/** The words of a text card. They reach the desktop while one still types. */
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
  const key = `${canvas.projectId}:${canvas.canvasId}:${node.id}`;
  const draft = useStore(drafts.drafts, (all) => all.get(key));
  const intent = { action: 'canvas.node.update', summary: '更新节点内容', payload: { nodeId: node.id } };
  const write = async (text: string) => {
    const changed = withNodeData(canvas.getDocument(), node.id, { [field]: text });
    try {
      return await canvas.commitCanonicalDocument(changed, intent);
    } catch (error) {
      // The canvas has the words, and goes on trying. What keeps it from that is told above.
      const kept = nodesById(canvas.getDocument()).get(node.id);
      if (kept && mobileNodeTextField(kept).value === text) return true;
      throw error;
    }
  };
  const shown = draft ?? value;
  const status = useCanvasStore(canvas, (state) => state.status);
  const isStored = draft === undefined && status === 'ready';
  const [written] = useState(() => createStore(() => ({ draft: shown, savedText: value, isDirty: false })));
  useEffect(() => {
    written.setState({ draft: shown, isDirty: !isStored, ...(isStored && { savedText: shown }) });
  }, [written, shown, isStored]);
  // Phones end pages at which nobody looks, also without a connection.
  const keeper = useTextDraftKeeper({
    text: { state: written, write: (text) => void drafts.enqueue(key, text, write) },
    save: async () => (await drafts.pending(key)) !== false,
    projectId: canvas.projectId,
    documentId: `phone:${canvas.canvasId}:${node.id}`,
    canRecover: status === 'ready' && !locked,
  });
  useEffect(() => () => keeper.leave(Promise.resolve()), [keeper]);
  const isUnsaved = draft !== undefined && drafts.pending(key) === false;
  return (
    <div className="mobile-text">
      <textarea
        aria-label={t('文本')}
        value={shown}
        readOnly={locked}
        placeholder={t('写点什么…')}
        onChange={({ target }) => void drafts.enqueue(key, target.value, write)}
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
