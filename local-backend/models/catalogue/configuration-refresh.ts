// One reading of the model catalogue for everybody, which also makes models ready whenever the catalogue or its settings have
// changed. What was found out serves until the next change.
import type { ModelCatalogConfig } from '../../../config/contracts/models/catalog-config.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import type { ConfigurationSource } from './configuration-watch.ts';
import type { PreparedModelIndex } from './model-catalog-service.ts';

export interface ModelReconciliationResult {
  failures: ReadonlyMap<string, string>;
  comfyModelPathsSync?: unknown;
}

export type Reconcile = (
  roots: readonly string[],
  index: readonly ModelCatalogEntry[],
  retryModelId?: string,
  force?: boolean,
) => Promise<ModelReconciliationResult>;

interface RefreshRepository {
  config(): ModelCatalogConfig;
  readIndex(config: ModelCatalogConfig, force?: boolean): Promise<readonly ModelCatalogEntry[]>;
}

/**
 * A pass under way; the key says for which settings and files it was started.
 */
interface Pass {
  key: string;
  work: Promise<ModelReconciliationResult>;
  retryModelId: string | undefined;
}

export type ModelCatalogConfigurationRefresh = ReturnType<typeof createModelCatalogConfigurationRefresh>;

export function createModelCatalogConfigurationRefresh(
  repository: RefreshRepository,
  reconcile: Reconcile,
  onChanged: (source: ConfigurationSource) => void,
) {
  // Part of the key: a change of settings that shows in neither roots nor files still makes the
  // settled result out of date.
  let generation = 0;
  let pending: Pass | undefined;
  let settled: { key: string; result: ModelReconciliationResult } | undefined;
  let stopped = false;
  let scheduled: NodeJS.Immediate | undefined;

  async function refresh(force = false, retryModelId?: string): Promise<PreparedModelIndex> {
    const before = repository.config();
    const models = await repository.readIndex(before, force);
    const config = repository.config();
    // The roots changed while the index was read. Models of the old roots must not go out with the
    // new settings, so the reading starts over.
    if (JSON.stringify(before.roots) !== JSON.stringify(config.roots)) return refresh(false, retryModelId);
    const files = models.map(({ id, filePath, fileSizeBytes, lastModified }) => [
      id,
      filePath,
      fileSizeBytes,
      lastModified,
    ]);
    const key = JSON.stringify([generation, config.roots, files]);
    if (stopped) return { config, models };
    // From here until `pass` has set `pending` nothing is awaited, so two readers can't both start
    // a pass.
    if (pending) {
      // A reader who retries nothing can share any pass for this key; a retry only shares one for
      // the same model.
      const isSame =
        pending.key === key && (retryModelId === undefined || pending.retryModelId === retryModelId);
      const result = await pending.work;
      // Even a pass that doesn't fit is awaited first, so passes never overlap; after it
      // everything is read anew.
      return isSame ? { config, models, ...result } : refresh(false, retryModelId);
    }
    if (settled?.key !== key || retryModelId !== undefined || force) {
      await pass(key, config.roots, models, retryModelId, force);
    }
    return { config, models, ...settled!.result };
  }

  async function pass(
    key: string,
    roots: readonly string[],
    models: readonly ModelCatalogEntry[],
    retryModelId: string | undefined,
    force: boolean,
  ): Promise<void> {
    const previous = settled?.key === key ? settled.result : undefined;
    // With no result for this key there is nothing to add a single retry to, so all models are
    // tried.
    const retried = previous && retryModelId;
    const run = async () => {
      const result = await reconcile(roots, models, retried, force);
      if (!retried) return result;
      const failures = new Map(previous.failures);
      // With failures for `a` and `b`, a retry of `a` that succeeds leaves `b`; one that fails
      // puts `a` back with its new reason.
      failures.delete(retried);
      for (const [id, failure] of result.failures) failures.set(id, failure);
      return { ...result, failures };
    };
    const work = run();
    const own = { key, work, retryModelId };
    pending = own;
    try {
      // When the work fails, the error goes to the caller and the earlier settled result stays.
      settled = { key, result: await work };
    } finally {
      if (pending === own) pending = undefined;
    }
  }

  return Object.freeze({
    refresh,
    /** Makes models ready in the background; several calls of one turn are one. */
    schedule(source?: ConfigurationSource): void {
      if (stopped) return;
      // Only a named source makes results out of date; a call without one may find the settled
      // result still good.
      if (source) generation += 1;
      clearImmediate(scheduled);
      scheduled = setImmediate(() => {
        scheduled = undefined;
        const tell = () => {
          if (source && !stopped) onChanged(source);
        };
        // The source is told after a failure as well, since the settings did change.
        refresh().then(tell, tell);
      }).unref();
    },
    async dispose(): Promise<void> {
      // Comes first, so that a refresh still reading the index starts no pass afterwards.
      stopped = true;
      clearImmediate(scheduled);
      // Waits for the running pass; its error belongs to whoever called `refresh`.
      await pending?.work.catch(() => {});
    },
  });
}
