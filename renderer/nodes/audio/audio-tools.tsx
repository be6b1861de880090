/*
 * Ties the audio toolbar to one node of the canvas. Most tools end in act, which turns an action
 * id and its settings into a patch and submits it. Creations go another way: they add a node
 * beside this one, or leave the sound effect to the caller. A change of voice is submitted as a
 * promise, because its request has to wait for a converter. Only the adjustment panel has its open
 * state here; the other panels are kept by the toolbar.
 */
import { type RefObject, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import { NATIVE_SPEECH } from '../../../config/contracts/media/audio-voice-catalog.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { mediaActionNodePatch } from '../../media-actions/registry/media-action-patches.ts';
import { useAudioVoiceCatalog } from '../../media-generation/voices/use-audio-voice-catalog.ts';
import { isReferenceRecording, isVoiceWeight } from '../../voices/voice-catalog-view.ts';
import type { VoiceOption } from '../../voices/voice-options.ts';
import { useNodeModels } from '../composer/use-node-models.ts';
import { MediaActionBar } from '../media/media-action-bar.tsx';
import { type AudioCreation, AudioToolbar } from './audio-toolbar.tsx';
import { KeepVoice } from './keep-voice.tsx';
import { dialogueOwnerOf, openAudioDialogue } from './open-audio-dialogue.ts';
import { addSoundBeside } from './sound-nodes.ts';
import type { AudioSubmit } from './use-audio-submit.ts';
import { VoiceAdjustmentPanel } from './voice-adjustment-tool.tsx';
import { buildVoiceChangeRequest, conversionCatalogForNode, converterOf } from './voice-change.ts';
import { VoicePickerPanel } from './voice-picker-panel.tsx';

export interface AudioToolsProps {
  node: ProjectedNode;
  hasMaterial: boolean;
  toolbarRef: RefObject<HTMLDivElement | null>;
  /**
   * Takes a ready patch from act as well as the promise of a request from VoiceChange.
   */
  submission: AudioSubmit;
  onClip: () => void;
  onCreateEffect: () => void;
}

/** The toolbar of an audio card: what its tools do to the sound of the node. */
export function AudioTools(props: AudioToolsProps) {
  const { node, hasMaterial, toolbarRef, submission, onClip, onCreateEffect } = props;
  const { editing, edits, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const surface = useCanvasSurface();
  const data = dataOf(node);
  const [isAdjusting, setAdjusting] = useState(false);
  // Starts the submission and does not wait for it, so the callers below go on at once and learn
  // nothing of its outcome. An empty model id for voice isolation is sent as no setting at all
  // rather than as an empty string.
  const act = (actionId: string, settings?: Record<string, unknown>) =>
    void submission.submitAudioNodeGeneration(mediaActionNodePatch(actionId, settings));
  const create = (kind: AudioCreation) => {
    // No node is added for a sound effect here; the caller decides what happens next.
    if (kind === 'sound-effect') return onCreateEffect();
    // Read when the tool is pressed and not while rendering, so the new node is placed by the
    // document as it is now. The lookup gives undefined if the node is no longer in it.
    const document = editing.getDocument();
    const added = addSoundBeside(edits, document, nodesById(document).get(node.id), kind);
    // The focus waits for the next frame, so it runs after this handler is done and not in the
    // middle of it. When nothing was added there is nothing to focus.
    if (added) requestAnimationFrame(() => surface?.engine.focusCard(added));
  };
  const editDialogue = () => {
    // A clip or a mix of a dialogue opens the group that holds the script; any other node is
    // opened under its own id.
    const owner = dialogueOwnerOf(editing.getDocument(), node.id);
    openAudioDialogue({ projectId, canvasId, nodeId: owner?.id ?? node.id });
  };
  return (
    <>
      <AudioToolbar
        toolbarRef={toolbarRef}
        disabled={locked}
        materialAvailable={hasMaterial}
        voiceLibrary={(close) => (
          <VoiceChange node={node} disabled={locked} submission={submission} onClose={close} />
        )}
        onCreate={create}
        onEditDialogue={editDialogue}
        onClip={onClip}
        onSettings={() => setAdjusting(true)}
        onTranscribe={(options) => act('audio.transcribe', options)}
        onVoiceIsolate={(modelId) => act('audio.voice-isolate', modelId ? { modelId } : {})}
        onDenoise={() => act('audio.denoise')}
        onNormalize={() => act('audio.normalize')}
      />
      {isAdjusting && (
        <VoiceAdjustmentPanel
          anchor={toolbarRef}
          context={{ projectId, canvasId }}
          nodeId={node.id}
          data={data}
          disabled={locked}
          onApply={(settings) => {
            // The panel closes before the settings are submitted, and it stays closed whatever
            // becomes of the submission.
            setAdjusting(false);
            act('audio.voice-adjust', settings);
          }}
          onClose={() => setAdjusting(false)}
        />
      )}
      <MediaActionBar node={node} kind="audio" hasMaterial={hasMaterial} />
    </>
  );
}

interface VoiceChangeProps {
  node: ProjectedNode;
  disabled: boolean;
  submission: AudioSubmit;
  onClose: () => void;
}

/** A voice that a sound can get: that of a recording, or of a trained weight. */
const canBeLaidOver = ({ filePath = '' }: VoiceOption): boolean =>
  isReferenceRecording(filePath) || isVoiceWeight(filePath);

/**
 * Offers the voices that can be laid over the sound of the node and submits the one that is
 * picked. Two catalogs are asked for on every render, that of the node's own model and that of
 * native speech, and conversionCatalogForNode makes the offered one from them. Picking does not
 * write to the node here: onUpdate is empty, and the choice travels through onApply alone.
 */
function VoiceChange({ node, disabled, submission, onClose }: VoiceChangeProps) {
  const data = dataOf(node);
  const { mediaModelId } = useNodeModels(node, 'audio');
  const { catalog: own } = useAudioVoiceCatalog(mediaModelId);
  const { catalog: local } = useAudioVoiceCatalog(NATIVE_SPEECH);
  const catalog = conversionCatalogForNode(data, own, local);
  const requestFor = async (voice: NodeData) => {
    // A duration that is missing or not a finite number becomes undefined, so the request is built
    // without a length.
    const length = isFiniteNumber(data.duration) ? data.duration : undefined;
    // The picked voice is spread last so that its fields replace those of the node. The converter
    // is looked up with the same merged data that the request is built from, so the two cannot
    // disagree about the voice.
    const wanted = { ...data, ...voice };
    return buildVoiceChangeRequest(wanted, await converterOf(getLocalBackend(), wanted, catalog), length);
  };
  return (
    <>
      <VoicePickerPanel
        data={data}
        catalog={catalog}
        disabled={disabled}
        surface="content"
        optionFilter={canBeLaidOver}
        closeOnSelect
        showReferenceText={false}
        onUpdate={() => {}}
        onApply={(voice) => submission.submitAudioNodeGeneration(requestFor(voice))}
        onClose={onClose}
      />
      <KeepVoice node={node} disabled={disabled} />
    </>
  );
}
