// What people are shown of a run while it works: with which weights and settings, and how far it is.
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ProductExecution } from '../../../config/contracts/comfy/product-execution.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ActivityTelemetry } from '../../../config/contracts/models/inference-activity.ts';
import { ENCODER_LOADER } from './encoder-placements.ts';
import type { ComfyRunTelemetry } from './run-telemetry.ts';

/**
 * Turns a run's stored graph, product snapshot and telemetry into text for display, without asking
 * ComfyUI and without changing its arguments. `comfyRunActivityTelemetry` covers the moment:
 * device facts, the node at work and its progress. `comfyRunExecutionDetails` covers the settings:
 * it lists the graph's nodes once as entries, and the helpers below search them by class name and
 * input key. An empty value means there is nothing to show and is dropped at the end, so a helper
 * may return one freely.
 */
export interface ExecutionField {
  label: string;
  value: string;
}

export interface ExecutionDetails {
  modelLabel: string;
  fields: ExecutionField[];
}

type Entry = [id: string, node: ComfyPromptGraph[string]];

const MAX_VALUE = 2048;
const MAX_FIELDS = 64;
const MAX_PHASE = 256;
const MAX_SIGMAS = 1025;
const WEIGHT = /\.(safetensors|ckpt|gguf|pth|onnx|bin)$/i;
const ENCODER_WEIGHT = /\.(safetensors|ckpt|gguf|pth|bin)$/i;
/**
 * Tested on the class of a loader, not on its file name, and it outranks `MAIN`:
 * `LoraLoaderModelOnly` matches `MAIN` through "model", but is ruled out here through "lora".
 */
const NOT_MAIN = /clip|vae|lora|control|patch|adapter|vision|embed|upscal|(?:text|audio)[_-]?encoder/i;
const MAIN = /unet|diffusion|checkpoint|diffusers|model|dit/i;
const SAMPLER_KEYS = ['steps', 'sampler_name', 'scheduler', 'cfg', 'denoise', 'noise_seed', 'seed'];
const SAMPLER_LINKS = ['sigmas', 'sampler', 'guider', 'noise'];

export function comfyRunActivityTelemetry(
  { events, runtime }: ComfyRunTelemetry,
  nodeClasses: ReadonlyMap<string, string>,
): ActivityTelemetry {
  // Takes the order of the list as the order in time. If the graph has ended since the last node
  // started, the end is found first and no phase is shown.
  const latest = events.findLast(({ kind }) => kind === 'node_start' || kind === 'graph_end');
  const { accelerator, memoryStrategy } = runtime ?? {};
  const facts = { ...(accelerator && { accelerator }), ...(memoryStrategy && { memoryStrategy }) };
  if (latest?.kind !== 'node_start' || latest.nodeId === undefined) return facts;
  const { nodeId, at } = latest;
  // Progress counts only from this node and from this start on. Otherwise a node that runs a
  // second time would begin with the finished bar of its first time.
  const progress = events.findLast(
    (event) => event.kind === 'progress' && event.nodeId === nodeId && event.at >= at,
  );
  return {
    ...facts,
    phase: (nodeClasses.get(nodeId) ?? nodeId).slice(0, MAX_PHASE),
    phaseStartedAt: at,
    ...(progress && { progress: { value: progress.value as number, max: progress.max as number } }),
  };
}

/** Nothing for a run of an older version that kept no graph. */
export function comfyRunExecutionDetails(
  run: ComfyRunReceipt,
  telemetry?: ComfyRunTelemetry,
): ExecutionDetails | undefined {
  const { executionSnapshot: graph } = run;
  if (!graph) return undefined;
  const entries = Object.entries(graph);
  const product = run.productExecutionSnapshot ?? {};
  // A weight needs three signs: a class with "loader" in it, an input key that ends in name, file
  // or path, and a value with a weight file's extension. So `unet_name=a.safetensors` is taken,
  // while `weight_dtype` in the same node is not.
  const weights = entries.flatMap(([, { class_type, inputs }]) =>
    /loader/i.test(class_type)
      ? Object.entries(inputs)
          .filter(([key, value]) => /(name|file|path)$/.test(key) && WEIGHT.test(textOf(value)))
          .map(([, value]) => ({ type: class_type, name: String(value) }))
      : [],
  );
  const primary = primaryNames(entries, weights, product);
  const effective = effectiveValues(graph, product);
  const region = product.videoRegionMask;
  // Only this strategy gets the repair fields. A mask with another one is described by the
  // ordinary sizes.
  const repair = region?.strategy === 'native-latent-mask' ? region : undefined;
  const of = (pattern: RegExp, without?: RegExp) =>
    joined(
      weights.filter(({ type }) => pattern.test(type) && !without?.test(type)).map(({ name }) => name),
      16,
    );
  // `KSamplerSelect` also has "sampler" in its class but only picks a method; it is shown through
  // the link of the sampler that uses it.
  const samplers = entries.filter(
    ([, { class_type }]) => /sampler/i.test(class_type) && !/select/i.test(class_type),
  );
  const text = (name: string) => (effective.has(name) ? String(effective.get(name)) : '');
  // A rate that comes over a link is no number and drops out here. These rates are shown only when
  // the product names no `frameRate` itself.
  const frameRates = entries
    .map(([, { inputs }]) => inputs.frame_rate)
    .filter((rate) => isFiniteNumber(rate) && rate > 0);

  // The order here is the order of display. Fields with a fallback text always appear, the others
  // only when their value is known. Steps get a field of their own only if no sampler node was
  // found, since sampler lines carry them already. A repair with start 2 and duration 3 reads
  // `2–5`.
  const fields: [label: string, value: string][] = [
    ['权重', joined(primary, 32) || '未记录'],
    ['VAE', of(/vae/i)],
    ['控制权重', of(/control|patch/i, /lora/i)],
    ...(repair ? repairSizes(run, effective) : sizes(entries, effective)),
    ['帧率', text('frameRate')],
    ['实际种子', text('seed')],
    ['修补区间（秒）', repair ? `${repair.start}–${repair.start + repair.duration}` : ''],
    ['输出帧率', effective.has('frameRate') ? '' : [...new Set(frameRates)].join('、')],
    ...samplers.slice(0, 8).map(([id, node]): [string, string] => [`采样 ${id}`, samplerLine(graph, node)]),
    ['推理步数', samplers.length > 0 ? '' : text('steps')],
    ['LoRA', loraLine(entries) || '未使用'],
    ['稀疏注意力节点', sparseLine(entries) || '工作流未声明'],
    ...encoderFields(run, entries, product, telemetry),
    ['精度', precisionLine(entries) || '工作流默认'],
    ['工作流', run.workflowId || run.workflowTitle || '未记录'],
  ];
  // Empty fields go before the cut, so they don't use up any of the `MAX_FIELDS` places.
  return {
    modelLabel: (product.productLabel || primary.join('、') || '本地媒体工作流').slice(0, MAX_VALUE),
    fields: fields
      .filter(([, value]) => value !== '')
      .slice(0, MAX_FIELDS)
      .map(([label, value]) => ({ label, value: value.slice(0, MAX_VALUE) })),
  };
}

/**
 * Connections to other nodes are arrays, so this keeps just the values written directly into a
 * node.
 */
const isPlain = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value);
const joined = (values: string[], most: number) => [...new Set(values)].slice(0, most).join('；');

/**
 * The product's files that this graph really names in some input, each with the role of its
 * artifact. Files that were declared but not used stay out.
 */
function indexedFiles(entries: Entry[], { artifacts = [] }: ProductExecution) {
  const used = new Set(entries.flatMap(([, { inputs }]) => Object.values(inputs).filter(isNonEmptyText)));
  return artifacts
    .flatMap(({ role, files = [] }) => files.map((file) => ({ ...file, role })))
    .filter(({ runtimeName = '' }) => used.has(runtimeName));
}

/**
 * What the product declares as primary wins, provided that a loader not ruled out by `NOT_MAIN`
 * loads it. `MAIN` is asked only when nothing was declared so, which lets a declared file count
 * even if its loader has an unfamiliar class.
 */
function primaryNames(
  entries: Entry[],
  weights: { type: string; name: string }[],
  product: ProductExecution,
): string[] {
  const main = weights.filter(({ type }) => !NOT_MAIN.test(type));
  const declared = indexedFiles(entries, product)
    .filter(({ role, runtimeName }) => role === 'primary' && main.some(({ name }) => name === runtimeName))
    .map(({ runtimeName = '' }) => runtimeName);
  const found = main.filter(({ type }) => MAIN.test(type)).map(({ name }) => name);
  return [...new Set(declared.length > 0 ? declared : found)];
}

/**
 * Maps each control to the value that stands in the graph at the node and parameter named for it:
 * control `width` at node 5 gives that node's 832. A missing node or a linked input gives no plain
 * value and no entry, so callers must expect gaps. If a control is listed twice, the last plain
 * value stays.
 */
function effectiveValues(
  graph: ComfyPromptGraph,
  { effectiveParameters = [] }: ProductExecution,
): Map<string, unknown> {
  const values = effectiveParameters.map(
    ({ node_id = '', parameter = '', controlId = '' }) =>
      [controlId, graph[node_id]?.inputs[parameter]] as const,
  );
  return new Map(values.filter(([, value]) => isPlain(value)));
}

/**
 * In a repair, width and height of the graph are only a pixel budget for the crop, hence a label
 * of their own. The size that is really sampled is reported as not observed instead of being
 * derived from them.
 */
function repairSizes(run: ComfyRunReceipt, effective: Map<string, unknown>): [string, string][] {
  const film = run.sourceReferences?.find(
    ({ preparation }) => preparation?.method === 'source-video-with-region-mask',
  );
  const [width, height] = film?.preparation?.sourceDimensions ?? [];
  const [w, h] = [effective.get('width'), effective.get('height')];
  const hasBudget = isFiniteNumber(w) && isFiniteNumber(h);
  return [
    ['原始画幅', width && height ? `${width}×${height}` : '未观测'],
    ['裁剪像素预算', hasBudget ? `${w}×${h}（保持选区比例并按模型网格对齐）` : '未记录'],
    ['实际采样画幅', '由选区动态裁剪；当前未观测'],
    ['帧数', '跟随实际源帧数；仅补尾帧至模型网格，输出恢复完整源帧数'],
  ];
}

/**
 * Without both effective values it falls back to nodes that carry a literal width and height, at
 * most eight, as in `12: 832×480`. Three control names share the label for the frame count; those
 * that are absent yield empty text, which the caller drops.
 */
function sizes(entries: Entry[], effective: Map<string, unknown>): [string, string][] {
  const [width, height] = [effective.get('width'), effective.get('height')];
  const ofNodes = entries
    .filter(([, { inputs }]) => isFiniteNumber(inputs.width) && isFiniteNumber(inputs.height))
    .slice(0, 8)
    .map(([id, { inputs }]) => `${id}: ${inputs.width}×${inputs.height}`);
  const isKnown = width !== undefined && height !== undefined;
  return [
    ['实际画幅', isKnown ? `${width}×${height}` : ofNodes.join('；') || '未记录'],
    ['时长（秒）', String(effective.get('duration') ?? '')],
    ...['length', 'frames', 'frameCount'].map((name): [string, string] => [
      '帧数',
      String(effective.get(name) ?? ''),
    ]),
  ];
}

/**
 * Follows the order of `SAMPLER_KEYS`, not that of the node, so that all samplers read alike.
 */
const settingsOf = (inputs: JsonObject) =>
  SAMPLER_KEYS.filter((key) => isPlain(inputs[key])).map((key) => `${key}=${inputs[key]}`);

/**
 * Gives, for example, `KSampler · steps=20，cfg=7`. Custom samplers keep their settings in linked
 * nodes, so four of the links are followed too, one step deep.
 */
function samplerLine(graph: ComfyPromptGraph, { class_type, inputs }: ComfyPromptGraph[string]): string {
  const linked = SAMPLER_LINKS.flatMap((name) => {
    const link = inputs[name];
    // A connection is a node id with an output index. Only output 0 is followed; the second check
    // below can't fail once a source is found, and is there to narrow the type.
    const source = isComfyConnection(link) && link[1] === 0 ? graph[String(link[0])] : undefined;
    if (!source || !isComfyConnection(link)) return [];
    const facts = settingsOf(source.inputs);
    const count =
      name === 'sigmas' && source.class_type === 'ManualSigmas' ? sigmaCount(source.inputs.sigmas) : 0;
    // Sigmas are the borders of the steps, so there is one step fewer: `1.0, 0.5, 0` counts 3 and
    // shows 2.
    if (count > 1) facts.push(`推理区间=${count - 1}`);
    return [`${name} → ${link[0]}: ${source.class_type}${facts.length > 0 ? ` · ${facts.join('，')}` : ''}`];
  });
  const settings = [...settingsOf(inputs), ...linked];
  return settings.length > 0 ? `${class_type} · ${settings.join('，')}` : class_type;
}

/** 0 for what is no list of numbers. */
function sigmaCount(value: unknown): number {
  const given =
    typeof value === 'string' && value.length <= 65_536
      ? value.split(/[,\s]+/).filter(Boolean)
      : listOf(value);
  // One sigma alone borders no step, hence at least two. The upper limit of 1025 allows 1024
  // steps.
  const isList =
    given.length >= 2 && given.length <= MAX_SIGMAS && given.every((each) => Number.isFinite(Number(each)));
  return isList ? given.length : 0;
}

/**
 * Keeps the inputs whose key speaks of a LoRA or a strength, as in `7:
 * lora_name=a.safetensors，strength_model=0.8`.
 */
function loraLine(entries: Entry[]): string {
  return entries
    .filter(([, { class_type }]) => /lora/i.test(class_type))
    .slice(0, 16)
    .map(([id, { inputs }]) => {
      const facts = Object.entries(inputs).filter(
        ([key, value]) => /lora|strength/.test(key) && isPlain(value),
      );
      return `${id}: ${facts.map(([key, value]) => `${key}=${value}`).join('，')}`;
    })
    .join('；');
}

function sparseLine(entries: Entry[]): string {
  return entries
    .filter(([, { class_type }]) => /sparse|sageattention|sparge|staattention/i.test(class_type))
    .slice(0, 16)
    .map(([id, { class_type }]) => `${id}: ${class_type}`)
    .join('；');
}

/**
 * The cut comes after flattening, so it limits inputs, not nodes.
 */
function precisionLine(entries: Entry[]): string {
  return entries
    .flatMap(([id, { inputs }]) =>
      Object.entries(inputs)
        .filter(([key, value]) => /dtype|precision|quantization/.test(key) && isPlain(value))
        .map(([key, value]) => `${id}: ${key}=${value}`),
    )
    .slice(0, 16)
    .join('；');
}

/**
 * Two fields for each encoder loader: its files with their indexed paths, and its device. What the
 * graph asks for and what was observed at runtime stay apart in the text, because they may differ.
 */
function encoderFields(
  run: ComfyRunReceipt,
  entries: Entry[],
  product: ProductExecution,
  telemetry: ComfyRunTelemetry | undefined,
): [string, string][] {
  const files = indexedFiles(entries, product);
  const { pid, generation } = telemetry?.runtime ?? {};
  const device = (name: string) => (name === 'cpu' ? 'CPU' : `GPU（${name}）`);
  return entries
    .filter(([, { class_type }]) => ENCODER_LOADER.test(class_type))
    .slice(0, 8)
    .flatMap(([id, { class_type, inputs }]): [string, string][] => {
      const names = Object.values(inputs).filter((value) => ENCODER_WEIGHT.test(textOf(value)));
      const places = names.map((name) => {
        const path = files.find(({ runtimeName }) => runtimeName === name)?.realPath;
        return `${name} → ${path ? `索引物理路径：${path}` : '物理路径未观测'}`;
      });
      // A placement counts only for this run, this loader and the process and generation that the
      // telemetry names. One seen in another process would say nothing about where the encoder is
      // now.
      const placement =
        telemetry?.runId === run.runId &&
        telemetry.encoderPlacements?.find(
          (each) => each.loaderNodeId === id && each.pid === pid && each.generation === generation,
        );
      const seen = placement
        ? `；运行时加载：${device(placement.loadDevice)}；卸载：${device(placement.offloadDevice)}；加载时观测驻留：${device(placement.currentDevice)}`
        : '；实际驻留：未观测';
      return [
        [`编码器 ${id}`, places.join('；') || class_type],
        [`编码器设备 ${id}`, `声明：${textOf(inputs.device) || '默认'}${seen}`],
      ];
    });
}
