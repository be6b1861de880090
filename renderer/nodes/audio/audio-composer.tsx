/*
 * Assembles the composer for a sound from parts that depend on the selected model. AudioComposer
 * finds the model's option, reads its voices and calls one of four builders: plain, workflow,
 * product or speech. What the builder returns is laid over the given props of a single
 * MediaComposer. Before that, the usual voice is filled into the data that the builders see, and
 * updates are wrapped so that voices are remembered. For speech, one calculation of what is needed
 * feeds the settings, the send lock and the voice area below the prompt.
 */
import { type ReactNode, type RefObject, useRef, useState } from 'react';
import { cloudWorkflowCapabilities } from '../../../config/contracts/cloud-workflow/request.ts';
import { pick } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { nodeProductSelection } from '../../media-actions/products/product-selection.ts';
import { productAudioModes } from '../../media-generation/voices/audio-models.ts';
import { prepareSelectedSpeech } from '../../media-generation/voices/audioVoiceWorkbench.ts';
import {
  useAudioVoiceCatalog,
  type VoiceCatalogState,
} from '../../media-generation/voices/use-audio-voice-catalog.ts';
import {
  changedControlValues,
  controlValuesOf,
  nodeFieldControls,
} from '../../model-routes/capabilities/capability-controls.ts';
import { useModelMediaCapabilities } from '../../model-routes/capabilities/use-model-media-capabilities.ts';
import { supportsLocalVoiceSynthesis } from '../../model-routes/node-parameters/voice-synthesis.ts';
import { Button } from '../../ui/controls/button.tsx';
import { rememberVoice, usualVoice } from '../../voices/usual-voice.ts';
import { isVoiceWeight, type VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { audioVoiceSelectionProblem, nativeVoiceProblem } from '../../voices/voice-problems.ts';
import type { VoiceReferenceSource } from '../../voices/voice-reference-source.ts';
import { connectedReferenceAudio, selectedVoiceGenerationMode } from '../../voices/voice-selection.ts';
import { MediaComposer, type MediaComposerProps } from '../composer/media-composer.tsx';
import { MissingModelFilesPanel } from '../composer/missing-model-files-panel.tsx';
import { ModelProductControlFields } from '../composer/model-product-control-fields.tsx';
import { hasSettings, NodeSettings } from '../composer/node-settings.tsx';
import { ProductSettings } from '../composer/product-settings.tsx';
import { effectiveAudioCapabilities } from './audio-capabilities.ts';
import { AudioControlFields } from './audio-control-fields.tsx';
import { AudioModelMenu } from './audio-model-menu.tsx';
import { AudioModelSettings, AudioSettingsIssue, VoiceAdjustmentControls } from './audio-model-settings.tsx';
import { CloneReferenceCard, CloneSourceChooser } from './clone-reference.tsx';
import { VoicePicker } from './voice-picker.tsx';
import { VoiceSample } from './voice-sample.tsx';

/**
 * What is left out here is either filled in by the builders and AudioComposer or declared anew
 * below with a type of its own.
 */
type FrameProps = Omit<
  MediaComposerProps,
  | 'kind'
  | 'modelOptions'
  | 'promptLabel'
  | 'settings'
  | 'settingsSummary'
  | 'choices'
  | 'children'
  | 'onModelChange'
>;

export interface AudioComposerProps extends FrameProps {
  node: { readonly id: string };
  data: NodeData;
  projectId: string;
  canvasId: string;
  modelOptions: readonly GenerationModelOption[];
  /** False: the plain list of models. */
  groupedModelMenu?: boolean;
  promptLabel?: string;
  onModelChange: (modelId: string, patch?: Stored<NodeData>) => void;
  onUpdate: (patch: Stored<NodeData>) => void;
}

/** What the composer shows for one model. */
type ModelParts = Partial<MediaComposerProps> & Pick<MediaComposerProps, 'promptLabel'>;

/**
 * What a sound is made from: words or a description, a voice, and what else the model lets one set. What the model can
 * do is often known late: the field in which somebody writes by then stays the same one.
 */
export function AudioComposer(given: AudioComposerProps) {
  const { modelId, data, connectedInputs } = given;
  const option = given.modelOptions.find(({ id }) => id === modelId);
  // Workflows and products bring their own description of what can be set, so for them the voice
  // hook is called with an empty model id. It still has to be called, as hooks must run in the
  // same order on each render. An id that matches no option counts as a voice model here, and then
  // as plain.
  const isVoiceModel = !option?.workflowApi && !option?.product;
  const voices = useAudioVoiceCatalog(
    isVoiceModel ? modelId : '',
    (isVoiceModel && data.speakerVoicePath) || '',
  );
  // Of most workflows nobody has said that they speak: they have settings, but no voices.
  const isPlain =
    isVoiceModel && (!option || (option.providerId === 'comfyui' && voices.catalog.status !== 'ready'));
  // Only a plain model passes its option on. For the others the hook still runs, but is given
  // none.
  const capabilities = useModelMediaCapabilities('audio', isPlain ? option : undefined, {
    referenceCount: connectedInputs?.references.length,
  });
  // A ref and not state, because noting the model must outlast renders without causing one.
  const prepared = useRef('');
  const props = withUsualVoice(given, voices.catalog);
  // The builders are called as functions and not drawn as components, so React finds the same
  // MediaComposer in the same place when a comfyui model's catalogue becomes ready and plain parts
  // give way to speech parts. Which builder runs can change between renders, so none of them may
  // call a hook.
  const parts = (): ModelParts => {
    if (isPlain || !option) return plainParts({ ...props, option, capabilities, catalog: voices.catalog });
    if (option.workflowApi) return workflowParts({ ...props, option });
    if (option.product) return productParts({ ...props, option, catalog: voices.catalog });
    return speechParts({ ...props, option, voices, prepared });
  };
  // The parts come last and win even when undefined. That is why the builders themselves fall back
  // on a given promptLabel, renderModelMenu or sendDisabled.
  return <MediaComposer {...props} kind="audio" {...parts()} />;
}

/** The card gets it once it speaks with it. */
function withUsualVoice(props: AudioComposerProps, catalog: VoiceCatalogView): AudioComposerProps {
  // These are the given callbacks. The wrappers below call them and not themselves.
  const { modelId, data, onUpdate, onSend } = props;
  // Undefined when there is no voice to fill in; then data and onSend stay as given. Otherwise the
  // builders see the voice as if it were chosen, while the node has not stored it yet.
  const speakerVoice = usualVoice(data, catalog, props.connectedInputs);
  return {
    ...props,
    onUpdate(patch) {
      rememberVoice(modelId, patch);
      onUpdate(patch);
    },
    ...(speakerVoice !== undefined && {
      data: { ...data, speakerVoice },
      // The voice is stored first, so that the send after it can find it on the node. It goes
      // through the given onUpdate and not the wrapped one, so a voice that was merely filled in
      // isn't remembered as a choice.
      onSend() {
        onUpdate({ speakerVoice });
        onSend();
      },
    }),
  };
}

type OfOption = AudioComposerProps & { option: GenerationModelOption };

/** An imported workflow of a cloud service. */
function workflowParts({ option, ...props }: OfOption): ModelParts {
  const { data, disabled = false, onUpdate } = props;
  // When no capabilities can be read, there are neither controls nor a seed, and the composer gets
  // no settings.
  const { controls = [], seed } = cloudWorkflowCapabilities(option.workflowApi) ?? {};
  const values = controlValuesOf(data.audioControls);
  // The two groups are stored differently. The declared controls share one `audioControls` value,
  // which is replaced as a whole, while the seed is a field of the node's data itself.
  const settings = (
    <>
      <AudioControlFields
        controls={controls}
        values={values}
        disabled={disabled}
        onChange={(key, value) =>
          onUpdate({ audioControls: changedControlValues(controls, values, key, value) })
        }
      />
      {seed && (
        <ModelProductControlFields
          controls={nodeFieldControls({ seed })}
          values={controlValuesOf(pick(data, ['seed']))}
          disabled={disabled}
          onChange={(field, value) => onUpdate({ [field]: value })}
        />
      )}
    </>
  );
  return {
    promptLabel: props.promptLabel ?? '音频提示词',
    settings: (controls.length > 0 || seed) && settings,
    settingsSummary: '工作流参数',
  };
}

/**
 * A mode that productAudioModes may return needs an entry here: the cast in productParts hides a
 * missing one from the type check, and the prompt would lose its label.
 */
const PRODUCT_WORDS = { music: '音乐描述', native: '配音正文', audio: '音频描述' } as const;

function productParts({ option, catalog, ...props }: OfOption & { catalog: VoiceCatalogView }): ModelParts {
  const { data, disabled = false, onUpdate } = props;
  const product = option.product!;
  const modes = productAudioModes(product);
  const stored = data.voiceGenerationMode || 'native';
  // The stored mode holds only if the product offers it. A stored 'native' on a product that
  // offers just 'music' becomes 'music', and one that offers nothing falls to 'audio'. The node's
  // data isn't changed by this.
  const mode = (modes.includes(stored) ? stored : (modes[0] ?? 'audio')) as keyof typeof PRODUCT_WORDS;
  // The model can still be changed and set up in these cases, but nothing can be sent: the product
  // has no audio mode, or the node is set to change a recorded voice, by its operation or by a
  // voice weight.
  const cannotSend =
    modes.length === 0 || data.operation === 'voice-change' || isVoiceWeight(data.speakerVoicePath);
  return {
    renderModelMenu: props.renderModelMenu ?? groupedMenu(props, mode, catalog),
    promptLabel: props.promptLabel ?? PRODUCT_WORDS[mode],
    settings: (
      <ProductSettings
        product={product}
        selection={nodeProductSelection(product, data.mediaProductSelection, data)}
        data={data}
        disabled={disabled}
        actionPrefix="canvas.audio-node"
        onUpdate={onUpdate}
      />
    ),
    settingsSummary: mode === 'music' ? '音乐参数' : '模型参数',
    children: <MissingModelFilesPanel product={product} disabled={disabled} />,
    sendDisabled: props.sendDisabled || cannotSend,
  };
}

function groupedMenu(props: AudioComposerProps, mode: string, catalog: VoiceCatalogView) {
  const { data, modelId, modelOptions, disabled = false, onModelChange, onUpdate } = props;
  // Only an explicit false turns the groups off; a prop left out keeps them.
  if (props.groupedModelMenu === false) return undefined;
  return (close: () => void) => (
    <AudioModelMenu
      data={data}
      modelId={modelId}
      modelOptions={modelOptions}
      disabled={disabled}
      mode={mode}
      catalog={catalog}
      onModelChange={onModelChange}
      onUpdate={onUpdate}
      onClose={close}
    />
  );
}

/** A model that takes nothing but words. */
function plainParts({
  option,
  capabilities,
  catalog,
  ...props
}: AudioComposerProps & {
  /**
   * Undefined when the model id isn't among the options; the composer then has a prompt and a menu
   * but no settings.
   */
  option: GenerationModelOption | undefined;
  capabilities: ReturnType<typeof useModelMediaCapabilities>;
  catalog: VoiceCatalogView;
}): ModelParts {
  // The stored mode goes to the menu as it is, or as an empty text. It isn't checked against the
  // catalogue, which for a plain model may not be ready.
  const { data, disabled = false, onUpdate } = props;
  return {
    renderModelMenu: props.renderModelMenu ?? groupedMenu(props, data.voiceGenerationMode ?? '', catalog),
    promptLabel: props.promptLabel ?? '音频提示词',
    settings: option && hasSettings(option, capabilities) && (
      <NodeSettings
        option={option}
        capabilities={capabilities}
        disabled={disabled}
        onUpdate={onUpdate}
        node={{ data: { ...data } }}
        kind="audio"
      />
    ),
    settingsSummary: '设置',
  };
}

type OfSpeech = OfOption & { voices: VoiceCatalogState };

/** `prepared` is the model that was last told that words for it are being written. */
function speechParts({ prepared, ...speech }: OfSpeech & { prepared: RefObject<string> }): ModelParts {
  const { option, voices, ...props } = speech;
  const { data, projectId, canvasId, modelId, disabled = false, onUpdate } = props;
  const { catalog } = voices;
  // Worked out once and also spread into SpeechVoice below, so that the locked send button and the
  // notice that explains it rest on the same `problem`.
  const needs = speechNeeds(speech);
  const { capabilities, mode, speaks, needsVoice, isClone, isAdjustable, problem } = needs;
  // A capabilities object alone isn't enough: at least one entry must offer something to set, or
  // the settings would open empty.
  const hasControls = capabilities !== undefined && Object.values(capabilities).some(isOffered);
  const settings: ReactNode = (hasControls || isAdjustable) && (
    <>
      <AudioModelSettings
        projectId={projectId}
        data={data}
        catalog={catalog}
        disabled={disabled}
        onUpdate={onUpdate}
        // It stands below the prompt, where nobody has to look for it.
        showIssue={false}
      />
      {isAdjustable && (
        <VoiceAdjustmentControls
          value={data.voiceAdjustment}
          nativeSpeed={Boolean(capabilities?.speed)}
          nativePitch={Boolean(capabilities?.pitch)}
          disabled={disabled}
          onChange={(voiceAdjustment) => onUpdate({ voiceAdjustment })}
        />
      )}
    </>
  );
  return {
    // The first change to the words calls prepareSelectedSpeech for a local model that speaks. The
    // ref is set before the call, so further typing doesn't repeat it. Only the last model is
    // held: writing for A, then B, then A again calls it three times.
    onPromptChange(text) {
      if (speaks && option.providerId === 'local-adapter' && prepared.current !== modelId) {
        prepared.current = modelId;
        prepareSelectedSpeech({ projectId, canvasId }, modelId);
      }
      // Passed on in each case, whether or not anything was prepared.
      props.onPromptChange(text);
    },
    renderModelMenu: props.renderModelMenu ?? groupedMenu(props, mode, catalog),
    promptLabel: props.promptLabel ?? (speaks ? '配音正文' : '音频提示词'),
    settings,
    settingsSummary: '设置',
    sendDisabled: props.sendDisabled || problem !== undefined,
    choices: needsVoice && !isClone && (
      <VoicePicker
        data={data}
        catalog={catalog}
        disabled={disabled}
        onUpdate={onUpdate}
        selectionMode="native"
        closeOnSelect
      />
    ),
    children: <SpeechVoice {...speech} {...needs} />,
  };
}

/**
 * Holds no hooks, since it is called from a builder that runs only for some models.
 */
function speechNeeds({ option, voices: { catalog }, ...props }: OfSpeech) {
  const { data, modelId, connectedInputs } = props;
  const mode = selectedVoiceGenerationMode(data, catalog);
  const speaks = mode === 'native' || mode === 'clone';
  // Only an explicit false takes the voice away. A catalogue that doesn't say still gets the
  // picker, or the clone chooser in clone mode.
  const needsVoice = speaks && catalog.voiceRequired !== false && catalog.task !== 'music';
  // Cuts the inputs down to their references; with nothing connected it stays undefined.
  const inputs = connectedInputs && { references: connectedInputs.references };
  return {
    capabilities: effectiveAudioCapabilities(data, catalog),
    mode,
    speaks,
    needsVoice,
    isClone: needsVoice && mode === 'clone',
    isAdjustable: supportsLocalVoiceSynthesis(modelId, option.providerId, catalog as never, option),
    problem: voiceProblem(data, catalog, inputs),
    reference: connectedReferenceAudio(inputs),
  };
}

/** Below the words: whose voice says them, and what is in the way of that. */
function SpeechVoice(speech: OfSpeech & ReturnType<typeof speechNeeds>) {
  const { option, voices, node, data, projectId, canvasId, modelId, disabled = false, onUpdate } = speech;
  const anchor = useRef<HTMLDivElement>(null);
  // The reference source whose card is open; null closes it.
  const [source, setSource] = useState<VoiceReferenceSource | null>(null);
  const { catalog } = voices;
  // A sample is offered only when a voice is needed, the model is adjustable and no problem stands
  // in the way. A problem is shown once there are words, or at once when the catalogue is
  // unavailable, so an empty composer doesn't open with a complaint although sending is already
  // locked.
  const { capabilities, needsVoice, isClone, isAdjustable, problem, reference } = speech;
  return (
    <>
      <div ref={anchor} className="audio-composer-voice">
        {isClone && (
          <CloneSourceChooser
            data={data}
            catalog={catalog}
            disabled={disabled}
            onUpdate={onUpdate}
            onOpen={setSource}
          />
        )}
        {needsVoice && isAdjustable && !problem && (
          <VoiceSample
            context={{ projectId, canvasId }}
            modelId={modelId}
            data={data}
            reference={
              reference?.nodeId ? { nodeId: reference.nodeId, assetId: reference.assetId } : undefined
            }
            workflow={
              option.providerId === 'comfyui' && option.workflowId
                ? { nodeId: node.id, workflowId: option.workflowId }
                : undefined
            }
          />
        )}
      </div>
      {source && (
        <CloneReferenceCard
          source={source}
          projectId={projectId}
          data={data}
          catalog={catalog}
          disabled={disabled}
          onUpdate={onUpdate}
          anchorRef={anchor}
          nodeId={node.id}
          onClose={() => setSource(null)}
        />
      )}
      {problem && (speech.prompt.trim() !== '' || catalog.status === 'unavailable') && (
        <VoiceProblem problem={problem} voices={voices} disabled={disabled} />
      )}
      {capabilities && (
        <AudioSettingsIssue data={data} capabilities={capabilities} disabled={disabled} onUpdate={onUpdate} />
      )}
    </>
  );
}

/** Why nothing can be spoken yet, and what can be done about it from here. */
export function VoiceProblem(props: { problem: Said; voices: VoiceCatalogState; disabled: boolean }) {
  const { problem, voices, disabled } = props;
  const { catalog, canStartRuntime, retryAdaptation, startRuntime, refresh } = voices;
  const t = useTranslate();
  // For an unavailable catalogue the button starts the runtime if that is possible, else retries
  // the adaptation if there is one, else refreshes. Other problems show their text alone.
  const again = retryAdaptation ?? refresh;
  return (
    <div className="composer-notice">
      <p role="status">{t(problem)}</p>
      {catalog.status === 'unavailable' && (
        <Button size="s" disabled={disabled} onClick={canStartRuntime ? startRuntime : again}>
          {t(canStartRuntime ? '启动语音服务' : '重试')}
        </Button>
      )}
    </div>
  );
}

/**
 * A range such as { minimum: 1, maximum: 10 } or a filled list counts. An empty list doesn't, nor
 * does a bare true, which carries no bounds or choices for a field.
 */
const isOffered = (declared: unknown): boolean =>
  Array.isArray(declared) ? declared.length > 0 : Boolean(declared) && declared !== true;

/** What the way of speaking lacks comes before what the voice lacks. */
function voiceProblem(
  data: NodeData,
  catalog: VoiceCatalogView,
  inputs: Parameters<typeof audioVoiceSelectionProblem>[3],
): Said | undefined {
  // Here a catalogue that leaves voiceRequired out counts as needing no voice, unlike in
  // `needsVoice`, where only false does.
  const isChosen = Boolean(data.speakerVoice) || !catalog.voiceRequired;
  return (
    nativeVoiceProblem(data, catalog, inputs) ?? audioVoiceSelectionProblem(catalog, data, isChosen, inputs)
  );
}
