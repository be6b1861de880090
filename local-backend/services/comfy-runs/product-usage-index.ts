/*
 * The settings with which each model product last made something, for the menus that offer it. A small index names the run
 * of each product, and every row is checked against that run before it counts: a crash between the two leaves a reference
 * that waits, never a wrong one.
 */
import type { Dir } from 'node:fs';
import { opendir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type ComfyRunReceipt, readComfyRun } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { PROJECT_ID, requireProjectId } from '../../../config/contracts/identifiers.ts';
import {
  isNonEmptyText,
  isObject,
  isTextUpTo,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import {
  latestProductUses,
  successfulProductUse,
  type UsedRun,
} from '../../../config/contracts/models/model-product-usage.ts';
import type { ModelProductUse } from '../../../config/contracts/models/registry/registry-catalog.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { ProductUses } from '../../models/products/registry-service.ts';
import type { ProjectFileLock } from '../../repositories/projects/project-lock.ts';

/**
 * A row only points at a run and copies what it said when it finished. The product fields and
 * completedAt are compared with the run file again before a row counts, so a stale row can't pass
 * for a use.
 */
interface ProductUsageReference {
  runId: string;
  projectId: string;
  completedAt: number;
  productId: string;
  primaryArtifactId: string;
  executionProfileId: string;
}

/**
 * What one look at the folders gave. `complete` turns false when a limit cut the listing short,
 * when a run couldn't be read, or when a folder changed meanwhile.
 */
interface Scan {
  runs: UsedRun[];
  complete: boolean;
  /** What tells the state of each folder that was read. */
  folders: Map<string, string>;
  /**
   * Runs that the index names and that still agree with it. They may include one that the bounded
   * listing never reached.
   */
  proven: UsedRun[];
}

export interface ProductUsageCollaborators {
  root: string;
  isRunId(value: string): boolean;
  lock: Pick<ProjectFileLock, 'acquire'>;
  write(path: string, value: object): Promise<void>;
  /** A workflow with its graph. */
  readTemplate?: (workflowId: string) => Promise<{ source_sha256?: string; graph?: unknown }>;
}

/**
 * These three together make a product the same one: rows are both validated and compared by them.
 */
const PRODUCT_KEYS = ['productId', 'primaryArtifactId', 'executionProfileId'] as const;
const MAX_KEY_LENGTH = 240;
const MAX_REFERENCES = 256;
const MAX_INDEX_BYTES = 512 * 1024;
const MAX_RUN_BYTES = 16 * 1024 ** 2;
/**
 * The budget of one reader, not of one file: it's used up after four runs of the largest size, 4 x
 * 16 MiB.
 */
const MAX_READ_BYTES = 64 * 1024 ** 2;
const MAX_FOLDERS = 256;
const MAX_ENTRIES = 1024;
const MAX_RUNS = 128;

export function createProductUsageIndex(collaborators: ProductUsageCollaborators) {
  const { root, isRunId, lock, write, readTemplate } = collaborators;
  const indexFile = join(root, '.product-usage-index.json');
  const pendingFile = join(root, '.product-usage-pending.json');
  // Kept by workflow and graph digest, and only once the digest has matched. Forgetting the scan
  // leaves them here.
  const templates = new Map<string, ComfyPromptGraph>();
  // True from a failed index write until a later one succeeds. In between, the index may lack the
  // newest run of a product, so nothing is proven by it.
  let isBehind = false;
  let cache: Scan | undefined;

  async function readReferences(path: string): Promise<ProductUsageReference[]> {
    try {
      if ((await stat(path)).size > MAX_INDEX_BYTES) return [];
      const { schemaVersion, references } = objectOf(JSON.parse(await readFile(path, 'utf8')));
      // A list that is too long is refused whole, not cut. That's why the writers below keep to
      // the same limit.
      if (schemaVersion !== 1 || !Array.isArray(references) || references.length > MAX_REFERENCES) return [];
      return references.filter(isReference);
    } catch {
      // A missing or broken file counts as an empty one, so the next settled run starts it afresh.
      return [];
    }
  }

  const isReference = (value: unknown): value is ProductUsageReference =>
    isObject(value) &&
    isRunId(textOf(value.runId)) &&
    typeof value.projectId === 'string' &&
    Number.isSafeInteger(value.completedAt) &&
    PRODUCT_KEYS.every((key) => isTextUpTo(value[key], MAX_KEY_LENGTH));

  /** Reads runs until they are too much together; one that can't be had is nothing. */
  function boundedRuns() {
    // Shared by all calls of the one reader made here; each scan, confirmation and check of the
    // index begins with a full budget.
    let left = MAX_READ_BYTES;
    return async ({
      projectId,
      runId,
    }: Pick<ComfyRunReceipt, 'projectId' | 'runId'>): Promise<ComfyRunReceipt | undefined> => {
      try {
        const path = join(root, requireProjectId(projectId), `${runId}.json`);
        const { size } = await stat(path);
        // A run that doesn't fit is passed over without using anything up. With 5 MiB left, one of
        // 6 MiB is skipped and a following one of 4 MiB is still read.
        if (size > MAX_RUN_BYTES || size > left) return undefined;
        left -= size;
        const run = readComfyRun(JSON.parse(await readFile(path, 'utf8')));
        // The file has to name the run and the project that its path stands for; one copied into
        // the folder of another project counts for nothing.
        return run?.runId === runId && run.projectId === projectId ? run : undefined;
      } catch {
        return undefined;
      }
    };
  }

  // Moves waiting references into the index once their runs bear them out. It reads and rewrites
  // both files, so it has to run under the lock that settle holds.
  async function confirm(pending: ProductUsageReference[], settled: ComfyRunReceipt): Promise<void> {
    const readRun = boundedRuns();
    const unresolved: ProductUsageReference[] = [];
    let index = await readReferences(indexFile);
    for (const reference of pending) {
      // The run just written is at hand already and costs nothing of the reading budget.
      const run = isSameRun(reference, settled) ? settled : await readRun(reference);
      // The run may not have been written before a crash, or may be too large to read now. Its
      // reference stays pending and gets another try when the next run is settled.
      if (!run || !isStill(reference, run)) {
        unresolved.push(reference);
        continue;
      }
      const ofProduct = index.filter((row) => isSameProduct(row, reference));
      // A later use is in the index already, so this reference is done with and not kept as
      // pending either. A row at 200 beats a reference at 100, while one at 200 is replaced by
      // another at 200.
      if (ofProduct.some(({ completedAt }) => completedAt > reference.completedAt)) continue;
      index = [reference, ...index.filter((row) => !ofProduct.includes(row))];
    }
    // Newest first, so that the cut below takes the oldest products.
    index.sort((one, other) => other.completedAt - one.completedAt);
    // The index goes first. Should the process end before the pending file is renewed, the same
    // references are confirmed once more, with the same result.
    await write(indexFile, { schemaVersion: 1, references: index.slice(0, MAX_REFERENCES) });
    if (unresolved.length > 0) await write(pendingFile, { schemaVersion: 1, references: unresolved });
    else await rm(pendingFile, { force: true });
  }

  /** The runs that the index names, as far as they say the same. */
  async function provenRuns(): Promise<UsedRun[]> {
    if (isBehind) return [];
    const pending = await readReferences(pendingFile);
    const readRun = boundedRuns();
    const proven: UsedRun[] = [];
    for (const reference of await readReferences(indexFile)) {
      // A waiting reference that is as new or newer puts the row in doubt. With a row at 100, one
      // pending at 150 holds it back and one at 90 doesn't.
      const isOverdue = pending.some(
        (other) => isSameProduct(other, reference) && other.completedAt >= reference.completedAt,
      );
      const run = isOverdue ? undefined : await readRun(reference);
      if (run && isStill(reference, run)) proven.push(reduced(run));
    }
    return proven;
  }

  async function scan(): Promise<Scan> {
    // The state is taken before the folder is listed; a change during the scan then shows in the
    // comparison at its end.
    const folders = new Map([[root, await stateOf(root)]]);
    const found: { projectId: string; runId: string }[] = [];
    const isWhole = await collect(folders, found);
    const readRun = boundedRuns();
    const runs: UsedRun[] = [];
    let complete = isWhole;
    for (const place of found) {
      const run = await readRun(place);
      // One that can't be read might have been a success, so the answer is no longer complete. One
      // that was read and hasn't succeeded is simply left out.
      if (!run) complete = false;
      else if (run.status === 'succeeded') runs.push(reduced(run));
    }
    const proven = await provenRuns();
    return { runs, proven, folders, complete: complete && (await areUnchanged(folders)) };
  }

  /** Answers whether everything was seen. */
  async function collect(
    folders: Map<string, string>,
    found: { projectId: string; runId: string }[],
  ): Promise<boolean> {
    let projects = 0;
    let entries = 0;
    for await (const { name: projectId, ...entry } of await entriesOf(root)) {
      projects += 1;
      // Every entry of the root counts here, also files and folders that are no projects.
      if (projects > MAX_FOLDERS) return false;
      if (!entry.isFolder || !PROJECT_ID.test(projectId)) continue;
      const folder = join(root, projectId);
      folders.set(folder, await stateOf(folder));
      for await (const { name, isFile } of await entriesOf(folder)) {
        entries += 1;
        // Entries are counted over all projects together. Once 128 runs are found, any further
        // entry ends the listing as incomplete, whatever it is.
        if (entries > MAX_ENTRIES || found.length >= MAX_RUNS) return false;
        const runId = name.slice(0, -'.json'.length);
        if (isFile && name.endsWith('.json') && isRunId(runId)) found.push({ projectId, runId });
      }
    }
    return true;
  }

  /** The reviewed graphs that tell the products of old runs. */
  async function templatesOf({ executionProfiles }: ModelProductConfiguration, runs: UsedRun[]) {
    const graphs: Record<string, ComfyPromptGraph> = {};
    const bindings = executionProfiles.flatMap((profile) => Object.values(profile.templateBindings ?? {}));
    for (const { workflowId, sourceSha256, graphSha256 } of readTemplate ? bindings : []) {
      // A graph is needed just for runs that carry no product snapshot and came from this very
      // source of the workflow.
      const isUsed = runs.some(
        (run) =>
          !run.productExecutionSnapshot && run.workflowId === workflowId && run.sourceSha256 === sourceSha256,
      );
      if (!isNonEmptyText(workflowId) || !isUsed) continue;
      const key = `${workflowId}:${graphSha256}`;
      // A failed read isn't remembered, so the next call tries again.
      const detail = templates.has(key) ? undefined : await readTemplate!(workflowId).catch(() => undefined);
      // The source and the graph have to match the digests of the binding. The graph is hashed as
      // JSON, so another order of its keys makes it a different one.
      const isReviewed =
        detail?.source_sha256 === sourceSha256 && sha256(JSON.stringify(detail?.graph)) === graphSha256;
      if (detail && isReviewed) templates.set(key, detail.graph as ComfyPromptGraph);
      const graph = templates.get(key);
      if (graph) graphs[workflowId] = graph;
    }
    return graphs;
  }

  return Object.freeze({
    // Has to hold for a run before it's given to settle, which takes its reference for granted.
    isUse: (run: ComfyRunReceipt): boolean => referenceOf(run) !== undefined,

    /** After any change of a run. */
    forget(): void {
      // A file rewritten in place needn't change the times of its folder, so the comparison of
      // folders alone could miss it.
      cache = undefined;
    },

    /** Writes the run that has just become a use. What goes wrong with the index afterwards costs the run nothing. */
    async settle(run: ComfyRunReceipt, writeRun: () => Promise<void>): Promise<void> {
      // Held from reading the pending file to the last write: two runs settling at once would
      // otherwise overwrite each other's references.
      const release = await lock.acquire(['product-usage-index']);
      try {
        const others = (await readReferences(pendingFile)).filter((other) => !isSameRun(other, run));
        // The new one stands first, so a full list loses one from its end.
        const pending = [referenceOf(run)!, ...others].slice(0, MAX_REFERENCES);
        // Pending comes before the run. In the other order, a crash in between would leave a
        // finished run that no reference tells of, and an older row would still pass for the
        // latest.
        await write(pendingFile, { schemaVersion: 1, references: pending });
        await writeRun();
        cache = undefined;
        try {
          await confirm(pending, run);
          isBehind = false;
        } catch (error) {
          // The run itself is written by now, so the error is logged and not thrown; a failure of
          // writeRun above does reach the caller.
          isBehind = true;
          console.error('COMFY_PRODUCT_USAGE_INDEX_WRITE_FAILED', error);
        }
      } finally {
        release();
      }
    },

    /** Reads a bounded number of files, and none while nothing has changed. Never asks ComfyUI. */
    async recentProductUses(configuration: ModelProductConfiguration, force = false): Promise<ProductUses> {
      let known = cache;
      if (!known || force || !(await areUnchanged(known.folders))) {
        known = await scan();
        cache = known;
      }
      const { runs, proven, complete } = known;
      const uses = new Map<string, ModelProductUse>();
      for (const use of latestProductUses(configuration, runs, await templatesOf(configuration, runs))) {
        uses.set(use.productId, use);
      }
      for (const run of proven) {
        const use = successfulProductUse(configuration, run);
        // On a tie the proven one wins and gets its mark: scanned at 100 and proven at 100 gives
        // the proven use, while one proven at 90 stays out.
        const isNewest = use && !((uses.get(use.productId)?.completedAt ?? 0) > use.completedAt);
        if (isNewest) uses.set(use.productId, { ...use, provenLatest: true });
      }
      return { uses: [...uses.values()], complete };
    },
  });
}

function referenceOf(run: ComfyRunReceipt): ProductUsageReference | undefined {
  const { runId, projectId, status, completedAt, outputs, productExecutionSnapshot } = run;
  const { productId, primaryArtifactId, executionProfileId } = productExecutionSnapshot ?? {};
  const product = { productId, primaryArtifactId, executionProfileId };
  // Without a snapshot the three product fields are undefined and fail the check of texts, so old
  // runs never get a reference.
  const isUse =
    status === 'succeeded' &&
    Number.isSafeInteger(completedAt) &&
    completedAt! > 0 &&
    outputs.length > 0 &&
    Object.values(product).every((key) => isTextUpTo(key, MAX_KEY_LENGTH));
  return isUse ? ({ runId, projectId, completedAt, ...product } as ProductUsageReference) : undefined;
}

/**
 * A run that has since been given another end no longer matches: a reference at 200 fails against
 * the same run completed at 300.
 */
const isStill = (reference: ProductUsageReference, run: ComfyRunReceipt): boolean => {
  const current = referenceOf(run);
  return current !== undefined && isSameRun(reference, run) && isSameProduct(reference, current)
    ? current.completedAt === reference.completedAt
    : false;
};

const isSameRun = (
  one: Pick<ComfyRunReceipt, 'runId' | 'projectId'>,
  other: Pick<ComfyRunReceipt, 'runId' | 'projectId'>,
) => one.runId === other.runId && one.projectId === other.projectId;

const isSameProduct = (one: ProductUsageReference, other: ProductUsageReference) =>
  PRODUCT_KEYS.every((key) => one[key] === other[key]);

/** Many are kept: only what a menu needs. */
function reduced(run: ComfyRunReceipt): UsedRun {
  const { runId, projectId, status, completedAt, outputs, workflowId, sourceSha256 } = run;
  // The full execution snapshot is kept only where no product snapshot tells the product.
  const { productExecutionSnapshot: snapshot, executionSnapshot } = run;
  const { productId, primaryArtifactId, executionProfileId, loras } = snapshot ?? {};
  return {
    runId,
    projectId,
    status,
    completedAt,
    workflowId,
    sourceSha256,
    outputs: outputs.map(({ filename }) => ({ filename })),
    ...(snapshot
      ? { productExecutionSnapshot: { productId, primaryArtifactId, executionProfileId, loras } }
      : { executionSnapshot }),
  };
}

async function* entriesOf(folder: string) {
  let entries: Dir;
  try {
    entries = await opendir(folder);
  } catch {
    return;
  }
  // Entries come one by one, so a caller that stops at its limit doesn't pay for the rest; leaving
  // the loop early closes the folder.
  for await (const entry of entries) {
    yield { name: entry.name, isFolder: entry.isDirectory(), isFile: entry.isFile() };
  }
}

async function areUnchanged(folders: Map<string, string>): Promise<boolean> {
  for (const [folder, state] of folders) if ((await stateOf(folder)) !== state) return false;
  return true;
}

async function stateOf(folder: string): Promise<string> {
  try {
    // Nanoseconds tell apart changes within one millisecond, and the inode a folder that was
    // replaced by another.
    const { mtimeNs, ctimeNs, ino } = await stat(folder, { bigint: true });
    return [mtimeNs, ctimeNs, ino].join('-');
  } catch {
    return '';
  }
}
