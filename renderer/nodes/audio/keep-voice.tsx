import { BookmarkPlus } from 'lucide-react';
import { useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { saveDesignedVoiceAsset } from '../../voices/audioVoiceWorkbench.ts';

/** Who speaks in a sound can speak other texts as well. */
export function KeepVoice({ node: { data }, disabled }: { node: ProjectedNode; disabled: boolean }) {
  const t = useTranslate();
  const { projectId, canvasId } = useCanvasCards().editing;
  const [state, setState] = useState<'idle' | 'busy' | 'kept'>('idle');
  const [failure, setFailure] = useState<Failure | null>(null);
  const keep = async () => {
    setState('busy');
    setFailure(null);
    try {
      const name = textOf(data.title).trim() || t('我的录音');
      await saveDesignedVoiceAsset({ projectId, canvasId }, textOf(data.assetId), name);
      setState('kept');
    } catch (error) {
      setState('idle');
      setFailure(failureOf(error));
    }
  };
  return (
    <div className="voice-keep">
      <Button
        size="s"
        look="quiet"
        icon={BookmarkPlus}
        disabled={disabled || state !== 'idle'}
        actionId="canvas.audio-node.keep-voice"
        onClick={() => void keep()}
      >
        {t(state === 'busy' ? '保存并识别中…' : state === 'kept' ? '已存入音色库' : '把这段声音存为音色')}
      </Button>
      {failure && (
        <p className="voice-told" role="alert">
          {t(failure)}
        </p>
      )}
    </div>
  );
}
