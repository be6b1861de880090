// The Antigravity program looks its agents up by name, in the folder that it works in: ours has to lie there.
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { optionalBytes } from '../../files/optional-file.ts';

const SOURCES = ['agent/fabrio-agent.md', 'resources/agent/fabrio-agent.md'];

/** At every start, since a new version may bring another one. */
export function stageAntigravityRuntimeAgent(resourceRoot: string, folder: string): void {
  const target = join(folder, '.agents', 'agents', 'fabrio-runtime', 'agent.md');
  for (const source of SOURCES) {
    const shipped = optionalBytes(join(resourceRoot, source));
    if (!shipped) continue;
    if (!optionalBytes(target)?.equals(shipped)) {
      mkdirSync(dirname(target), { recursive: true });
      replaceFileSync(target, shipped);
    }
    return;
  }
}
