// What a film will be made with, as it is put to the user before it costs: the very settings that it will have, and what he may say
// to them.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { isPaidRoute, type MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import type { ModelControl } from '../../../../config/contracts/models/model-controls.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { Translate } from '../../../i18n/translate.ts';
import { videoAudioComposition } from '../../../media-actions/products/product-selection.ts';
import {
  describeGenerationModelConfiguration,
  type GenerationModelConfiguration,
  generationModelConfirmationText,
} from '../../../media-generation/clips/generation-model-configuration.ts';
import { lengthsIn, nearestLength } from '../../../media-generation/clips/shot-length.ts';
import type { NodeParameterConfiguration } from '../../../model-routes/node-parameters/node-parameters.ts';
import type { SentMedium } from '../agent-method.ts';
import { beginning } from '../canvas/card-in-brief.ts';

export interface ConfirmationOption {
  readonly label: string;
  readonly description: string;
  readonly recommended?: true;
}

export interface GenerationConfirmation {
  /**
   * Follows from the card: a product goes before a bundle, and what has neither is generic.
   */
  readonly kind: 'model-product' | 'nimbra-bundle' | 'generic';
  readonly summary: string;
  readonly question: string;
  /** The same for another film that is made with the very same, whatever was asked for. */
  readonly terms: string;
  /** Where the settings come from. */
  readonly sources: JsonObject;
  readonly options: readonly ConfirmationOption[];
}

export interface ConfirmedCard {
  readonly node: CanvasNode;
  readonly isNew: boolean;
  readonly configuration: NodeParameterConfiguration;
  /** Of the media that are linked to it. */
  readonly inputs: readonly string[];
  /** The same, as its user knows them. */
  readonly sent: readonly SentMedium[];
  /** Of the maker's model, where its files lie on the canvas. */
  readonly bundle?: GenerationModelConfiguration;
}

const CONFIRM_GENERATION = '确认生成';
/**
 * Cuts long values of single controls in the summary; labels of choices stay whole.
 */
const MAX_VALUE = 120;
const MAX_NAME = 40;
/**
 * parameterLines recognises the length by this very array, so PLAIN has to hold it and not a copy.
 * Where both ids have a number, durationSeconds is shown.
 */
const LENGTH = ['durationSeconds', 'duration'];
/** In the words of everybody, whatever their model calls them. */
const PLAIN: readonly (readonly [ids: readonly string[], label: string, unit: string])[] = [
  [LENGTH, '单段时长', '秒'],
  [['width'], '宽度', 'px'],
  [['height'], '高度', 'px'],
  [['steps'], '采样步数', ''],
  [['seed'], '随机种子', ''],
];

/** `first` is false once the user was asked about it before. */
export function generationConfirmationFor(
  card: ConfirmedCard,
  t: Translate,
  first = true,
): GenerationConfirmation {
  const { node, isNew, configuration, bundle, sent } = card;
  // A new card has no id to name as a source yet.
  const sourceNodeId = isNew ? null : node.id;
  const confirm = (description: string) => ({
    label: t(CONFIRM_GENERATION),
    description: t(description),
    recommended: true as const,
  });
  const adjust = (label: string, description: string) => ({ label: t(label), description: t(description) });
  // Tested first, as a product brings its own selection and digest; a card with both a product and
  // a bundle is put as a product.
  if (configuration.product) {
    const summary = modelProductConfirmationSummary(card, t);
    const question = t(
      first ? '请确认当前模型配置：{summary}。' : '请再次确认调整后的模型配置：{summary}。',
      {
        summary,
      },
    );
    const { selection, authorityDigest: configurationRevision } = configuration;
    const sources = { sourceNodeId, selection: { ...selection }, configurationRevision };
    const options = [confirm('使用上方当前配置继续'), adjust('调整参数', '说明希望修改的设置或可选 LoRA')];
    return { kind: 'model-product', summary, terms: summary, question, sources, options };
  }
  if (bundle) {
    const options = [
      confirm('使用上方当前配置继续'),
      adjust('调整步数', '告诉 Agent 新的采样步数'),
      adjust('调整分辨率', '告诉 Agent 目标宽高或画幅'),
      adjust('调整 LoRA', '选择 LoRA 与强度'),
      adjust('调整底层组件', '覆盖 UNET、编码器或 VAE'),
    ];
    const question = generationModelConfirmationText(bundle, first, t);
    const summary = describeGenerationModelConfiguration(bundle, t);
    return { kind: 'nimbra-bundle', summary, terms: summary, question, sources: bundle.sources, options };
  }
  // Left for cards with neither product nor bundle. The route may still have an empty model id.
  const { route } = configuration;
  const isPaid = isPaidRoute(route as MediaRoute);
  const names = sent.map(({ title }) => beginning(title, MAX_NAME)).join(', ');
  // Told only for a paid route with linked media; each title is cut to 40 characters at most.
  const along = isPaid && names ? [t('一起发送给服务：{names}', { names })] : [];
  const parameters = [...parameterLines(configuration, t), ...along];
  // Tested for emptiness rather than for undefined, since a route without a choice has '' as its
  // model id.
  const summary = t('当前视频路由：{model}（{provider}）；{parameters}', {
    model: route.modelId || t('尚未选择'),
    provider: route.providerId || t('待检查'),
    parameters: parameters.join(t('；')) || t('本次未指定额外参数'),
  });
  const question = t(
    first
      ? '是否按当前视频路由与本次参数生成？{summary}。可确认生成，或说明希望调整的参数；可用范围由当前模型／服务的能力与预检决定。'
      : '请再次确认当前视频路由与参数：{summary}。可确认生成，或说明希望调整的参数；可用范围由当前模型／服务的能力与预检决定。',
    { summary },
  );
  const options = [
    confirm(isPaid ? '使用上方当前路由与参数继续，由付费服务生成' : '使用上方当前路由与参数继续'),
    adjust('调整参数', '说明需要修改的时长、画幅或其他参数'),
  ];
  const sources = { route: route.modelId ? { ...route } : null, sourceNodeId };
  // Built without the wish: where a model makes 5 or 10 seconds, films that want 5 and 6 both say
  // 5 and so have equal terms. Card id and sent media stay out too, as they differ between films
  // with the same settings.
  const terms = [route.providerId, route.modelId, ...parameterLines(configuration, t, false)].join('\n');
  return { kind: 'generic', summary, terms, question, sources, options };
}

/** What the card itself says goes with it: whoever confirms sees what will run. */
function parameterLines(
  { controls, value }: NodeParameterConfiguration,
  t: Translate,
  tellsWish = true,
): string[] {
  // Read from the values and not from the controls, so a seed is shown even if the model declares
  // no control for it. A value that is no finite number is passed over here.
  const known = PLAIN.flatMap(([ids, label, unit]) => {
    const given = ids.map((id) => value[id]).find(isFiniteNumber);
    if (given === undefined) return [];
    // Only a length is fitted to what the model can make; the other figures are shown as they are
    // given.
    const control = ids === LENGTH ? controls.find(({ id }) => ids.includes(id)) : undefined;
    return [`${t(label)} ${control ? lengthLine(given, control, t, tellsWish) : `${given}${t(unit)}`}`];
  });
  const named = PLAIN.flatMap(([ids]) => ids);
  // A control leaves this list only if its value is a number. A seed of "auto" was not shown above
  // and would otherwise be lost.
  const others = controls.filter(({ id }) => !named.includes(id) || !isFiniteNumber(value[id]));
  return [...known, ...controlLines(others, value, t)];
}

/** A model that can't make this length makes the nearest that it can. */
function lengthLine(wished: number, control: ModelControl, t: Translate, tellsWish: boolean): string {
  // With lengths of 5 and 10, a wish of 6 gives 5 and the longer sentence. Without known lengths
  // the wish stands as it is.
  const [seconds, lengths] = [nearestLength(wished, control), lengthsIn(control)];
  if (seconds === wished || !lengths || !tellsWish) return `${lengths ? seconds : wished}${t('秒')}`;
  return t('{seconds}秒（想要 {wished}秒，这个模型能做 {lengths}秒）', { seconds, wished, lengths });
}

const controlLines = (controls: readonly ModelControl[], value: JsonObject, t: Translate): string[] =>
  controls.flatMap(({ id, label, choices, unit = '', nodeField }) => {
    const given = value[id];
    const isText = nodeField === 'prompt' || nodeField === 'text';
    // Prompts are too long for a summary and aren't settings. Zero and false pass, as they are
    // real choices.
    if (isText || given === undefined || given === '' || given === null) return [];
    if (typeof given === 'boolean') return [t(given ? '{label} 开启' : '{label} 关闭', { label: t(label) })];
    // The label is looked up by strict equality; a value that isn't among the choices is written
    // out as text.
    const chosen = choices?.find((choice) => choice.value === given)?.label;
    return [`${t(label)} ${chosen ? t(chosen) : String(given).slice(0, MAX_VALUE)}${t(unit)}`];
  });

export function modelProductConfirmationSummary(
  { node, configuration, inputs }: ConfirmedCard,
  t: Translate,
): string {
  const { controls, value, modelLabel, modeLabel, product, selection } = configuration;
  const { enableAudio } = dataOf(node);
  const composition = product && selection ? videoAudioComposition(product, selection.modeId) : undefined;
  // The sound is mentioned only if the card says on or off and the mode can put out audio. False
  // is told as well, since the film will then be silent.
  const hasSound = enableAudio !== undefined && objectOf(composition).audioOutput !== undefined;
  const loras = lorasOf(configuration);
  return [
    t(modelLabel),
    ...(modeLabel ? [t(modeLabel)] : []),
    ...controlLines(controls, value, t),
    ...(hasSound ? [t(enableAudio ? '生成声音 开启' : '生成声音 关闭')] : []),
    t('输入素材 {count} 项', { count: inputs.length }),
    `${t('LoRA：')}${loras.join(' → ') || t('不使用')}`,
  ].join(t('；'));
}

/** In the order in which they work. */
function lorasOf({ product, selection }: NodeParameterConfiguration): string[] {
  // Labels and strength controls come from the product; the selection knows only ids and
  // strengths.
  const offered = listOf(product?.loras).map(objectOf);
  // A LoRA without the flag counts as used; only an explicit false leaves it out.
  const used = (selection?.loras ?? []).filter(({ enabled }) => enabled !== false);
  return used.map(({ id, strengths = {} }) => {
    // One that the product doesn't offer is still named, by its id and without strengths, so that
    // the user sees it.
    const { label = id, strengthControls } = offered.find((lora) => lora.id === id) ?? {};
    // A chosen strength of 0 is kept; the default fills in only where none is given. With a
    // default of 1 and 0.4 chosen the line reads 强度 0.4.
    const strong = listOf(strengthControls)
      .map(objectOf)
      .map((control) => `${control.label ?? control.id} ${strengths[String(control.id)] ?? control.default}`);
    return strong.length > 0 ? `${label}（${strong.join('，')}）` : String(label);
  });
}
