// What stays of a pairing: the address of the user's own tunnel, and where Natpierce is installed.
import { isAbsolute, join, normalize } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { isObject } from '../../config/contracts/json-values.ts';
import type { NatpierceInspection } from '../../config/contracts/remote/remote-mobile-status.ts';
import { type Of, optional, read, record, text } from '../../config/contracts/schema.ts';
import { atomicJson } from '../../local-backend/files/atomic-file.ts';
import { optionalBytes } from '../../local-backend/files/optional-file.ts';
import { type OwnValues, openOwnValues } from '../../local-backend/files/own-marks.ts';
import { isFile } from '../../local-backend/files/path-facts.ts';
import { readSettingsFile } from '../../local-backend/files/settings-file.ts';

const REMOTE_MOBILE_SETTINGS = record({
  natpierceDirectory: optional(text),
  overlayOrigin: optional(text),
});
export type RemoteMobileSettings = Of<typeof REMOTE_MOBILE_SETTINGS>;

const NATPIERCE_FILES = ['natpierce.exe', 'natpierce.dll', 'network.dll'];

/** The address gets the token of the phone, and the program is started: neither counts where it came with somebody else's projects. */
const ownWays = (path: string): OwnValues =>
  openOwnValues('own-pairing-ways', path, () => Object.values(readSettingsFile(path) ?? {}));

/** What is not there yet is empty. A damaged file fails the call that would write it anew. */
export function readPairingSettings(path: string): RemoteMobileSettings {
  const own = ownWays(path);
  return Object.fromEntries(Object.entries(writtenIn(path)).filter(([, value]) => own.has(value)));
}

export async function writePairingSettings(path: string, settings: RemoteMobileSettings): Promise<void> {
  const own = ownWays(path);
  for (const value of Object.values(settings)) own.add(value);
  await atomicJson(path, settings);
}

function writtenIn(path: string): RemoteMobileSettings {
  const written = optionalBytes(path)?.toString('utf8');
  if (written === undefined) return {};
  const found: unknown = JSON.parse(written.replace(/^\uFEFF/, ''));
  if (!isObject(found)) throw new Error('pairing_settings_invalid');
  return read(REMOTE_MOBILE_SETTINGS, found) ?? {};
}

/** For a call that leaves the file alone. */
export function readableSettings(path: string): RemoteMobileSettings {
  try {
    return readPairingSettings(path);
  } catch {
    return {};
  }
}

export const storedOrigin = (path: string): string => validOrigin(readableSettings(path).overlayOrigin);

export function validOrigin(given: string | undefined): string {
  try {
    return pairingOverlayOrigin(given);
  } catch {
    return '';
  }
}

/** The address under which a tunnel of the user's own reaches the gateway. */
export function pairingOverlayOrigin(given: string | undefined): string {
  if (!given) return '';
  const url = URL.parse(given);
  if (!url) throw failure('pairing_address_incomplete');
  const isPlain =
    ['http:', 'https:'].includes(url.protocol) && url.pathname === '/' && url.href === `${url.origin}/`;
  if (!isPlain) throw failure('pairing_address_too_long');
  return url.origin;
}

export async function inspectNatpierceDirectory(given: string): Promise<NatpierceInspection> {
  if (!isAbsolute(given)) throw failure('natpierce_folder_invalid');
  const directory = normalize(given);
  return {
    directory,
    executablePath: join(directory, NATPIERCE_FILES[0]!),
    missing: NATPIERCE_FILES.filter((name) => !isFile(join(directory, name))),
  };
}
