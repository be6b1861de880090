// Which settings of a model product its form shows.
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';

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
