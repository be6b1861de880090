// Which settings of a model product its form shows, and what a change of one writes into the node.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ControlValue, ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { NodeModelProduct } from '../../model-routes/generation-model-option.ts';

type Data = CanvasNode['data'];

export interface ProductControls {
  readonly primary: readonly ModelControl[];
  readonly advanced: readonly ModelControl[];
}

/** These have a place of their own in the composer. */
const WRITTEN_ELSEWHERE: readonly unknown[] = ['prompt', 'text', 'aspectRatio', 'ratio'];

export function productControls(product: NodeModelProduct, mode: ProductMode | undefined): ProductControls {
  const controls = [...product.capabilityProfile.controls, ...(mode?.controls ?? [])].filter(
    ({ hidden, nodeField }) => !hidden && !WRITTEN_ELSEWHERE.includes(nodeField),
  );
  const isAdvanced = ({ presentation }: ModelControl) => presentation === 'advanced';
  return {
    primary: controls.filter((control) => !isAdvanced(control)),
    advanced: controls.filter(isAdvanced),
  };
}

/** A picture takes its size from a ratio while nobody has given it one in pixels. */
export function takesRatio(product: NodeModelProduct, mode: ProductMode | undefined): boolean {
  const fields = [...product.capabilityProfile.controls, ...(mode?.controls ?? [])].map(
    ({ nodeField }) => nodeField,
  );
  const hasOne = (name: string) => fields.filter((field) => field === name).length === 1;
  return (
    fields.some((field) => field === 'aspectRatio' || field === 'ratio') ||
    (hasOne('width') && hasOne('height'))
  );
}

/** Of the modes that make something new. */
export const generatingModes = ({ capabilityProfile }: NodeModelProduct): readonly ProductMode[] =>
  capabilityProfile.modes.filter(
    ({ operation, mediaActionId }) => operation === 'generate' && !mediaActionId,
  );

/** A field of the node that mirrors the setting would win over the stored value, so both say the same. */
export function withParameter(
  selection: ModelProductSelection,
  { id, nodeField }: ModelControl,
  value: ControlValue | undefined,
): Data {
  const { [id]: _, ...others } = selection.parameters;
  const parameters = value === undefined ? others : { ...others, [id]: value };
  return {
    mediaProductSelection: { ...selection, parameters },
    ...(nodeField && { [nodeField]: value }),
  };
}
