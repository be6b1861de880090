// What the settings cost: a storage folder that moves, applications that are looked for while somebody works, and the
// dialog itself.
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { applyPendingMigration, scheduleStorageMigration } from '../desktop/storage/storage-migration.ts';
import { openBrowserSetup } from '../journeys/browser-setup.ts';
import { createProjectStoreManager } from '../local-backend/repositories/manager/manager.ts';
import { createHostApplicationRegistry } from '../local-backend/services/host/host-application-registry.ts';

/**
 * Measures three things in turn: moving a storage folder against copying it, canvas edits with and
 * without checks for applications beside them, and opening the settings against opening a smaller
 * dialog. The first two work in this process on a throwaway folder, the third in a browser page.
 * Each part prints a ratio with its aim, so a slow machine weighs on both sides of it.
 */
const SMALL_FILES = 5000;
const LARGE_FILES = 20;
const LARGE_BYTES = 16 * 1024 * 1024;
const EDITS = 200;
const OPENINGS = 15;

const root = mkdtempSync(join(tmpdir(), 'fabrio-bench-'));
const sorted = (times: number[]) => times.sort((one, other) => one - other);
const timed = (work: () => void) => {
  const start = performance.now();
  work();
  return performance.now() - start;
};

const source = join(root, 'projects');
for (let index = 0; index < SMALL_FILES; index += 1) {
  // 50 folders get 100 files each; the texts in them are 400 to 1600 characters long.
  const folder = join(source, `project-${index % 50}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${index}.json`), String(index).repeat(400));
}
for (let index = 0; index < LARGE_FILES; index += 1) {
  writeFileSync(join(source, `${index}.mp4`), Buffer.alloc(LARGE_BYTES, index + 1));
}
/**
 * The copy is timed before the migration is scheduled, while the source folder is still untouched.
 */
const copying = timed(() => cpSync(source, join(root, 'copy'), { recursive: true }));
const journal = join(root, 'storage-migration.json');
scheduleStorageMigration(journal, source, join(root, 'moved'));
const moving = timed(() => void applyPendingMigration(journal, source));
console.log(
  `moving ${SMALL_FILES} small and ${LARGE_FILES} large files takes ${(moving / copying).toFixed(2)} times as long as copying` +
    ` them (${moving.toFixed(0)} ms to ${copying.toFixed(0)} ms; aim under 4)`,
);

const manager = createProjectStoreManager(join(root, 'edited'));
const nodes = Array.from({ length: 200 }, (_, index) => ({
  id: `n${index}`,
  type: 'text',
  position: { x: index, y: 0 },
  size: { width: 320, height: 240 },
  data: { title: '', text: '' },
}));
await manager.createProject('film', { version: 10, title: 'bench', nodes, edges: [] });
/**
 * Answers the time that about 95 % of the edits stay under. Both calls go on with the same
 * project, one at rest and one beside the checks.
 */
async function editing(): Promise<number> {
  const times: number[] = [];
  for (let step = 0; step < EDITS; step += 1) {
    // Each patch has to name the current revision, which the edit before has changed. Asking for
    // it stays outside the clock.
    const { revision } = await manager.openProject('film');
    const start = performance.now();
    const patch = [{ op: 'replace' as const, path: '/nodes/7/position', value: { x: step, y: step } }];
    await manager.canonicalPatch('film', { expectedRevision: revision, patch });
    times.push(performance.now() - start);
  }
  // 200 edits give index 190 of the sorted times, so nine edits rank after the one reported.
  return sorted(times)[Math.floor(EDITS * 0.95)]!;
}
const registry = createHostApplicationRegistry({
  userDataPath: join(root, 'profile'),
  // As long as Windows takes for its list, by a program of its own.
  run: () => new Promise((resolve) => setTimeout(resolve, 200, Buffer.alloc(4_000_000, 'HKEY\r\n'))),
});
const atRest = await editing();
let isEditing = true;
/**
 * Starts at once and is not awaited here, so that the checks run between the awaits of the edits
 * below.
 */
const checking = (async () => {
  while (isEditing) await registry.discover({ force: true });
})();
const meanwhile = await editing();
// The flag ends the loop after the check that is under way. Waiting for it keeps a check from
// running on into the browser part.
isEditing = false;
await checking;
manager.close();
console.log(
  `an edit while host applications are checked takes ${(meanwhile / atRest).toFixed(2)} times as long as at rest` +
    ` (95 % under ${meanwhile.toFixed(1)} ms to ${atRest.toFixed(1)} ms; aim at most 1.5)`,
);

const setup = await openBrowserSetup();
const page = await setup.open();
/** From the press to the first picture with the dialog in it. */
const opening = async (dialog: string, open: () => void) => {
  const times: number[] = [];
  for (let run = 0; run <= OPENINGS; run += 1) {
    // The function travels to the page as source text, so it can use what the page has but no
    // variable of this module. Both times come from the clock of the page and can be subtracted.
    const start = await page.evaluate(`(${open})(); performance.now()`);
    const shown = await page.evaluate(
      (selector) =>
        new Promise<number>((resolve) => {
          // Looks once per frame and resolves in the first frame that finds the selector.
          const look = () =>
            requestAnimationFrame(() =>
              document.querySelector(selector) ? resolve(performance.now()) : look(),
            );
          look();
        }),
      dialog,
    );
    // The first opening also loads the pages of the settings.
    if (run > 0) times.push(shown - Number(start));
    await page.keyboard.press('Escape');
    // The dialog has to be gone before the next run, or look would find the old one at once.
    await page.waitForSelector(dialog, { hidden: true });
  }
  // Of 16 runs 15 are kept, and index 7 is the middle one.
  return sorted(times)[OPENINGS >> 1]!;
};
const empty = await opening('.ui-dialog', () =>
  window.dispatchEvent(new CustomEvent('quillion:open-feedback')),
);
const settings = await opening('.settings-dialog', () =>
  document.querySelector<HTMLElement>('[data-action-ui-id="shell.sidebar.settings"]')!.click(),
);
console.log(
  `the settings open in ${(settings / empty).toFixed(2)} times the time of a dialog with one field` +
    ` (${settings.toFixed(0)} ms to ${empty.toFixed(0)} ms; aim under 3)`,
);
await setup.close();
// The folder goes last, after the store and the browser setup are closed.
rmSync(root, { recursive: true, force: true });
