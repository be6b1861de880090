/*
 * Checks on a real temporary folder which paths the workspace refuses to agents. The roots are
 * given through a link while the paths are asked for by the real folder, so each refusal depends
 * on both spellings being brought together. Later steps change the platform and the policy that
 * the same object reads, so their order matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { failureOf } from '../../config/contracts/failure.ts';
import type { ReadPolicy } from './authorization-policy.ts';
import { createWorkspacePaths } from './workspace-paths.ts';

test('what decides over agents stays closed to them, by whichever name its folder is reached', (context) => {
  // The temporary folder may itself lie behind a link, as on macOS. Its real path leaves "linked"
  // as the only one.
  const real = realpathSync(mkdtempSync(join(tmpdir(), 'fabrio-paths-')));
  context.after(() => rmSync(real, { recursive: true, force: true }));
  mkdirSync(join(real, 'data/.quillion/projects/film'), { recursive: true });
  symlinkSync(join(real, 'data'), join(real, 'linked'));
  const dataRoot = join(real, 'linked');
  const projectsRoot = join(dataRoot, '.quillion/projects');
  // Lets the absolute paths in, so that the refusals below come from the check for writing and not
  // from missing authorization.
  const policy = { fullAccess: false, authorizedRoots: [real] } as unknown as ReadPolicy;
  const paths = createWorkspacePaths({ dataRoot, projectsRoot }, () => policy);
  const scope = paths.scopeOf('film');
  const open = (path: string) => paths.target(scope, join(real, 'data', path), { writable: true }).path;
  for (const path of [
    '.quillion/connectors.json',
    '.quillion/projects/film/project.sqlite',
    '.quillion/projects/film/backups/film-latest.fbos',
    // What lies there is cleared away after some days.
    '.quillion/projects/film/staging/thesis',
    '.quillion/projects/film/assets/.import-0d5b6c1e-0000-4000-8000-000000000000',
    '.quillion/projects/film/exports/.0d5b6c1e-0000-4000-8000-000000000000.tmp.mp4',
    '.quillion/projects/film/.locks/thesis',
    '.quillion/projects/.film.delete-0d5b6c1e-0000-4000-8000-000000000000',
    '.quillion/projects/_browser-import-staging/0d5b6c1e-0000-4000-8000-000000000000/thesis',
  ]) {
    assert.throws(
      () => open(path),
      (error) => failureOf(error).code === 'WORKSPACE_PATH_WRITE_FORBIDDEN',
    );
  }
  // Asked for through "data", it comes back through "linked", in the spelling of the scope's root.
  assert.equal(open('.quillion/projects/film/notes.md'), join(scope.root, 'notes.md'));

  // Windows has short names for files, too.
  const { platform } = process;
  context.after(() => Object.defineProperty(process, 'platform', { value: platform }));
  // Changes only what code reads from process.platform; node:path keeps the rules of the system
  // that runs the test.
  Object.defineProperty(process, 'platform', { value: 'win32' });
  for (const path of ['PROJEC~1.SQL', 'GIT~1/config', 'notes\\QUILLI~1']) {
    assert.throws(
      () => paths.target(scope, path, { writable: true }),
      (error) => failureOf(error).code === 'WORKSPACE_PATH_INVALID',
      path,
    );
  }
  // It would tell that server who is logged in here, whatever else its user has allowed.
  Object.assign(policy, { fullAccess: true });
  // Full access opens the local disks, but not a path on another server.
  assert.throws(
    () => paths.target(scope, '//server/share/notes.md'),
    (error) => failureOf(error).code === 'WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED',
  );
  // An ordinary name: seven characters stand before the tilde, and a short name has at most six.
  assert.equal(paths.target(scope, 'My film~1.md').path, join(scope.root, 'My film~1.md'));
});
