/*
 * Offers to keep the voice of a sound in the voice library, under the title of its node.
 * useAttempt runs the saving and tells whether it is under way or what went wrong.
 */
import { BookmarkPlus } from 'lucide-react';
import { useState } from 'react';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { saveDesignedVoiceAsset } from '../../media-generation/voices/audioVoiceWorkbench.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';

/** Who speaks in a sound can speak other texts as well. */
export function KeepVoice({ node, disabled }: { node: ProjectedNode; disabled: boolean }) {
  const { title = '', assetId = '' } = dataOf(node);
  const t = useTranslate();
  const { projectId, canvasId } = useCanvasCards().editing;
  // Known to this component alone, so the button is offered again once the panel has been closed
  // and reopened.
  const [isKept, setKept] = useState(false);
  const { isBusy, problem, attempt } = useAttempt();
  const keep = () =>
    attempt(async () => {
      // A title of nothing but spaces counts as none and gives way to the translated default.
      const name = title.trim() || t('我的录音');
      await saveDesignedVoiceAsset({ projectId, canvasId }, assetId, name);
      // Reached only if the saving did not throw, so after a failure the button can be pressed
      // again.
      setKept(true);
    });
  return (
    <div className="voice-keep">
      <Button
        size="s"
        look="quiet"
        icon={BookmarkPlus}
        disabled={disabled || isBusy || isKept}
        actionId="canvas.audio-node.keep-voice"
        onClick={() => void keep()}
      >
        {t(isBusy ? '保存并识别中…' : isKept ? '已存入音色库' : '把这段声音存为音色')}
      </Button>
      {problem && (
        <p className="voice-told" role="alert">
          {t(problem)}
        </p>
      )}
    </div>
  );
}
