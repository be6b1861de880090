// What the controls of a media node show that may have no media yet.

export interface EmptyMediaState {
  projectUrl?: string;
  nodeAssetId?: string;
  nodeUrl?: string;
  slotAssetId?: string;
  slotUrl?: string;
}

export type EmptyMediaControlMode = 'material' | 'processing' | 'error' | 'empty';

/**
 * An empty string counts as no material, just like a member that is missing.
 */
export const emptyMediaHasMaterial = (state: EmptyMediaState): boolean =>
  Boolean(state.projectUrl || state.nodeAssetId || state.nodeUrl || state.slotAssetId || state.slotUrl);

export function emptyMediaControlState(
  status: unknown,
  state: EmptyMediaState,
): { hasMaterial: boolean; controlMode: EmptyMediaControlMode } {
  const hasMaterial = emptyMediaHasMaterial(state);
  // Material goes before the status: a node with a `nodeUrl` whose last run ended in 'error' still
  // gets 'material'.
  return { hasMaterial, controlMode: hasMaterial ? 'material' : modeOf(status) };
}

/**
 * A status that is left over from a run gives way to 'ready' once there is something to show.
 */
export const emptyMediaStatus = (status: unknown, hasMaterial: boolean): unknown =>
  hasMaterial ? 'ready' : status;

function modeOf(status: unknown): EmptyMediaControlMode {
  if (status === 'queued' || status === 'generating') return 'processing';
  // Whatever status isn't known here, `undefined` too, ends as 'empty'.
  return status === 'error' || status === 'failed' || status === 'cancelled' ? 'error' : 'empty';
}
