// Packages of plug-ins. One of a program is asked about with the command that would run.
import { isCatalogAdapterId } from '../../../config/contracts/agents/connector-contract.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isCount,
  isNonBlank,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { PLUGINS_CHANGED } from '../../plugins/registry-sync.ts';
import { invalidParam } from './agent-method.ts';
import { changing } from './method-rows.ts';
import { ANY_OBJECT, FLAG, list, text, whole } from './parameter-schemas.ts';

const MAX_ARGUMENTS = 32;
const ID = text(64, 2);
function operationOf<Name extends keyof LocalBackend>(
  backend: LocalBackend,
  name: Name,
  code = 'PLUGIN_AUTHORITY_UNAVAILABLE',
) {
  const operation = backend[name];
  if (!operation) throw failure(code);
  return operation as NonNullable<LocalBackend[Name]>;
}

function told(action: string, detail: JsonObject, answer: unknown): unknown {
  window.dispatchEvent(new CustomEvent(PLUGINS_CHANGED, { detail: { action, ...detail } }));
  return answer;
}

function idOf({ id }: JsonObject): string {
  const given = String(id ?? '').replace(/^plugin:/, '');
  if (!isCatalogAdapterId(given)) throw invalidParam('id');
  return given;
}

export function cliPluginPackage(params: JsonObject) {
  const id = idOf(params);
  const { name, command, methods, description, version, args } = params;
  const declared = listOf(methods);
  if (!isNonBlank(name) || !isNonBlank(command) || declared.length === 0) throw invalidParam('plugin');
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
    agent: { methods: declared },
  };
}

export const PLUGIN_PACKAGE_METHODS = [
  changing({
    method: 'plugin.install_cli',
    description:
      'Add a program of this machine as a plug-in, with the methods that it offers. The user confirms its command.',
    properties: {
      id: ID,
      name: text(120, 1),
      description: text(500),
      version: text(40),
      command: text(1024, 1),
      args: list(text(2048), MAX_ARGUMENTS, 0),
      methods: list(ANY_OBJECT, 200),
    },
    required: ['id', 'name', 'command', 'methods'],
    check: cliPluginPackage,
    change: async (plugin, { backend }) =>
      told(
        'install',
        { id: plugin.id },
        await operationOf(backend, 'pluginInstall', 'PLUGIN_INSTALL_AUTHORITY_UNAVAILABLE')(plugin),
      ),
  }),
  changing({
    method: 'plugin.remove',
    description: 'Remove a plug-in that the user has installed.',
    properties: { id: ID },
    required: ['id'],
    check: (params) => ({ id: idOf(params) }),
    change: async (one, { backend }) => told('remove', one, await operationOf(backend, 'pluginRemove')(one)),
  }),
  changing({
    method: 'plugin.toggle',
    description: 'Use a plug-in in this project or leave it aside.',
    properties: { id: ID, enabled: FLAG, expectedRevision: whole(0, Number.MAX_SAFE_INTEGER) },
    required: ['id', 'enabled'],
    check(params) {
      const { enabled, expectedRevision } = params;
      if (typeof enabled !== 'boolean') throw invalidParam('enabled');
      if (expectedRevision !== undefined && !isCount(expectedRevision))
        throw invalidParam('expectedRevision');
      return { id: idOf(params), enabled, expectedRevision };
    },
    async change({ id, enabled, expectedRevision }, { backend, place }) {
      const { projectId } = place;
      const change = operationOf(backend, 'projectSetPluginEnabled');
      const now = objectOf(await backend.projectDiagnostics?.({ projectId }));
      const basis = { projectId, expectedRevision: expectedRevision ?? now.revision };
      const answer = objectOf(await change({ ...basis, pluginId: `plugin:${id}`, enabled } as never));
      if (answer.ok === false) throw failure(String(answer.error));
      return told('toggle', { id, enabled }, answer);
    },
  }),
];
