// With which files and settings the maker's video model makes the clips of a canvas: its model nodes say it.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { NIMBRA_CONTINUITY_WORKFLOW_MANIFEST } from '../../../config/contracts/comfy/nimbra-continuity.ts';
import { type FailureValues, filledText } from '../../../config/contracts/failure.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';

type FileRole = 'unet' | 'textEncoder' | 'videoVae' | 'audioVae' | 'lora';
type Setting = 'steps' | 'resolution' | 'cfg' | 'sampler' | 'scheduler';

export interface GenerationModelConfiguration extends Record<FileRole, string> {
  family: 'Orvex Nimbra';
  loraStrength: number;
  steps: number;
  width: number;
  height: number;
  cfg: number;
  sampler: string;
  scheduler: string;
  /** "default", or "model:", "component:" or "lora:" with the id of the node that says it. */
  sources: Record<FileRole | Setting, string>;
}

/**
 * A bare file name with one of two endings, in either case. Anything with a slash or backslash is
 * refused: "film.safetensors" passes, "sub/film.safetensors" and "film.gguf" do not.
 */
const FILE = /^[^\\/]+\.(?:safetensors|ckpt)$/i;
const COMPONENTS: Readonly<Record<string, FileRole>> = {
  unet: 'unet',
  'text-encoder': 'textEncoder',
  'video-vae': 'videoVae',
  'audio-vae': 'audioVae',
};
/**
 * Must name each FileRole and Setting. The cast in allFrom keeps the type checker from noticing
 * one that is left out.
 */
const SOURCES = [
  ...(['unet', 'textEncoder', 'videoVae', 'audioVae', 'lora'] as const),
  ...(['steps', 'resolution', 'cfg', 'sampler', 'scheduler'] as const),
];

/**
 * A missing or refused value falls back without an error, so a wrong file name on a node shows
 * only in the resulting configuration.
 */
const fileOf = (value = '', otherwise: string): string => (FILE.test(value) ? value : otherwise);
const numberOf = (value: unknown, otherwise: number): number => (isFiniteNumber(value) ? value : otherwise);
const allFrom = (source: string) =>
  Object.fromEntries(SOURCES.map((name) => [name, source])) as GenerationModelConfiguration['sources'];

/** Single files come before a bundle, and LoRA nodes before both; of equals the last one counts. */
export function resolveGenerationModelConfiguration({
  nodes,
}: Pick<CanvasDocument, 'nodes'>): GenerationModelConfiguration {
  const { lora = '', ...models } = NIMBRA_CONTINUITY_WORKFLOW_MANIFEST.models;
  const found: GenerationModelConfiguration = {
    family: 'Orvex Nimbra',
    ...models,
    lora,
    loraStrength: 1,
    steps: 8,
    width: 1344,
    height: 768,
    cfg: 1,
    sampler: 'euler',
    scheduler: 'simple',
    sources: allFrom('default'),
  };
  const ofType = (wanted: string) => nodes.filter(({ type }) => type === wanted);
  // A model node without a componentRole counts as a bundle.
  const isBundle = (node: CanvasNode) => (dataOf(node).componentRole ?? 'bundle') === 'bundle';

  // Each bundle builds on what is found so far, but takes over all sources. If the first says
  // steps 20 and the second only CFG 3, the result is steps 20 and CFG 3, both with the second
  // node as source. Steps are bounded before they are rounded: 7.6 gives 8, 0.2 gives 1.
  for (const node of ofType('model').filter(isBundle)) {
    const data = dataOf(node);
    Object.assign(found, {
      unet: fileOf(data.unetModel ?? data.modelPath, found.unet),
      textEncoder: fileOf(data.textEncoderModel, found.textEncoder),
      videoVae: fileOf(data.videoVaeModel, found.videoVae),
      audioVae: fileOf(data.audioVaeModel, found.audioVae),
      lora: fileOf(data.loraModel, found.lora),
      loraStrength: within(numberOf(data.loraStrength, found.loraStrength), 0, 2),
      steps: Math.round(within(numberOf(data.steps, found.steps), 1, 50)),
      width: numberOf(data.width, found.width),
      height: numberOf(data.height, found.height),
      cfg: within(numberOf(data.cfg, found.cfg), 0, 20),
      sampler: data.sampler || found.sampler,
      scheduler: data.scheduler || found.scheduler,
      sources: allFrom(`model:${node.id}`),
    });
  }
  // A pass of its own after the bundles, so that a single file wins wherever its node stands in
  // the list. Bundles come by again, but their role is not in COMPONENTS and they are skipped. A
  // refused file leaves both the earlier file and its source in place.
  for (const node of ofType('model')) {
    const { componentRole = '', modelPath, modelId } = dataOf(node);
    const role = COMPONENTS[componentRole];
    const file = fileOf(modelPath ?? modelId, '');
    if (!role || !file) continue;
    found[role] = file;
    found.sources[role] = `component:${node.id}`;
  }
  // Comes last to override a bundle's LoRA. File and strength change together: without a
  // modelWeight the strength is 1, even if a bundle had set 0.5. One LoRA is kept, that of the
  // last node that is not bypassed and has an acceptable file.
  for (const node of ofType('lora')) {
    const { loraPath, loraModel, isBypassed, modelWeight } = dataOf(node);
    const file = fileOf(loraPath ?? loraModel, '');
    if (isBypassed || !file) continue;
    found.lora = file;
    found.loraStrength = within(numberOf(modelWeight, 1), 0, 2);
    found.sources.lora = `lora:${node.id}`;
  }
  return found;
}

/** In the language of whoever reads it. */
type Say = (text: string, values?: FailureValues) => string;
/**
 * Stands in where no translator is given: the Chinese text stays and only its placeholders are
 * filled.
 */
const asWritten: Say = (text, values = {}) => filledText(text, values, String);

export function describeGenerationModelConfiguration(
  configuration: GenerationModelConfiguration,
  t: Say = asWritten,
): string {
  // What is left in files also includes sources, which the text does not show.
  const { family, steps, width, height, cfg, sampler, scheduler, loraStrength, ...files } = configuration;
  return [
    family,
    t('{steps} 步', { steps }),
    `${width}×${height}`,
    `CFG ${cfg}`,
    t('采样器 {sampler}', { sampler: `${sampler}/${scheduler}` }),
    `UNET ${files.unet}`,
    t('文本编码器 {file}', { file: files.textEncoder }),
    t('视频 VAE {file}', { file: files.videoVae }),
    t('音频 VAE {file}', { file: files.audioVae }),
    t('LoRA {file}（强度 {strength}）', { file: files.lora, strength: loraStrength }),
  ].join('；');
}

/** What an agent asks before it generates, and again after each change. */
export function generationModelConfirmationText(
  configuration: GenerationModelConfiguration,
  first = true,
  t: Say = asWritten,
): string {
  // Only the opening question depends on first; the configuration and the closing hint follow in
  // both cases.
  const question = t(first ? '是否使用默认配置生成？当前配置为：' : '调整已写入，请再次确认当前配置：');
  const more = t(
    '。可调整：步数、分辨率、CFG、采样器，以及 UNET、文本编码器、视频/音频 VAE 和 LoRA。请选择“确认生成”，或直接告诉我要调整的项目；修改后我会再次请您确认。',
  );
  return question + describeGenerationModelConfiguration(configuration, t) + more;
}
