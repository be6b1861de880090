/*
 * Registers the fabrio scheme with a command that starts this application again, without waiting
 * for it; a failure only logs a warning.
 */
import type { DesktopRuntime } from '../../runtime/desktop-runtime.ts';
import { registerProtocolClient } from '../../runtime/system/protocol-client.ts';
import { ownArguments } from '../application-services.ts';
import { ownCommand } from '../own-program.ts';

/** Browsers hand addresses of the scheme to the system, and it to this application. */
export function registerImportScheme(
  app: Pick<DesktopRuntime['app'], 'isPackaged'>,
  { FABRIO_REGISTER_PROTOCOL: wish }: NodeJS.ProcessEnv,
): void {
  // '1' registers even an unpackaged build, '0' prevents it; otherwise isPackaged decides.
  if (wish !== '1' && (wish === '0' || !app.isPackaged)) return;
  const command = [...ownCommand(), ...ownArguments()];
  registerProtocolClient({ name: 'Fabrio', scheme: 'fabrio', command }).catch((error: Error) =>
    console.warn('[browser-import] the scheme could not be registered:', error.message),
  );
}
