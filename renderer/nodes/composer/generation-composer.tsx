/*
 * Draws the composer below a selected image, video or 3D node and decides what its send button
 * does. The node's data and the models known for its kind settle first whether the words change
 * the picture already there or make a new one. That purpose then picks the model list, the
 * placeholder, the test for an empty order and the call behind sending: `redraw` or `generate`.
 * Prompt, model choice, lock and progress live in `useNodeGeneration`; `MediaComposer` draws them,
 * and `GenerationNotices` below it tells how the last run ended.
 */
import { type ReactNode, useMemo } from 'react';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { requireMediaAction } from '../../../config/contracts/media/media-actions.ts';
import type { MediaControlCapabilities } from '../../../config/contracts/models/media-controls.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAmong, USUAL_RATIOS } from '../../../config/contracts/values/aspect-ratio.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ConnectedReference } from '../../canvas-view/cards/connected-inputs.tsx';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { isOwnWorkflow } from '../../model-routes/capabilities/model-capabilities.ts';
import { useModelMediaCapabilities } from '../../model-routes/capabilities/use-model-media-capabilities.ts';
import { modelsForEdit } from '../../model-routes/edit-models.ts';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { GenerationNotices } from './generation-notices.tsx';
import { MediaComposer } from './media-composer.tsx';
import { MissingModelFilesPanel } from './missing-model-files-panel.tsx';
import { ModelIndexPanel } from './model-index-panel.tsx';
import { NodeComposer } from './node-composer.tsx';
import { hasSettings, NodeSettings } from './node-settings.tsx';
import { useNodeGeneration } from './use-node-generation.ts';

export interface GenerationComposerProps {
  node: ProjectedNode;
  kind: 'image' | 'video' | '3d';
  referenceControl?: (reference: ConnectedReference, option: GenerationModelOption | undefined) => ReactNode;
}

/**
 * Indexed by the node's kind, so a kind added to the props needs its words here too.
 */
const WORDS = {
  image: { prompt: '图片提示词', placeholder: '描述你想要的画面…', send: '生成图片' },
  video: { prompt: '视频提示词', placeholder: '描述镜头里发生的事…', send: '生成视频' },
  '3d': { prompt: '3D 模型提示词', placeholder: '描述想要的物体，或连接它的图片…', send: '生成 3D 模型' },
};

/**
 * Both the key for finding models that can edit and, through its label, the sign that the running
 * tool is a redraw.
 */
const REDRAW = requireMediaAction('image.redraw');

const PURPOSES = [
  { value: 'change', label: '修改这张图' },
  { value: 'new', label: '生成新图片' },
] as const;
/**
 * Derived from the items, so the switch can't offer a purpose that the type doesn't know.
 */
type Purpose = (typeof PURPOSES)[number]['value'];

/** What is written beside a picture: mostly how it is to change. Where the words have made the picture, another one like it. */
function purposeOf(node: ProjectedNode): Purpose {
  // A stored choice wins. Any other value counts as no choice, and the picture's origin decides: a
  // node that is its own `sourceNodeId` starts with 'new', a picture from elsewhere with 'change'.
  const { generationMode: chosen } = dataOf(node);
  if (chosen === 'change' || chosen === 'new') return chosen;
  return objectOf(node.data.provenance).sourceNodeId === node.id ? 'new' : 'change';
}

/** Lets the selected node make its picture or film, where there is somebody to make it. */
export function GenerationComposer(props: GenerationComposerProps) {
  const { onGenerateMedia } = useCanvasCards().host;
  // The check stands in a component of its own, so that the hooks of `NodeGeneration` run in full
  // or not at all.
  return onGenerateMedia ? <NodeGeneration {...props} /> : null;
}

function NodeGeneration({ node, kind, referenceControl }: GenerationComposerProps) {
  const generation = useNodeGeneration(node, kind);
  const { models, inputs, prompt, locked, isBusy } = generation;
  const data = dataOf(node);
  const words = WORDS[kind];
  const hasPicture = kind === 'image' && Boolean(data.assetId);
  const { mediaModelOptions: known } = models;
  // Empty for films, 3D models and nodes without a picture. That leaves `purpose` undefined below,
  // so the switch isn't drawn and sending generates.
  const changing = useMemo(() => (hasPicture ? modelsForEdit(REDRAW, known) : []), [hasPicture, known]);
  const purpose = changing.length > 0 ? purposeOf(node) : undefined;
  // False as well where no known model can redraw: a stored 'change' has no effect until there is
  // one.
  const isChange = purpose === 'change';
  // Cloud services make 3D models for agents only: their results have no way into a node.
  const options = isChange ? changing : known.filter(({ origin }) => kind !== '3d' || origin === 'local');
  const hasNoModels = options.length === 0;
  // Pictures and films that are made anew keep the node's model even if the list lacks it. For a
  // change or a 3D model it has to be among the options. Otherwise the id becomes empty, which
  // disables sending and lets `MediaComposer` lead to the model menu instead.
  const isOffered = !(kind === '3d' || isChange) || options.some(({ id }) => id === models.mediaModelId);
  const modelId = isOffered ? models.mediaModelId : '';
  const modelLabel = isOffered ? models.mediaModelLabel : hasNoModels ? '请添加模型' : '选择模型';
  // A change needs words, whatever is connected. A 3D model can also come from a connected picture
  // alone: with no prompt and one reference, `isEmpty` is false.
  const isEmpty = isChange
    ? !generation.hasWords
    : generation.isEmpty && (kind !== '3d' || inputs.references.length === 0);
  const { option } = models;
  const placeholder = isChange ? '想怎么改这张图？' : hasPicture ? '描述一张新图片…' : words.placeholder;
  // The number of connected references is part of the question, so connecting one more asks again.
  const capabilities = useModelMediaCapabilities(kind, option, { referenceCount: inputs.references.length });
  const { ratios } = capabilities.capabilities ?? {};
  // Built before it is known whether it will be shown: a change hides the settings, and so does an
  // option for which `hasSettings` finds none.
  const settings = option && (
    <NodeSettings
      node={node}
      kind={kind}
      option={option}
      capabilities={capabilities}
      disabled={locked}
      onUpdate={generation.update}
    />
  );
  return (
    <NodeComposer node={node}>
      <MediaComposer
        kind={kind}
        modelId={modelId}
        modelLabel={modelLabel}
        modelOptions={options}
        isReadingModels={models.isPending}
        renderModelMenu={hasNoModels ? () => <NoModels /> : undefined}
        prompt={prompt.text}
        promptLabel={words.prompt}
        promptPlaceholder={placeholder}
        connectedInputs={inputs}
        referenceControl={referenceControl && ((reference) => referenceControl(reference, option))}
        purpose={
          purpose && (
            <SegmentedChoice
              label="文字的用途"
              value={purpose}
              items={PURPOSES}
              disabled={locked}
              actionId="canvas.image-node.purpose"
              onChange={(generationMode) => generation.update({ generationMode })}
            />
          )
        }
        settings={!isChange && hasSettings(option, capabilities) && settings}
        settingsSummary={
          (isOwnWorkflow(option)
            ? sizeOf(data, capabilities.capabilities)
            : ratioAmong(ratios ?? USUAL_RATIOS, data)) ||
          ratios?.[0] ||
          '设置'
        }
        disabled={locked}
        busy={isBusy}
        busyLabel={generation.tool === REDRAW.label ? '修改中' : generation.tool}
        sendDisabled={modelId === '' || isEmpty}
        sendLabel={isChange ? '修改图片' : words.send}
        onModelChange={generation.chooseModel}
        onPromptChange={prompt.write}
        onPromptBlur={prompt.commit}
        onSend={() => void (isChange ? generation.redraw() : generation.generate())}
      >
        {option?.product && <MissingModelFilesPanel product={option.product} disabled={locked} />}
      </MediaComposer>
      <GenerationNotices node={node} generation={generation} />
    </NodeComposer>
  );
}

/** Where nothing can generate yet, the menu says how that changes. */
export function NoModels() {
  const t = useTranslate();
  return (
    <div className="composer-no-models">
      <p>{t('还没有可用的模型。已下载的模型在哪里？')}</p>
      <ModelIndexPanel label="添加模型" />
    </div>
  );
}

/** Where there is a single one. */
function sizeOf({ mediaControls = {} }: NodeData, { controls = [] }: MediaControlCapabilities = {}) {
  // What the node stores goes before the default of the model's control. With a stored width of
  // 1024 and a default height of 768 the summary reads 1024 × 768.
  const sides = ['width', 'height'].map(
    (side) => mediaControls[side] ?? controls.find(({ key }) => key === side)?.default,
  );
  // Half a size is none: if a side is missing or 0, the summary falls back to the first ratio, or
  // to the plain word for settings.
  return sides.every(Boolean) ? sides.join(' × ') : undefined;
}
