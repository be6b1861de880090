// The linter guards who may import whom. These cases fail when a rule stops matching.
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { PAGE, SERVICES, writtenFloors } from './floors.ts';

/**
 * The repository root, one folder above this one. Both the real rule files and the linter itself
 * are taken from here.
 */
const root = join(import.meta.dirname, '..');

/**
 * Writes the given files into a throwaway project, puts the repository's own rules beside them and
 * runs the real Biome over it. The answer is 'passes' when the linter exits with 0, otherwise all
 * that it printed, so a test can look for the name of a rule in it.
 */
function lint(files: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-lint-'));
  try {
    mkdirSync(join(folder, 'scripts'));
    // Both files keep the relative path they have in the repository, so the rules tested are the
    // ones in force and not a copy kept for the test.
    for (const name of ['biome.json', 'scripts/floors.json'])
      copyFileSync(join(root, name), join(folder, name));
    writeFileSync(join(folder, '.gitignore'), 'dist\n');
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), text);
    }
    // Biome prints only a limited number of findings by default. The forbidden cases are more than
    // thirty in one run, and each must appear in the output.
    const run = spawnSync(join(root, 'node_modules/.bin/biome'), ['lint', '--max-diagnostics=none', '.'], {
      cwd: folder,
      encoding: 'utf8',
    });
    return run.status === 0 ? 'passes' : run.stdout + run.stderr;
  } finally {
    // Runs after the return value is worked out and also when something throws, so no folder stays
    // behind.
    rmSync(folder, { recursive: true });
  }
}

/**
 * The imported name is used in an export, so the import is not an unused one and the path is what
 * remains to be judged.
 */
const importing = (from: string) => `import { thing } from '${from}';\nexport const other = thing;\n`;
const thing = 'export const thing = 1;\n';

/** One import against each rule, and one for each reason where a rule has several. */
const forbidden: [file: string, from: string][] = [
  ['config/contracts/a.ts', 'node:fs'],
  ['config/contracts/a.ts', '../../renderer/thing.ts'],
  ['config/contracts/a.ts', '../canvas-model/thing.ts'],
  ['config/canvas-model/links/a.ts', 'react'],
  ['config/canvas-model/links/a.ts', '../../../renderer/model/thing.ts'],
  ['config/canvas-model/links/a.ts', '../../../local-backend/thing.ts'],
  ['local-backend/a.ts', '../server/thing.ts'],
  ['local-backend/files/a.ts', '../repositories/thing.ts'],
  ['local-backend/repositories/manager/a.ts', '../../media/thing.ts'],
  ['local-backend/comfy/a.ts', '../models/thing.ts'],
  ['local-backend/runtime/a.ts', '../comfy/thing.ts'],
  ['local-backend/media/tools/a.ts', '../../services/thing.ts'],
  ['server/a.ts', '../desktop/thing.ts'],
  ['window-bridge/a.ts', '../config/canvas-model/thing.ts'],
  ['desktop/a.ts', '../renderer/thing.ts'],
  ['desktop/runtime/a.ts', '../../config/contracts/thing.ts'],
  ['motion-runtime/a.ts', '../renderer/thing.ts'],
  ['renderer/a.ts', '../local-backend/thing.ts'],
  ['renderer/a.ts', 'node:fs'],
  ['renderer/ui/controls/a.ts', '../../model/thing.ts'],
  ['renderer/settings/a.ts', '../settings-dialog/thing.ts'],
  ['renderer/media-generation/roads/cloud/a.ts', '../../../generation/thing.ts'],
  ['renderer/model/a.ts', 'react'],
  ['renderer/model/a.ts', '../canvas-engine/thing.ts'],
  ['renderer/canvas-engine/cards/a.ts', 'lucide-react'],
  ['renderer/canvas-engine/cards/a.ts', '../../media/thing.tsx'],
  ['renderer/canvas-engine/cards/a.ts', '../../ui/thing.ts'],
  ['renderer/canvas-engine/cards/a.ts', '../../canvas-view/thing.ts'],
  ['renderer/canvas-view/a.ts', '../shell/thing.ts'],
  ['renderer/canvas-view/a.ts', '../nodes/thing.ts'],
  ['renderer/canvas-view/a.ts', '../drawing/preview/thing.ts'],
  ['renderer/drawing/editor/a.ts', '../../nodes/thing.ts'],
  ['renderer/nodes/text/a.ts', '../../shell/thing.ts'],
  ['renderer/shell/stage/a.ts', '../../agent/conversations/thing.ts'],
  ['renderer/shell/a.ts', './home/thing.ts'],
];

// Two comparisons: the folders on disk against the list of floors, and the generated texts against
// the files that hold them. A new, renamed or removed room fails the first until the list knows
// it.
test('every room has its floor, and the lint rules and the README say what the list says', () => {
  for (const { folder, floors } of [PAGE, SERVICES]) {
    // Files that lie loose beside the rooms are not rooms and are left out.
    const rooms = readdirSync(join(root, folder), { withFileTypes: true }).filter((entry) =>
      entry.isDirectory(),
    );
    // The page's folder also holds `public`, which stands on no floor. It is added here for that
    // folder alone.
    const listed = [...floors.flatMap((floor) => floor.rooms), ...(folder === PAGE.folder ? ['public'] : [])];
    // Both sides are sorted, so order does not matter. A room listed on two floors still fails,
    // because the lists then differ in length.
    assert.deepEqual(rooms.map(({ name }) => name).sort(), listed.sort());
  }
  // Compared character by character, so an edit by hand inside a generated part fails too. The
  // message names the command that writes the files again.
  for (const [file, text] of Object.entries(writtenFloors())) {
    assert.equal(readFileSync(join(root, file), 'utf8'), text, `${file}: run "node scripts/floors.ts"`);
  }
});

// Collects the paths that three READMEs put in backticks and fails with the full list of those
// that lead nowhere, not just the first.
test('each file on the ways through the house is there', () => {
  const missing = ['renderer/agent', 'renderer/media-generation', 'renderer/model'].flatMap((folder) => {
    const text = readFileSync(join(root, folder, 'README.md'), 'utf8');
    // Takes what has a slash in it, or a bare name ending in .ts or .tsx. `cards/a.ts` and
    // `thing.tsx` are paths; a single word such as `node`, or a command with spaces, is passed
    // over.
    const named = [...text.matchAll(/`([\w./-]+\/[\w./-]*|[\w-]+\.tsx?)`/g)].map(([, path]) => path!);
    // If the pattern stopped matching, nothing would be missing and the test would pass without
    // checking. More than ten finds per README rule that out.
    assert.ok(named.length > 10);
    // A path may be written from the README's own folder or from the root; one of the two is
    // enough.
    return named
      .filter((path) => ![folder, '.'].some((from) => existsSync(join(root, from, path))))
      .map((path) => `${folder}/README.md: ${path}`);
  });
  assert.deepEqual(missing, []);
});

test('a forbidden import fails the check', () => {
  // The index keeps cases with the same path apart. The two for `renderer/a.ts` become `a17.ts`
  // and `a18.ts`; without it the later one would replace the earlier in the object.
  const files = Object.fromEntries(
    forbidden.map(([file, from], index) => [file.replace('a.ts', `a${index}.ts`), importing(from)]),
  );
  // One run for all cases. The imported files are not written to the folder, so the rule has to
  // judge by the path in the import alone.
  const output = lint(files);
  // A dot does not match a line break, so the file and the rule must stand on the same line of
  // output. A finding in one file cannot cover for another.
  for (const file of Object.keys(files)) assert.match(output, new RegExp(`${file}.*noRestrictedImports`));
});

// The counterpart of the test above: rules that are too strict fail here. The whole house is
// linted at once, so one wrong finding is enough to fail.
test('allowed imports pass and an import circle fails', () => {
  const house = {
    'config/contracts/thing.ts': thing,
    'config/canvas-model/links/thing.ts': importing('../../contracts/thing.ts'),
    'config/contracts/media/thing.ts': importing('../thing.ts'),
    'local-backend/files/thing.ts': importing('../../config/contracts/media/thing.ts'),
    'local-backend/repositories/agents/thing.ts': importing('../../files/thing.ts'),
    'local-backend/repositories/manager/thing.ts': importing('../agents/thing.ts'),
    'local-backend/media/thing.ts': importing('../repositories/manager/thing.ts'),
    'local-backend/services/web/a.ts': importing('../../media/thing.ts'),
    'local-backend/a.ts': importing('../config/canvas-model/links/thing.ts'),
    'renderer/model/thing.ts': importing('../../config/canvas-model/links/thing.ts'),
    'renderer/canvas-engine/thing.ts': importing('../model/thing.ts'),
    'renderer/canvas-view/thing.tsx': importing('../canvas-engine/thing.ts'),
    'renderer/drawing/editor/thing.tsx': importing('../../canvas-view/thing.tsx'),
    'renderer/nodes/text/thing.tsx': importing('../../drawing/editor/thing.tsx'),
    'renderer/shell/a.tsx': importing('../nodes/text/thing.tsx'),
    // What comes later may use what comes later.
    'renderer/agent-chat/thing.ts': thing,
    'renderer/shell/home/thing.ts': importing('../../agent-chat/thing.ts'),
    'renderer/shell/home-door.tsx': importing('./home/thing.ts'),
    // A folder inside a room may be called as a room higher up.
    'renderer/nodes/shell/thing.ts': thing,
    'renderer/nodes/text/a.ts': importing('../shell/thing.ts'),
    'local-backend/a.test.ts': importing('../desktop/thing.ts'),
  };
  assert.equal(lint(house), 'passes');
  // Both files lie in the same room, so what is tested is the circle and not a way between rooms.
  const circle = {
    'server/a.ts': "import { b } from './b.ts';\nexport const a = () => b;\n",
    'server/b.ts': "import { a } from './a.ts';\nexport const b = () => a;\n",
  };
  assert.match(lint(circle), /noImportCycles/);
});
