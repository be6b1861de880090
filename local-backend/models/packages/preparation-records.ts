// How each model package on this machine, or on a remote ComfyUI, was made ready to run: one record for each.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { atomicJson } from '../../files/atomic-file.ts';
import { unlessMissing } from '../../files/optional-file.ts';

export type ModelTaskPreparation = JsonObject & { readonly packageName: string };

export type ModelTaskPreparationRepository = ReturnType<typeof createModelTaskPreparationRepository>;

type Packages = Record<string, ModelTaskPreparation>;

export function createModelTaskPreparationRepository(
  dataRoot: string,
  { stateFile }: { stateFile?: string } = {},
) {
  const file = resolve(stateFile ?? join(dataRoot, '.quillion', 'model-task-preparations.json'));
  // The end of a queue of changes. Each one reads the whole file and writes it back, so two at
  // once would lose one of the edits. It covers this repository object only, not a second one on
  // the same file.
  let changes: Promise<unknown> = Promise.resolve();

  async function read(): Promise<Packages> {
    // No file yet means no packages. Text that isn't JSON throws here, which 'known' turns into
    // nothing and 'change' passes on.
    const text = await readFile(file, 'utf8').catch(unlessMissing);
    return objectOf(objectOf(JSON.parse(text ?? '{}')).packages) as Packages;
  }
  /** Readers find nothing in a damaged file. Who writes fails: it would lose what can still be mended. */
  const known = () => read().catch((): Packages => ({}));

  function change(edit: (packages: Packages) => Packages): Promise<void> {
    // The catch lets this change run even if the one before it failed; that failure still reaches
    // its own caller. The file is read inside the queue, so the edit sees what earlier changes
    // wrote.
    const done = changes
      .catch(() => {})
      .then(async () => atomicJson(file, { schemaVersion: 1, packages: edit(await read()) }));
    changes = done;
    return done;
  }

  return Object.freeze({
    file,
    exists: () => existsSync(file),
    async list(): Promise<ModelTaskPreparation[]> {
      return Object.values(await known()).sort((one, other) =>
        one.packageName.localeCompare(other.packageName),
      );
    },
    async get(packageName: string): Promise<ModelTaskPreparation | undefined> {
      const packages = await known();
      // Without this check, a name such as 'constructor' would return something that every object
      // inherits.
      return Object.hasOwn(packages, packageName) ? packages[packageName] : undefined;
    },
    async put(record: unknown): Promise<ModelTaskPreparation> {
      if (!isObject(record) || !isNonEmptyText(record.packageName)) {
        throw failure('model_preparation_record_invalid');
      }
      const { packageName } = record;
      // The later entry wins, so a record of the same name is replaced as a whole and not merged.
      await change(
        (packages) => Object.fromEntries([...Object.entries(packages), [packageName, record]]) as Packages,
      );
      return record as ModelTaskPreparation;
    },
    // Answers the same for a name that isn't there.
    async remove(packageName: string): Promise<{ removed: true }> {
      await change((packages) =>
        Object.fromEntries(Object.entries(packages).filter(([name]) => name !== packageName)),
      );
      return { removed: true };
    },
  });
}
