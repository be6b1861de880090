// From what a card makes its result, with which model and settings, and how that ended.
import { anything, flag, list, number, object, oneOf, optional, otherwise, record, text } from '../schema.ts';

export const GENERATION = {
  prompt: optional(text),
  negativePrompt: optional(text),
  generationPrompt: optional(text),
  editInstruction: optional(text),
  operation: optional(text),
  model: optional(text),
  provider: optional(text),
  aspectRatio: optional(text),
  ratio: optional(text),
  resolution: optional(anything),
  durationSeconds: optional(anything),
  seed: optional(anything),
  steps: optional(anything),
  /** What the model lets one set beyond these, by the name of the setting. */
  mediaControls: optional(object),
  modelParameterIntent: optional(object),
  mediaRoute: optional(object),
  mediaProductSelection: optional(object),
  videoInputMode: optional(object),
  loras: optional(anything),
  ipAdapterWeight: optional(anything),
  comfyWorkflowId: optional(text),
  workflowId: optional(text),
  comfyInputValues: optional(list(object)),
  comfySemanticValues: optional(object),
  runId: optional(text),
  generationStatus: optional(text),
  generationMode: optional(text),
  generationFailure: optional(object),
  generationRecipe: optional(object),
  errorReason: optional(text),
  errorReportedAt: optional(number),
  refundStatus: optional(text),
  refundedCredits: optional(number),
  retryPayload: optional(object),
  /** Settings of the open panel that were not applied yet. */
  popoverDraft: optional(object),
  imageReferenceDraft: optional(object),
  referenceText: optional(text),
  enableAudio: optional(flag),
};

/** Tools that change a medium. */
export const TOOLS = {
  editorTool: optional(anything),
  editorSettings: optional(object),
  editorRecipeActionId: optional(text),
  mediaActionId: optional(text),
  imageActionProducts: optional(object),
  videoActionProducts: optional(object),
  storyboardSettings: optional(object),
  /** From where a picture was taken of a 3D model. */
  storyboardPlan: optional(
    record({
      referenceMode: optional(anything),
      currentCamera: optional(anything),
      modelRotationDegrees: optional(anything),
    }),
  ),
  foregroundContinuation: optional(object),
  imageLayer: optional(object),
  modelReferenceMode: optional(text),
  modelRotation: optional(anything),
  modelPreviewCamera: optional(object),
  modelPreviewCameraAssetId: optional(text),
};

/** A medium that is linked with a card, as its model gets it. */
export const CONNECTED_MEDIUM = record({
  nodeId: otherwise('', text),
  title: otherwise('', text),
  kind: otherwise('asset', oneOf('image', 'audio', 'video', 'asset')),
  assetId: otherwise('', text),
  role: optional(oneOf('first-frame', 'last-frame', 'reference')),
  derivedFrame: optional(oneOf('last-frame')),
  /** The 3D model that a rendered view stands for. */
  upstreamNodeId: optional(text),
  modelViewRequired: optional(oneOf(true)),
});

/** What the request for a generation takes along from the cards that are linked with its own. */
export const BOUND = {
  /** The words of the card itself, to which those of the linked ones are added in `referenceText`. */
  connectedInputAuthoredText: optional(text),
  connectedInputNodeIds: optional(list(text)),
  connectedInputAssets: optional(list(CONNECTED_MEDIUM)),
  /** What a sound says that has no words of its own, and of whom it has them. */
  connectedAudioText: optional(text),
  audioTextSourceNodeIds: optional(list(text)),
  deriveAudioVoice: optional(anything),
};
