// What stands in for the services that are not part of the program yet, so that routes and handlers keep their final
// form: each operation fails with the service's own code.
import { failure } from './failure.ts';

/** An object with a `then` would be awaited, and one with a `dispose` or `close` has something to end. */
const ABSENT: ReadonlySet<string> = new Set(['then', 'dispose', 'close']);

/** Every operation of the stand-in throws the code, except those that are there already. */
export function unavailableService<Service extends object>(
  code: string,
  available: Partial<Service> = {},
): Service {
  const operation = () => {
    throw failure(code);
  };
  return new Proxy({} as Service, {
    get(_, name) {
      if (name in available) return available[name as keyof Service];
      return typeof name === 'symbol' || ABSENT.has(name) ? undefined : operation;
    },
  });
}

/** "pluginService" fails with "PLUGIN_SERVICE_UNAVAILABLE", as "plugin-service" does. */
export function unavailableCode(member: string): string {
  const words = member.replaceAll(/[A-Z]/g, (letter) => `_${letter}`).replaceAll('-', '_');
  return `${words.toUpperCase()}_UNAVAILABLE`;
}
