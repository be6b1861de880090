// What stands in for the services that are not part of the program yet, so that routes and handlers keep their final
// form: each operation fails with the service's own code.
import { codedError } from './coded-error.ts';

/** Every operation of the stand-in throws the code. */
export function unavailableService<Service extends object>(code: string): Service {
  const operation = () => {
    throw codedError(code);
  };
  return new Proxy({} as Service, {
    // An object with a `then` would be awaited, and one with a `dispose` has something to close.
    get: (_, name) =>
      typeof name === 'symbol' || name === 'then' || name === 'dispose' ? undefined : operation,
  });
}

/** "pluginService" fails with "PLUGIN_SERVICE_UNAVAILABLE". */
export function unavailableCode(member: string): string {
  return `${member.replaceAll(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}_UNAVAILABLE`;
}
