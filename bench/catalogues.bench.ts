// Listing 500 skills and 500 workflows that nobody changed, against reading their folders and file stamps alone.
import { lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createSkillCatalogService } from '../local-backend/services/catalog/skills/skill-catalog.ts';
import { createWorkflowCatalogRepository } from '../local-backend/services/catalog/workflows/workflow-catalog.ts';

const COUNT = 500;
const home = mkdtempSync(join(tmpdir(), 'fabrio-bench-catalogues-'));
const skillRoot = join(home, '.quillion/skills');
const workflowRoot = join(home, '.quillion/workflows');
mkdirSync(workflowRoot, { recursive: true });
for (let index = 0; index < COUNT; index += 1) {
  mkdirSync(join(skillRoot, `skill-${index}`), { recursive: true });
  writeFileSync(join(skillRoot, `skill-${index}/SKILL.md`), `---\ndescription: ${index}\n---\n`);
  const graph = { 1: { class_type: 'Text', inputs: { text: `${index}` } } };
  writeFileSync(join(workflowRoot, `workflow-${index}.json`), JSON.stringify(graph));
}
/**
 * This folder is never created, so the catalogues find no bundled entries and the count in `show`
 * can be exactly `COUNT`.
 */
const bundledRoot = join(home, 'none');
const skills = createSkillCatalogService(home, { bundledRoot, presentationFile: join(home, 'none.json') });
const workflows = createWorkflowCatalogRepository(home, { bundledRoot });

/**
 * Of 21 sorted times, index 10 is the middle one. `await` takes plain functions as well as
 * promises, so the list and its floor are timed in the same way.
 */
async function median(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 21; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((one, other) => one - other)[10]!;
}

/**
 * Returns the floor as a function to be timed: one stamp for the root, one reading of the folder
 * and one stamp per entry. `file` turns an entry's name into the file to look at, such as
 * `skill-3` into `skill-3/SKILL.md`.
 */
const stamps = (root: string, file: (name: string) => string) => () => {
  lstatSync(root, { bigint: true });
  for (const { name } of readdirSync(root, { withFileTypes: true }))
    lstatSync(join(root, file(name)), { bigint: true });
};
const show = async (what: string, list: () => Promise<unknown[]>, floor: () => void) => {
  // The first listing is not timed. It proves that every entry is found, and it leaves the timed
  // ones to list what has not changed since.
  const count = (await list()).length;
  if (count !== COUNT) throw new Error(`${count} ${what} listed`);
  // Measured one after the other, so they do not compete for the disk. Listing in 6 ms against a
  // floor of 2 ms prints 3.00, just within the aim.
  const [listed, bare] = [await median(list), await median(floor)];
  console.log(
    `${what}: ${(listed / bare).toFixed(2)} (${listed.toFixed(1)} to ${bare.toFixed(1)} ms; aim at most 3)`,
  );
};
await show(
  'skills',
  skills.list,
  stamps(skillRoot, (name) => `${name}/SKILL.md`),
);
await show(
  'workflows',
  () => workflows.list(),
  stamps(workflowRoot, (name) => name),
);
rmSync(home, { recursive: true });
