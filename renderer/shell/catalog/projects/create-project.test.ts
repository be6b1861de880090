/*
 * Runs createNamedProject against a fake creation that records its calls, to check both the error
 * that comes out and how far the work got.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createNamedProject } from './create-project.ts';

const asked = (rename: string | null, id = 'new') => {
  const calls: string[] = [];
  const creation = {
    projects: [{ projectId: 'p', title: ' 片头 ' }],
    onCreateProject: async () => {
      calls.push('create');
      return id;
    },
    // The name is recorded before the throw, so a refused rename still shows among the calls.
    onRenameProject: async (_id: string, name: string) => {
      calls.push(name);
      if (rename) throw new Error(rename);
    },
  };
  return { calls, creation };
};

test('a taken name is refused before anything is made; a refused name tells why', async () => {
  // The first name equals ' 片头 ' once that is trimmed, so nothing is called; the last failure
  // isn't one of the name faults, so a general code replaces it.
  const cases: [name: string, rename: string | null, id: string, error: string, calls: string[]][] = [
    ['片头', null, 'new', 'project_name_taken', []],
    ['海', null, '', 'project_not_created', ['create']],
    ['海', 'project_name_blocked', 'new', 'project_name_blocked', ['create', '海']],
    ['海', 'PROJECT_RENAME_CONFLICT', 'new', 'project_created_unnamed', ['create', '海']],
  ];
  for (const [name, rename, id, message, expected] of cases) {
    const { calls, creation } = asked(rename, id);
    await assert.rejects(createNamedProject(name, creation), { message });
    assert.deepEqual(calls, expected);
  }
  const { creation } = asked(null);
  assert.equal(await createNamedProject('海', creation), 'new');
});
