/*
 * Shows a notice while clips of the editor's card lag behind their shots, and renews them at one
 * press. The count comes from the document as rendered, but the renewal saves the editor's open
 * work first and then reads the document afresh. The new state is committed together with the one
 * it was made from. A failed commit is thrown into `attempt`, whose `problem` is shown beside the
 * button.
 */
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { readPluginNodeState } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import { countOutdatedClips, withNewestMedia } from '../../../config/canvas-model/story/newest-media.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { scopedToCanvas } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { commitPluginSurfaceState } from '../editing/commit-plugin-state.ts';
import type { PluginEditorProps } from '../editor-host/plugin-editor-props.ts';
import type { BrevloEditor } from './brevlo-editor.ts';

const PLUGIN = 'clip-studio';

interface NewestMediaNoticeProps
  extends Pick<PluginEditorProps, 'canvas' | 'document' | 'node' | 'readOnly'> {
  editor: Pick<BrevloEditor, 'flush'>;
}

/** A shot was made anew while its clip shows the earlier one: one press, or the next export is yesterday's film. */
export function NewestMediaNotice({ canvas, document, node, readOnly, editor }: NewestMediaNoticeProps) {
  const t = useTranslate();
  const { isBusy, problem, attempt } = useAttempt();
  // The card is taken from the document by its id, and the `node` prop serves only where the
  // document has none.
  const count = countOutdatedClips(document, nodesById(document).get(node.id) ?? node);
  // Stands after the hooks, which must run in the same order at each rendering.
  if (count === 0) return null;

  async function renew(): Promise<void> {
    // Must come before the document is read: edits that the editor still holds would otherwise be
    // missing from the state that is renewed.
    await editor.flush();
    const now = canvas.getDocument();
    // The card may have been deleted during the flush; then there is nothing to renew.
    const card = nodesById(now).get(node.id);
    if (!card) return;
    // `based` and `state` come from the same reading of the card. Taking `based` from the rendered
    // `node` instead could pair the new state with an older one.
    const committed = await commitPluginSurfaceState({
      canvas,
      backend: scopedToCanvas(getLocalBackend(), canvas),
      nodeId: node.id,
      pluginId: PLUGIN,
      based: readPluginNodeState(card, PLUGIN),
      state: readPluginNodeState(withNewestMedia(now, card), PLUGIN) ?? {},
      summary: '剪辑台换成镜头的新内容',
    });
    if (!committed.ok) throw thrown(committed.failure);
  }

  return (
    <p className="clip-editor-notice" role="status">
      {t('{count} 个片段的镜头已有新内容。', { count })}
      <Button
        size="s"
        busy={isBusy}
        disabled={readOnly}
        actionId="canvas.clip-editor.renew"
        onClick={() => void attempt(renew)}
      >
        {t('换成新内容')}
      </Button>
      {problem && t(problem)}
    </p>
  );
}
