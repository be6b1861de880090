// Which connected media feed which inputs of a film's model, as the node remembers it.
import type { ProductMode } from '../../../../config/contracts/models/model-product.ts';
import type {
  ModelProductSelection,
  SelectedInput,
} from '../../../../config/contracts/models/product-selection.ts';
import type { ConnectedMediaReference } from '../../../media/connected-media-inputs.ts';
import type { ProductModeInputs } from '../../../media-actions/inputs/product-mode-inputs.ts';
import type { FrameInput } from '../derived/derived-nodes.ts';

type Reference = Pick<ConnectedMediaReference, 'nodeId' | 'kind' | 'role'>;

interface Wish {
  sourceNodeId: string;
  kind: string;
  role: string;
  includeAudio?: boolean;
}

/** What the mode has no place for is left out. */
function fitted(mode: ProductMode, wishes: readonly Wish[]): SelectedInput[] {
  return wishes.flatMap((wish) => {
    const slot = mode.inputs.find(({ kind, role }) => kind === wish.kind && role === wish.role);
    return slot ? [{ inputId: slot.id, ...wish }] : [];
  });
}

/** New frames take the place of those of the same role; a film that was silenced stays so. */
export function withFrames(
  mode: ProductMode,
  references: readonly Reference[],
  inputs: readonly SelectedInput[] | undefined,
  frames: readonly FrameInput[],
): SelectedInput[] {
  const isReplaced = ({ nodeId, role = 'reference' }: Reference) =>
    frames.some((frame) => frame.role === role && (role !== 'reference' || frame.sourceNodeId === nodeId));
  const kept = references
    .filter((reference) => !isReplaced(reference))
    .map((reference) => wishOf(reference, usesSound(inputs, reference.nodeId)));
  const added = frames.flatMap(({ role, sourceNodeId }) =>
    sourceNodeId === undefined ? [] : [{ sourceNodeId, kind: 'image', role }],
  );
  return fitted(mode, [...kept, ...added]);
}

/** What the node remembers of them. Who wanted its film made from words alone wants these pictures in it now. */
export function framesPatch(
  { mode, active, explicitText }: ProductModeInputs,
  selection: ModelProductSelection,
  frames: readonly FrameInput[],
): Record<string, unknown> {
  if (!mode) return {};
  const inputs = withFrames(mode, active, selection.inputs, frames);
  return {
    mediaProductSelection: { ...selection, inputs },
    ...(explicitText && { videoInputMode: undefined }),
  };
}

const wishOf = ({ nodeId, kind, role = 'reference' }: Reference, isHeard: boolean): Wish => ({
  sourceNodeId: nodeId,
  kind,
  role,
  ...(kind === 'video' && !isHeard && { includeAudio: false }),
});

export const usesSound = (inputs: readonly SelectedInput[] | undefined, nodeId: string): boolean =>
  inputs?.find(({ kind, sourceNodeId }) => kind === 'video' && sourceNodeId === nodeId)?.includeAudio !==
  false;

/** Switches the sound of one film on or off. */
export function withSoundOf(
  mode: ProductMode,
  references: readonly Reference[],
  inputs: readonly SelectedInput[] | undefined,
  filmId: string,
): SelectedInput[] {
  const wishes = references.map((reference) =>
    wishOf(reference, usesSound(inputs, reference.nodeId) !== (reference.nodeId === filmId)),
  );
  return fitted(mode, wishes);
}
