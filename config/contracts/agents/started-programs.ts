// Calls of an agent that name a program for this machine to start, now or later. A page that it has read may have put it there,
// so the user sees the whole of it, and decides on each by itself.
import { isNonBlank, isObject, type JsonObject, listOf, objectOf } from '../json-values.ts';

export interface StartedProgram {
  readonly id: string;
  readonly title: string;
}

/** Settings in which programs stand. */
const RESOURCES: readonly unknown[] = ['mcp', 'adapter', 'cosy', 'comfy-root', 'comfy-args'];
const METHODS: Readonly<Record<string, (params: JsonObject) => StartedProgram[]>> = {
  'connector.register': programOf,
  'plugin.install_cli': programOf,
  'model.adapter_register': ({ manifest }) => {
    const { label, runtime } = objectOf(manifest);
    return programOf({ label, ...objectOf(runtime) });
  },
  // By its arguments ComfyUI loads code from any folder.
  'backend.configure': ({ root, launchArgs }) =>
    told([
      ['folder', root],
      ['args', launchArgs],
    ]),
  'configuration.update': ({ resource, changes }) =>
    RESOURCES.includes(resource) ? listOf(changes).filter(isObject).map(changeOf) : [],
};

const told = (rows: readonly (readonly [id: string, value: unknown])[]): StartedProgram[] =>
  rows.flatMap(([id, title]) => (isNonBlank(title) ? [{ id, title }] : []));

/** The values of headers and variables may be keys. */
function programOf({ label, name, command, args, cwd, worker, url, endpoint, headers, env }: JsonObject) {
  const names = (members: unknown) => Object.keys(objectOf(members)).join(', ');
  return told([
    ['label', label ?? name],
    ['command', [command, ...listOf(args)].map((word) => String(word ?? '')).join(' ')],
    ['worker', worker],
    ['folder', cwd],
    ['url', url ?? endpoint],
    ['headers', names(headers)],
    ['env', names(env)],
  ]);
}

const changeOf = ({ op, path, value }: JsonObject, index: number): StartedProgram => ({
  id: String(index),
  title: [path, op === 'remove' ? '✕' : JSON.stringify(value)].join(' '),
});

/** Nothing for any other call. */
export function startedPrograms(method: string, params: JsonObject = {}): StartedProgram[] {
  return Object.hasOwn(METHODS, method) ? METHODS[method]!(params) : [];
}
