// Texts, tables, files, stories, and what cards of earlier versions hold.
import { anything, flag, list, number, object, optional, otherwise, record, text } from '../schema.ts';
import { WEB_PAGE } from '../web-page.ts';

/** A note on a place in a text. */
export const ANNOTATION = record({ from: optional(number), to: optional(number) });

export const WRITTEN = {
  text: optional(text),
  content: optional(text),
  script: optional(text),
  annotations: optional(list(ANNOTATION)),
  /** The document that keeps the versions of the text. */
  backingDocumentId: optional(text),
  legacyScriptNodeType: optional(text),
  rawScript: optional(text),
  sceneSummary: optional(text),
  outputText: optional(text),
  promptDescription: optional(text),
};

export const TABLE = {
  columns: optional(list(anything)),
  rows: optional(list(anything)),
};

/** A port of a card that stands for one node class of ComfyUI. */
const PORT = record({
  id: otherwise('', text),
  name: otherwise('', text),
  /** The types that it takes or gives, separated by commas. */
  kind: otherwise('', text),
  required: optional(flag),
  index: optional(number),
  isList: optional(flag),
});

export const FILE = {
  path: optional(text),
  viewMode: optional(text),
  webPage: optional(WEB_PAGE),
  /** A drawing is taken whole or not at all: who opens it checks it. */
  drawingScene: optional(anything),
  /** The film that a drawing lies over, and the time in it at which the drawing begins. */
  narrationSource: optional(record({ videoAssetId: text, start: number })),
  /** The scripts from which the film of a drawing is made. */
  motionProject: optional(record({ assetId: optional(text), name: optional(text) })),
  pluginId: optional(text),
  pluginVersion: optional(text),
  pluginEntry: optional(text),
  pluginDisplayMode: optional(text),
  legacyPluginState: optional(object),
  comfyNativeNode: optional(flag),
  comfyNodeClass: optional(text),
  comfyNodeInputs: optional(object),
  comfyNativePorts: optional(record({ inputs: optional(list(PORT)), outputs: optional(list(PORT)) })),
  comfyRunId: optional(text),
  customNodeTypeId: optional(text),
  customNodeDescription: optional(text),
  customNodeInstruction: optional(text),
  customNodeFormats: optional(anything),
  customNodePreviewKind: optional(text),
  customNodeInputTypes: optional(anything),
  customNodeOutputTypes: optional(anything),
};

export const PLACEHOLDER = {
  /** The kind and the data of the card that will stand in its place. */
  targetType: optional(text),
  targetData: optional(object),
};

export const STORY = {
  view: optional(text),
  /** The review that was saved last. */
  tensionArc: optional(record({ points: list(anything), maxIntensity: number })),
  inputNodeIds: optional(list(text)),
};

export const FILM_OUTPUT = {
  fps: optional(anything),
  codec: optional(text),
  exportFormat: optional(text),
  bitrate: optional(text),
};

/** A shot of a script. */
export const SHOT = {
  /** From 1. */
  clipIndex: optional(number),
  /** What the script said when the shot was made from it. */
  shotText: optional(text),
  shotSeconds: optional(number),
  cameraMotion: optional(text),
  denoise: optional(number),
  startTime: optional(anything),
  endTime: optional(anything),
  dialogue: optional(text),
  subtitle: optional(text),
  extensionMode: optional(text),
  lastFrameUrl: optional(text),
  pendingClipRun: optional(
    record({
      runId: optional(text),
      taskId: optional(text),
    }),
  ),
};

export const GROUP = {
  /** The name of its colour. */
  color: optional(text),
};

export const STICKER = { emoji: optional(text) };

/** The cards that once chose the files of a model. */
export const MODEL_FILES = {
  componentRole: optional(text),
  modelPath: optional(text),
  modelId: optional(text),
  modelWeight: optional(anything),
  loraPath: optional(text),
  loraModel: optional(text),
  loraStrength: optional(anything),
  unetModel: optional(text),
  textEncoderModel: optional(text),
  videoVaeModel: optional(text),
  audioVaeModel: optional(text),
  cfg: optional(anything),
  sampler: optional(text),
  scheduler: optional(text),
  isBypassed: optional(flag),
};

/** The stage and the clip editor, before they were plug-ins. */
export const EDITORS = {
  compiledDsl: optional(anything),
  camPaths: optional(anything),
  customMotions: optional(anything),
  camTimeline: optional(anything),
  operationHistory: optional(list(object)),
  mediaLibrary: optional(list(object)),
  artifactPath: optional(text),
};
