// Packages of plug-ins. One of a program is asked about with the command that would run.
import { isCatalogAdapterId } from '../../../config/contracts/agents/connector-contract.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { count, flag, list, object, optional, textUpTo } from '../../../config/contracts/schema.ts';
import { PLUGINS_CHANGED } from '../../plugins/registry-sync.ts';
import { invalidParam } from './agent-method.ts';
import { changing } from './method-rows.ts';

const MAX_ARGUMENTS = 32;
const ID = textUpTo(64, 2);
/**
 * The answer is an argument here, so callers have awaited the backend before the event goes out:
 * if that rejects, nobody is told of a change.
 */
function told(action: string, detail: JsonObject, answer: unknown): unknown {
  window.dispatchEvent(new CustomEvent(PLUGINS_CHANGED, { detail: { action, ...detail } }));
  return answer;
}

/**
 * Takes an id with or without its prefix: both `plugin:post` and `post` give `post`. A missing id
 * becomes an empty text and goes through the same check.
 */
function idOf({ id }: JsonObject): string {
  const given = String(id ?? '').replace(/^plugin:/, '');
  if (!isCatalogAdapterId(given)) throw invalidParam('id');
  return given;
}

/**
 * Serves as the `check` of `plugin.install_cli`, so what it returns, not the raw parameters, is
 * what reaches the backend. It throws when name or command is blank or no method is declared.
 */
export function cliPluginPackage(params: JsonObject) {
  const id = idOf(params);
  const { name, command, methods, description, version, args } = params;
  const declared = listOf(methods);
  if (!isNonBlank(name) || !isNonBlank(command) || declared.length === 0) throw invalidParam('plugin');
  // Blank words go before the cut, so they use up none of the 32 places: of 40 words with 10 blank
  // ones, all 30 others stay.
  const words = listOf(args)
    .filter(isNonBlank)
    .map((word) => word.trim());
  return {
    id,
    kind: 'cli',
    name: name.trim(),
    description: isNonBlank(description) ? description : name.trim(),
    version: isNonBlank(version) ? version : '1.0.0',
    command: command.trim(),
    args: words.slice(0, MAX_ARGUMENTS),
    // Whoever brings a program isn't believed that it changes nothing.
    agent: { methods: declared.map((method) => ({ ...objectOf(method), mutates: true })) },
  };
}

export const PLUGIN_PACKAGE_METHODS = [
  changing({
    method: 'plugin.install_cli',
    description:
      'Add a program of this machine as a plug-in, with the methods that it offers. The user confirms its command.',
    parameters: {
      id: ID,
      name: textUpTo(120, 1),
      description: optional(textUpTo(500)),
      version: optional(textUpTo(40)),
      command: textUpTo(1024, 1),
      args: optional(list(textUpTo(2048), 0, MAX_ARGUMENTS)),
      methods: list(object, 1, 200),
    },
    check: cliPluginPackage,
    change: async (plugin, { backend }) =>
      told('install', { id: plugin.id }, await backend.pluginInstall(plugin)),
  }),
  changing({
    method: 'plugin.remove',
    description: 'Remove a plug-in that the user has installed.',
    parameters: { id: ID },
    // Only the bare id is kept; the same object goes to the backend and into the event.
    check: (params) => ({ id: idOf(params) }),
    change: async (one, { backend }) => told('remove', one, await backend.pluginRemove(one)),
  }),
  changing({
    method: 'plugin.toggle',
    description: 'Use a plug-in in this project or leave it aside.',
    parameters: { id: ID, enabled: flag, expectedRevision: optional(count) },
    // `id` stands after the spread, so that the bare one replaces the one given.
    check: (params) => ({ ...params, id: idOf(params) }),
    async change({ id, enabled, expectedRevision }, { backend, place }) {
      const { projectId } = place;
      const change = backend.projectSetPluginEnabled;
      // Read also when a revision was given; it is then left unused.
      const now = objectOf(await backend.projectDiagnostics({ projectId }));
      // With `??` a given revision of 0 counts: 0 is sent even if the project is at 7. Only
      // without one is the current revision taken.
      const basis = { projectId, expectedRevision: expectedRevision ?? now.revision };
      // The backend wants the prefix that `idOf` took off.
      const answer = objectOf(await change({ ...basis, pluginId: `plugin:${id}`, enabled } as never));
      // A refusal comes as an answer, not as a rejection. It is thrown before `told`, so no event
      // announces a switch that didn't happen. An answer without `ok` passes.
      if (answer.ok === false) throw failure(String(answer.error));
      return told('toggle', { id, enabled }, answer);
    },
  }),
];
