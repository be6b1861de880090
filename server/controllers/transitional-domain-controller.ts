// Records of generation tasks: each route is one command of the command table.
import { answered, type Controller } from './controller.ts';

/**
 * From the exact path to the name that `invokeCommand` gets. A new command of this kind needs just
 * a line here.
 */
const TRANSITIONAL_DOMAIN_ROUTES: Readonly<Record<string, string>> = Object.freeze({
  '/api/assets/generation-task': 'projectUpsertGenerationTask',
  '/api/generation/create': 'projectGenerationCreate',
  '/api/generation/transition': 'projectGenerationTransition',
  '/api/generation/finalize': 'projectGenerationFinalize',
  '/api/generation/start': 'projectGenerationStart',
  '/api/generation/fail': 'projectGenerationFail',
});

/**
 * Other methods and paths get null, even a GET on a listed path. The body goes to the command as
 * it came, so checking it is left to the command.
 */
export function createTransitionalDomainHttpController(
  invokeCommand: (method: string, payload: unknown) => Promise<unknown>,
): Controller {
  return Object.freeze({
    async route(method: string, { pathname }: URL, body: unknown) {
      if (method !== 'POST' || !Object.hasOwn(TRANSITIONAL_DOMAIN_ROUTES, pathname)) return null;
      return answered(await invokeCommand(TRANSITIONAL_DOMAIN_ROUTES[pathname]!, body));
    },
  });
}
