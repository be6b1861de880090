/*
 * Draws a node that no longer sets anything: a notice says where models are chosen now, and a
 * button opens those settings. The card takes nothing from the node itself and only hands its
 * props on to the shared frame.
 */
import { Cpu } from 'lucide-react';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { openGenerationModels } from '../../settings/open-model-settings.ts';
import { Button } from '../../ui/controls/button.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';

/** Models are chosen where they are used; older canvases hold a node for them. */
export function RetiredModelRouteNodeCard(props: NodeCardProps) {
  const t = useTranslate();
  const body = (
    <div className="retired-model">
      <p>{t('请在输入区“模型”或设置中的图像、视频、音频分类选择所需模型。此节点已停止使用。')}</p>
      <Button size="s" onClick={() => openGenerationModels()}>
        {t('打开模型设置')}
      </Button>
    </div>
  );
  // The heading is a fixed notice and not the node's own title.
  return renderNodeFrame(props, t('模型设置已更新'), Cpu, body, 'model', {
    actionId: 'canvas.global-model-route-node.root',
  });
}
