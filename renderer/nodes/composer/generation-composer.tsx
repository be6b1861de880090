import { type ReactNode, useState } from 'react';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { canvasLockedMessage } from '../../canvas-engine/edits/canvas-lock.ts';
import {
  type CardHostOperations,
  useCanvasCards,
  useConnectedInputs,
  useNodeEdits,
} from '../../canvas-view/cards/canvas-cards.ts';
import type { ConnectedReference } from '../../canvas-view/cards/connected-inputs.tsx';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { ownPromptText, transcriptTextPatch } from '../../media-actions/inputs/transcripts.ts';
import { useMediaOperation } from '../../media-generation/operations/use-media-operation.ts';
import { useModelMediaCapabilities } from '../../model-routes/capabilities/use-model-media-capabilities.ts';
import type { GenerationModelOption } from '../../model-routes/generation-model-option.ts';
import { holdsGenerationFailure, wasCancelled } from '../media/generation-failure.ts';
import { NodeGenerationFailure } from '../media/node-generation-failure.tsx';
import { MediaComposer } from './media-composer.tsx';
import { ModelIndexPanel } from './model-index-panel.tsx';
import { NodeComposer } from './node-composer.tsx';
import { hasSettings, NodeSettings } from './node-settings.tsx';
import { useNodeModels } from './use-node-models.ts';
import { usePromptDraft } from './use-prompt-draft.ts';

export interface GenerationComposerProps {
  node: ProjectedNode;
  kind: Exclude<CloudMediaKind, '3d'>;
  referenceControl?: (reference: ConnectedReference, option: GenerationModelOption | undefined) => ReactNode;
}

const WORDS = {
  image: { prompt: '图片提示词', placeholder: '描述你想要的画面…', send: '生成图片' },
  video: { prompt: '视频提示词', placeholder: '描述镜头里发生的事…', send: '生成视频' },
  audio: { prompt: '音频提示词', placeholder: '写下要说的话，或描述你想要的声音…', send: '生成音频' },
};

/** Lets the selected node make its picture, film or sound, where there is somebody to make it. */
export function GenerationComposer(props: GenerationComposerProps) {
  const { onGenerateMedia } = useCanvasCards().host;
  return onGenerateMedia ? <NodeGeneration {...props} onGenerate={onGenerateMedia} /> : null;
}

function NodeGeneration({
  node,
  kind,
  referenceControl,
  onGenerate,
}: GenerationComposerProps & { onGenerate: NonNullable<CardHostOperations['onGenerateMedia']> }) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const { update } = useNodeEdits(node.id);
  const inputs = useConnectedInputs(node.id);
  const models = useNodeModels(node, kind);
  const isBusy = useMediaOperation(node.id, { projectId, canvasId }) !== undefined;
  const [failure, setFailure] = useState<Failure | null>(null);
  const { data } = node;
  // A text that was there before the prompt would be read first.
  const hasText = kind === 'audio' || textOf(data.text) !== '';
  const prompt = usePromptDraft(projectId, ownPromptText(data), (text) =>
    update(hasText ? transcriptTextPatch(data, text) : { prompt: text }),
  );
  const isEmpty = prompt.text.trim() === '' && inputs.referenceText === '';

  const generate = async () => {
    setFailure(null);
    prompt.commit();
    try {
      if (locked) throw canvasLockedMessage('generate');
      await onGenerate(node.id);
    } catch (error) {
      setFailure(failureOf(error));
    }
  };
  const words = WORDS[kind];
  const hasNoModels = models.mediaModelOptions.length === 0;
  const isReading = hasNoModels && models.isPending;
  const { option } = models;
  const capabilities = useModelMediaCapabilities(kind, option, { referenceCount: inputs.references.length });
  const settings = option && (
    <NodeSettings
      node={node}
      kind={kind}
      option={option}
      capabilities={capabilities}
      disabled={locked}
      onUpdate={update}
    />
  );
  return (
    <NodeComposer node={node}>
      <MediaComposer
        kind={kind}
        modelId={models.mediaModelId}
        modelLabel={isReading ? '正在读取模型…' : models.mediaModelLabel}
        modelOptions={models.mediaModelOptions}
        renderModelMenu={hasNoModels && !isReading ? () => <NoModels /> : undefined}
        prompt={prompt.text}
        promptLabel={words.prompt}
        promptPlaceholder={words.placeholder}
        connectedInputs={inputs}
        referenceControl={referenceControl && ((reference) => referenceControl(reference, option))}
        settings={hasSettings(option, capabilities) && settings}
        settingsSummary={ratioOf(data) || capabilities.capabilities?.ratios?.[0] || '设置'}
        disabled={locked}
        busy={isBusy}
        sendDisabled={models.mediaModelId === '' || isEmpty}
        sendLabel={words.send}
        onModelChange={(modelId) => {
          const chosen = models.select(modelId, inputs.references);
          if (chosen) update(chosen.patch);
        }}
        onPromptChange={prompt.write}
        onPromptBlur={prompt.commit}
        onSend={() => void generate()}
      />
      {textOf(data.assetId) !== '' && holdsGenerationFailure(data) && !isBusy && (
        <div className="composer-failure">
          <NodeGenerationFailure node={node} />
        </div>
      )}
      {textOf(data.assetId) !== '' && wasCancelled(data) && !isBusy && (
        <p className="composer-failure" data-quiet="" role="status">
          {t('已取消')}
        </p>
      )}
      {failure && !isToldByCard(data) && (
        <p className="composer-failure" role="alert">
          {t(failure)}
        </p>
      )}
    </NodeComposer>
  );
}

/** Where nothing can generate yet, the menu says how that changes. */
function NoModels() {
  const t = useTranslate();
  return (
    <div className="composer-no-models">
      <p>{t('还没有可用的模型。已下载的模型在哪里？')}</p>
      <ModelIndexPanel label="添加模型" />
    </div>
  );
}

const ratioOf = ({ aspectRatio, ratio }: Record<string, unknown>): string =>
  textOf(aspectRatio) || textOf(ratio);

const isToldByCard = ({ errorMessage, generationFailure }: Record<string, unknown>): boolean =>
  Boolean(errorMessage || generationFailure);
