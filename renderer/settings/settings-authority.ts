// Lets code outside the settings screens change a setting through whoever owns them.
import { refusal } from '../../config/contracts/failure.ts';

export interface SettingsAuthority {
  applyPatch(patch: Record<string, unknown>): Promise<SettingsPatchResult>;
  snapshot: unknown;
}
export type SettingsPatchResult = { ok: true; [detail: string]: unknown } | { ok: false; error: string };

/**
 * One slot for the whole module: registering again replaces the former owner.
 */
let authority: SettingsAuthority | null = null;

export function registerSettingsAuthority(next: SettingsAuthority): void {
  authority = next;
}

export async function applySettingsAuthorityPatch(
  patch: Record<string, unknown>,
): Promise<SettingsPatchResult> {
  if (!authority) return { ok: false, error: 'SETTINGS_AUTHORITY_UNAVAILABLE' };
  try {
    // The await keeps a rejection inside this try, so that callers get a refusal as a result
    // instead of an exception.
    return await authority.applyPatch(patch);
  } catch (error) {
    return refusal(error);
  }
}

/**
 * Null as long as nobody is registered.
 */
export const settingsAuthoritySnapshot = (): unknown => authority?.snapshot ?? null;
