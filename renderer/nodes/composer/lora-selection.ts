// The LoRAs of a node: which of them its rows offer, and what a choice makes of the list.
import type { FailureValues } from '../../../config/contracts/failure.ts';
import type { ControlValue } from '../../../config/contracts/models/model-controls.ts';
import type { SelectedLora } from '../../../config/contracts/models/product-selection.ts';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';

/**
 * Read-only: the functions here answer with a new list, or the same one where nothing moves, and
 * don't alter the one they get.
 */
type Loras = readonly SelectedLora[];

export type LoraProduct = Pick<NodeModelProduct, 'loras' | 'defaultLoras' | 'lastUsedLoras'>;

export const NO_LORA = 'none';
export const DEFAULT_LORAS = 'defaults';
/**
 * An id that reads 'none' becomes 'lora:none' and can't be mistaken for `NO_LORA`.
 */
const LORA_PREFIX = 'lora:';

export interface LoraOption {
  /** `NO_LORA`, `DEFAULT_LORAS` or what `loraValue` makes of an id. */
  readonly value: string;
  /**
   * A text to translate; its `{label}` is filled from `values`.
   */
  readonly label: string;
  readonly values?: FailureValues;
  readonly disabled?: boolean;
}

/** So that no id is taken for one of the two other choices. */
export const loraValue = (id: string | undefined): string => (id === undefined ? NO_LORA : LORA_PREFIX + id);

/** Of the row at the index; the empty row comes after the last. */
export function loraOptions(product: LoraProduct, chosen: Loras, index: number): LoraOption[] {
  const { loras = [] } = product;
  const own = chosen[index];
  // What another row holds is offered but disabled, so an id stays unique in the list. The rows
  // use it as their key.
  const elsewhere = new Set(chosen.filter((_, row) => row !== index).map(({ id }) => id));
  const offered = loras.map(({ id, label, availability }): LoraOption => {
    const isIndexed = availability.status === 'indexed';
    const isOff = own?.id === id && own.enabled === false;
    return {
      value: loraValue(id),
      label: isIndexed ? (isOff ? '{label}（已停用）' : '{label}') : '{label}（文件不可用）',
      values: { label },
      disabled: !isIndexed || elsewhere.has(id),
    };
  });
  // A chosen LoRA that the product has dropped gets a disabled option of its own, so that the
  // select still has one for its value.
  const isGone = own !== undefined && !loras.some(({ id }) => id === own.id);
  return [
    { value: NO_LORA, label: '不使用 LoRA' },
    {
      value: DEFAULT_LORAS,
      label: product.lastUsedLoras ? '使用最近实际用过的 LoRA' : '使用模型默认 LoRA',
    },
    ...offered,
    ...(isGone
      ? [
          {
            value: loraValue(own.id),
            label: '{label}（兼容配置不可用）',
            values: { label: own.id },
            disabled: true,
          },
        ]
      : []),
  ];
}

/**
 * The value must come from `loraOptions`: what is neither of the two fixed choices is cut as a
 * prefixed id. In the empty row, `NO_LORA` matches no index and leaves the choice as it is.
 */
export function chooseLora(product: LoraProduct, chosen: Loras, index: number, value: string): Loras {
  if (value === NO_LORA) return chosen.filter((_, row) => row !== index);
  // Replaces the whole list, not just this row.
  if (value === DEFAULT_LORAS) return defaultLoras(product);
  const id = value.slice(LORA_PREFIX.length);
  const own = chosen[index];
  if (!own) return [...chosen, { id }];
  // Choosing the same LoRA again switches it on and keeps its strengths. Another one starts
  // without any, as strengths belong to the LoRA they were set for.
  return chosen.with(index, own.id === id ? { ...own, enabled: true } : { id });
}

/**
 * What was used last goes first, even if it was no LoRA at all: an empty list there gives an empty
 * list. The model's defaults carry no strengths.
 */
const defaultLoras = ({ lastUsedLoras, defaultLoras }: LoraProduct): Loras =>
  lastUsedLoras
    ? lastUsedLoras.loras.map(({ id, strengths }) => ({ id, strengths: numbersOf(strengths) }))
    : defaultLoras.map((id) => ({ id }));

/**
 * A missing flag means on, so the first toggle writes false and the next one true.
 */
export const toggleLora = (chosen: Loras, index: number): Loras =>
  chosen.map((lora, row) => (row === index ? { ...lora, enabled: lora.enabled === false } : lora));

export function raiseLora(chosen: Loras, index: number): Loras {
  const own = chosen[index];
  // Undefined for the first row, which therefore stays where it is. Raising index 2 of a, b, c
  // gives a, c, b.
  const above = chosen[index - 1];
  return own && above ? chosen.with(index - 1, own).with(index, above) : chosen;
}

/** Without a value the strength is the LoRA's own. */
export function setLoraStrength(
  chosen: Loras,
  index: number,
  controlId: string,
  value: ControlValue | undefined,
): Loras {
  return chosen.map((lora, row) => {
    if (row !== index) return lora;
    // Takes the old value out first, so that no value leaves no key behind rather than one holding
    // undefined.
    const { [controlId]: _, ...others } = lora.strengths ?? {};
    return { ...lora, strengths: value === undefined ? others : { ...others, [controlId]: Number(value) } };
  });
}

/**
 * Control values needn't be numbers, but a stored strength is one.
 */
const numbersOf = (strengths: Readonly<Record<string, ControlValue>>): Record<string, number> =>
  Object.fromEntries(Object.entries(strengths).map(([id, value]) => [id, Number(value)]));
