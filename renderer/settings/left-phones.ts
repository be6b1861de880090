// What was written on a phone is its user's own until he removes that phone: it may have been lost long before.
import type { LocalBackend } from '../backend/local-backend.ts';

/** When the phones were removed on one of which any of these was changed; nothing where none was. */
export async function leftPhoneOf(
  { comfyConnectionRead }: Pick<LocalBackend, 'comfyConnectionRead'>,
  written: readonly { readonly changedOnPhoneAt?: unknown }[],
): Promise<number | undefined> {
  const times = written.flatMap(({ changedOnPhoneAt }) => (changedOnPhoneAt ? Number(changedOnPhoneAt) : []));
  if (times.length === 0) return undefined;
  const { phonesLeftAt = 0 } = await comfyConnectionRead();
  return times.some((time) => time <= phonesLeftAt) ? phonesLeftAt : undefined;
}
