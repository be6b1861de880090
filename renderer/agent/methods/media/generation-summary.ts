// What the user is told before a medium is made that costs: the model, and the settings with which it will run.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { NodeParameterConfiguration } from '../../../model-routes/node-parameters/node-parameters.ts';
import type { ApprovalTarget, ShownSetting } from '../agent-method.ts';

export interface SummarizedCard {
  readonly node: CanvasNode;
  readonly configuration: NodeParameterConfiguration;
  /** Of the media that are linked to it. */
  readonly inputs: readonly string[];
}

/**
 * Counts the rows for controls only. The rows for the model, the linked inputs and the LoRAs come
 * on top, so a card with 12 set controls shows the first 10 of them and still names its LoRAs.
 */
const MAX_SHOWN = 10;
const MAX_VALUE = 120;
const NAMES: Readonly<Record<CloudMediaKind, string>> = {
  image: '新图片',
  video: '新视频',
  audio: '新音频',
  '3d': '新模型',
};
const FLAGS = { true: '已开启', false: '已关闭' } as const;

/**
 * The rows stand in a fixed order: the kind for a card without a title, the model with its mode,
 * the set controls, the count of linked inputs, then the LoRAs. A card with neither title nor
 * clipTitle gets an empty title, and its first row says what is new instead.
 */
export function generationSummary(
  { node, configuration, inputs }: SummarizedCard,
  kind: CloudMediaKind,
): ApprovalTarget {
  const { controls, value, modelLabel, modeLabel } = configuration;
  const settings = controls.flatMap(({ id, label, choices, unit = '' }) => {
    const given = value[id];
    // An unset control leaves no row. 0 and false are real settings and stay.
    if (given === undefined || given === '' || given === null) return [];
    const chosen = choices?.find((choice) => choice.value === given)?.label;
    const flag = typeof given === 'boolean' ? FLAGS[`${given}`] : undefined;
    // The label of a matching choice goes first, then the on or off word, then the raw value. The
    // unit is added after the cut, so a long value can't push it out: 5 with the unit "s" and no
    // matching choice reads "5s".
    return [{ label, value: chosen ?? flag ?? `${String(given).slice(0, MAX_VALUE)}${unit}` }];
  });
  const { title, clipTitle } = dataOf(node);
  return {
    id: node.id,
    title: title || clipTitle || '',
    settings: [
      ...(title || clipTitle ? [] : [{ label: NAMES[kind] }]),
      { label: modelLabel, ...(modeLabel && { value: modeLabel }) },
      ...settings.slice(0, MAX_SHOWN),
      ...(inputs.length > 0 ? [{ label: '输入素材 {count} 项', values: { count: inputs.length } }] : []),
      ...lorasOf(configuration),
    ],
  };
}

/** In the order in which they work, of a model that takes any. */
function lorasOf({ product, selection }: NodeParameterConfiguration): ShownSetting[] {
  const offered = listOf(product?.loras).map(objectOf);
  // A product that lists no LoRAs gets no row, while one that lists some gets a row even when none
  // is in use.
  if (offered.length === 0) return [];
  // A missing `enabled` counts as in use; only an explicit false takes a LoRA out.
  const used = (selection?.loras ?? []).filter(({ enabled }) => enabled !== false);
  // A LoRA labelled Film with the strengths 0.8 and 0.6 reads "Film（0.8，0.6）". Without strengths
  // the bare label stands, and an id that the product doesn't list stands for itself.
  const named = used.map(({ id, strengths = {} }) => {
    const label = offered.find((lora) => lora.id === id)?.label ?? id;
    const strong = Object.values(strengths);
    return strong.length > 0 ? `${label}（${strong.join('，')}）` : String(label);
  });
  return [{ label: 'LoRA', value: named.join(' → ') || '不使用' }];
}
