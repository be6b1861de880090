// Which connected media a mode of a model product takes, and in which role.
import type { CapabilityProfile, ProductMode } from '../../../config/contracts/models/model-product.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';

/**
 * What `productModeInputs` found. A second copy of a picture that is already placed is in neither
 * `active` nor `inactive`.
 */
export interface ProductModeInputs {
  /**
   * Its `modeId` differs from the one passed in when the pictures led to another mode.
   */
  selection: ModelProductSelection;
  /**
   * Missing when the profile has no mode with the selected id; then all references count as
   * active.
   */
  mode?: ProductMode;
  /** Those that the mode takes, with the role that it gives them, then the others. */
  references: readonly ConnectedMediaReference[];
  /**
   * Copies that carry the role they were given, so they can't be found by identity among the
   * references passed in.
   */
  active: readonly ConnectedMediaReference[];
  inactive: readonly ConnectedMediaReference[];
  /** The user wants this mode, which works from words alone. */
  explicitText: boolean;
  /** A first or last frame that the mode can only look at. */
  referenceOnlyFrames: readonly ConnectedMediaReference[];
}

type Role = NonNullable<ConnectedMediaReference['role']>;

const roleOf = ({ role = 'reference' }: ConnectedMediaReference): Role => role;
const isGenerating = ({ operation }: ProductMode): boolean => operation === 'generate';
const slotOf = (mode: ProductMode, kind: string, role: string) =>
  mode.inputs.find((input) => input.kind === kind && input.role === role);
const hasFrameSlots = (mode: ProductMode, kind: string): boolean =>
  Boolean(slotOf(mode, kind, 'first-frame') ?? slotOf(mode, kind, 'last-frame'));

/**
 * Settles the mode first and then places the references in it. The mode changes only if the user
 * didn't choose it, pictures are connected, and the selected mode generates but takes no images.
 */
export function productModeInputs(
  profile: CapabilityProfile,
  selection: ModelProductSelection,
  references: readonly ConnectedMediaReference[],
  choice?: { productId?: unknown; modeId?: unknown },
): ProductModeInputs {
  const selected = profile.modes.find(({ id }) => id === selection.modeId);
  // Both ids have to match; a choice made for another product says nothing about this one.
  const isExplicit = choice?.productId === selection.productId && choice.modeId === selection.modeId;
  const images = references.filter(({ kind }) => kind === 'image');
  const mode =
    !isExplicit && images.length > 0 && selected && isGenerating(selected) && !takesImages(selected)
      ? (modeForImages(profile, images) ?? selected)
      : selected;
  if (!mode) {
    const active = references;
    return { selection, references, active, inactive: [], explicitText: false, referenceOnlyFrames: [] };
  }

  const { active, inactive, referenceOnlyFrames } = placeReferences(mode, selection, references);
  const explicitText = isExplicit && mode.inputs.length === 0;
  // For a mode chosen to work from words alone, unused media that another generating mode could
  // take are left out of `references`. Those that no such mode takes stay in, so a later check can
  // still name them.
  const isTakenElsewhere = ({ kind }: ConnectedMediaReference) =>
    profile.modes.some((other) => isGenerating(other) && other.inputs.some((input) => input.kind === kind));
  // The selection object is passed on unchanged if the mode is the same.
  return {
    selection: mode.id === selection.modeId ? selection : { ...selection, modeId: mode.id },
    mode,
    references: [
      ...active,
      ...(explicitText ? inactive.filter((each) => !isTakenElsewhere(each)) : inactive),
    ],
    active,
    inactive,
    explicitText,
    referenceOnlyFrames,
  };
}

const takesImages = (mode: ProductMode): boolean => mode.inputs.some(({ kind }) => kind === 'image');

/** Only a clear answer counts: of two modes that would do, the user chooses. */
function modeForImages(
  profile: CapabilityProfile,
  images: readonly ConnectedMediaReference[],
): ProductMode | undefined {
  // Plain references set no demand here; only the frame roles that were wired do.
  const roles = new Set(images.map(roleOf).filter((role) => role !== 'reference'));
  const modes = profile.modes.filter(isGenerating);
  // A mode fits if it has a first frame, a slot for each wired role, and no required last frame
  // that nobody connected. With only a last frame wired, it still needs slots for both.
  const fromFrames = modes.filter((mode) => {
    const last = slotOf(mode, 'image', 'last-frame');
    return (
      slotOf(mode, 'image', 'first-frame') &&
      [...roles].every((role) => slotOf(mode, 'image', role)) &&
      (roles.has('last-frame') || !last || last.minimum === 0)
    );
  });
  // Two modes with frames give no answer at all; the search doesn't go on to modes with plain
  // references.
  if (fromFrames.length > 0) return fromFrames.length === 1 ? fromFrames[0] : undefined;
  const fromReferences = modes.filter((mode) => slotOf(mode, 'image', 'reference'));
  return fromReferences.length === 1 ? fromReferences[0] : undefined;
}

/**
 * Places references in three passes: wired frames, then the inputs stored in the selection, then
 * plain references in what is left. Reordering them would let a plain picture take the place of a
 * wired frame.
 */
function placeReferences(
  mode: ProductMode,
  selection: ModelProductSelection,
  references: readonly ConnectedMediaReference[],
) {
  const accepted: ConnectedMediaReference[] = [];
  // Holds the original objects, as `accepted` holds copies; what isn't in here at the end is
  // inactive.
  const placed = new Set<ConnectedMediaReference>();
  const referenceOnlyFrames: ConnectedMediaReference[] = [];
  const isFilled = (kind: string, role: string) =>
    accepted.some((each) => each.kind === kind && each.role === role);

  function accept(reference: ConnectedMediaReference, role: Role): boolean {
    const slot = slotOf(mode, reference.kind, role);
    if (!slot) return false;
    const key = identityOf(reference, role);
    // The same medium in the same role is marked as placed without using up another place, even
    // when the slot is full.
    if (!accepted.some((each) => identityOf(each, roleOf(each)) === key)) {
      const taken = accepted.filter((each) => each.kind === slot.kind && each.role === role);
      if (taken.length >= slot.maximum) return false;
      accepted.push({ ...reference, role });
    }
    placed.add(reference);
    return true;
  }

  for (const reference of references.filter((each) => roleOf(each) !== 'reference')) {
    // If the mode has a slot for one frame but not for this one, the reference isn't turned into a
    // plain one. It stays inactive unless the stored inputs place it.
    if (hasFrameSlots(mode, reference.kind)) accept(reference, roleOf(reference));
    else if (accept(reference, 'reference') && reference.kind === 'image')
      referenceOnlyFrames.push(reference);
  }
  // A stored input counts only while its node is still connected with the same kind, and only if
  // nothing fills that role yet.
  for (const { kind, role, sourceNodeId } of selection.inputs ?? []) {
    const reference = references.find((each) => each.nodeId === sourceNodeId && each.kind === kind);
    if (reference && !placed.has(reference) && !isFilled(kind, role)) accept(reference, role as Role);
  }
  for (const reference of references) {
    // Frames that found no place are skipped, so they don't end up in a role they weren't wired
    // to.
    if (placed.has(reference) || roleOf(reference) !== 'reference') continue;
    // Another card may show the same picture: it would be the first frame and the last one.
    if (accepted.some((each) => identityOf(each, 'reference') === identityOf(reference, 'reference'))) {
      placed.add(reference);
      continue;
    }
    const { kind } = reference;
    const isFree = (role: Role) => slotOf(mode, kind, role) !== undefined && !isFilled(kind, role);
    // A slot for references comes before the frames. If it is full, the picture stays inactive and
    // isn't tried as a frame.
    if (slotOf(mode, kind, 'reference')) accept(reference, 'reference');
    else if (isFree('first-frame')) accept(reference, 'first-frame');
    else if (isFree('last-frame')) accept(reference, 'last-frame');
  }
  const inactive = references.filter((each) => !placed.has(each));
  return { active: accepted, inactive, referenceOnlyFrames };
}

/**
 * Two nodes with the same asset are equal here, while a reference without an asset is known by its
 * node. `derivedFrame` keeps different frames of one asset apart. Passing the same role for both
 * sides compares the media alone.
 */
const identityOf = ({ assetId, nodeId, kind, derivedFrame }: ConnectedMediaReference, role: Role): string =>
  JSON.stringify([assetId || `node:${nodeId}`, kind, derivedFrame, role]);
