// From what a card makes its result, with which model and settings, and how that ended.
import { STORED_SELECTION } from '../models/product-selection.ts';
import {
  anything,
  byName,
  flag,
  list,
  number,
  object,
  oneOf,
  optional,
  otherwise,
  record,
  text,
} from '../schema.ts';

/** How the last attempt ended, and what may still come of it. */
const FAILURE = record({
  status: optional(text),
  code: optional(text),
  /** The code, as an earlier version named it. */
  errorCode: optional(text),
  retryGeneration: optional(flag),
  /** Why, in the words of the service. */
  said: optional(text),
  providerId: optional(text),
  runId: optional(text),
  operationId: optional(text),
  taskId: optional(anything),
  cloudTask: optional(object),
  recoverableOutputPath: optional(text),
  /** What the engine said. */
  failure: optional(object),
  nodeFailure: optional(record({ code: optional(text), runId: optional(text), operationId: optional(text) })),
  /** Why that node failed, as it is told. */
  reason: optional(anything),
  generationRecipe: optional(anything),
});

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
  quality: optional(text),
  /** What the model lets one set beyond these, by the name of the setting. */
  mediaControls: optional(object),
  modelParameterIntent: optional(object),
  mediaRoute: optional(object),
  /** When a phone has last changed what is made of the card, or what an agent reads there. */
  changedOnPhoneAt: optional(number),
  mediaProductSelection: optional(STORED_SELECTION),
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
  generationFailure: optional(FAILURE),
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

/** With which model a tool was used last, by the id of its action. */
const ACTION_PRODUCTS = byName(record({ route: optional(object), selection: optional(STORED_SELECTION) }));

/** Tools that change a medium. */
export const TOOLS = {
  /** The tool whose panel is open. */
  editorTool: optional(text),
  editorSettings: optional(object),
  editorRecipeActionId: optional(text),
  mediaActionId: optional(text),
  imageActionProducts: optional(ACTION_PRODUCTS),
  videoActionProducts: optional(ACTION_PRODUCTS),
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
