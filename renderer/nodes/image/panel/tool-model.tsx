import { useRef } from 'react';
import { useConnectedInputs, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { useNodeModels } from '../../composer/use-node-models.ts';
import { waysToMoreModels } from '../../composer/ways-to-models.ts';
import { ToolSelect } from '../fields/tool-select.tsx';
import type { OfferedTool } from './offered-tools.ts';

export interface ToolModelProps {
  node: ProjectedNode;
  /** Nothing where the node's own model does it. */
  models: OfferedTool['models'];
  disabled: boolean;
}

/** Chooses the model of the node, as its composer does. */
export function ToolModel({ node, models, disabled }: ToolModelProps) {
  const t = useTranslate();
  const { references } = useConnectedInputs(node.id);
  const { update } = useNodeEdits(node.id);
  const { mediaModelId, select } = useNodeModels(node, 'image');
  // Once one is chosen, it can still be seen, and another one taken.
  const offered = useRef(models);
  if (models) offered.current = models;
  if (!offered.current) return null;
  const options = offered.current.map(({ id, label, detail }) => ({
    value: id,
    label: detail ? `${label} · ${t(detail)}` : label,
  }));
  const isChosen = options.some(({ value }) => value === mediaModelId);
  return (
    <ToolSelect
      label="模型"
      value={isChosen ? mediaModelId : ''}
      options={isChosen ? options : [{ value: '', label: '选择模型', disabled: true }, ...options]}
      disabled={disabled}
      actionId="canvas.image-tool.model"
      onChange={(modelId) => {
        const chosen = select(modelId, references);
        // What a tool has used last would be taken before it.
        if (chosen) update({ ...chosen.patch, imageActionProducts: undefined });
      }}
    />
  );
}

/** In place of a model, where nothing can do it yet. */
export function FirstModel({ node }: Pick<ToolModelProps, 'node'>) {
  const t = useTranslate();
  const { mediaModelOptions } = useNodeModels(node, 'image');
  const [way] = waysToMoreModels('image', mediaModelOptions);
  return (
    <div className="tool-problem" role="status">
      <p>{t('按文字修改图片，需要先添加一个能改图的模型。')}</p>
      {way && (
        <Button size="s" actionId="canvas.image-tool.first-model" onClick={() => way.onSelect?.()}>
          {t(way.label)}
        </Button>
      )}
    </div>
  );
}
