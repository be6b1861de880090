// What each role is told, and what there is to read for its work: the agents' profile, as the page brings it along.
import manifest from '../../../agent-profiles/v0.1/manifest.json' with { type: 'json' };
import type { RoleTexts } from './roles.ts';

const FILES = import.meta.glob<string>('../../../agent-profiles/v0.1/**/*.md', {
  query: '?raw',
  import: 'default',
  eager: true,
});

const documents = Object.fromEntries(
  Object.entries(FILES).map(([path, text]) => [
    path.slice(path.indexOf('/v0.1/') + '/v0.1/'.length),
    text.trim(),
  ]),
);

const group = <Name extends string>(paths: Readonly<Record<Name, string>>) =>
  Object.fromEntries(
    Object.entries<string>(paths).map(([name, path]) => [name, documents[path] ?? '']),
  ) as Record<Name, string>;

export const ROLE_TEXTS: RoleTexts = {
  roles: group(manifest.agents),
  contracts: group(manifest.contracts),
  knowledge: manifest.knowledge,
  documents,
};
