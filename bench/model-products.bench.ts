// What it costs to check the registry of model products and to lay the user's changes over it, against parsing its text.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mergeModelProductConfigurations } from '../config/contracts/models/product-merge.ts';
import { exampleRegistry } from '../config/contracts/models/registry/example-registry.ts';
import { settledConfiguration } from '../config/contracts/models/registry/registry-check.ts';
import { createModelProductRegistryRepository } from '../local-backend/models/products/registry-repository.ts';

const ROUNDS = 101;

/** Each product has its own profiles, as real ones do. */
function registryOf(count: number): ReturnType<typeof exampleRegistry> {
  const names = Array.from({ length: count }, (_, index) => `product-${index}`);
  const { artifacts, capabilityProfiles, executionProfiles, componentSets, products, ...rest } =
    exampleRegistry(names);
  const requirements = (name: string) =>
    [`${name}-weight`, 'encoder', 'encoder-small'].map((artifactId) => ({
      artifactId,
      format: 'fp8',
      operations: ['scaled_mm_fp8'],
      loaders: ['UNETLoader'],
    }));
  const [capability, execution] = [capabilityProfiles[0]!, executionProfiles[0]!];
  const policy = execution.runtimePolicy as object;
  return {
    ...rest,
    artifacts,
    componentSets,
    capabilityProfiles: names.map((name) => ({ ...capability, id: `${name}-pictures` })),
    executionProfiles: names.map((name) => ({
      ...execution,
      id: `${name}-graph`,
      runtimePolicy: { ...policy, requirements: requirements(name) },
    })),
    products: products.map((product) => ({
      ...product,
      capabilityProfileId: `${product.id}-pictures`,
      executionProfileId: `${product.id}-graph`,
    })),
  };
}

const [small, large] = [30, 300].map((count) => {
  const registry = registryOf(count);
  const change = { schemaVersion: 2, revision: 1, products: [{ ...registry.products[0], label: 'Mine' }] };
  const text = JSON.stringify(registry);
  const parse = median(() => void JSON.parse(text));
  // A checked document is known again, so each round gets one of its own.
  const merge = median(
    (fresh) => void mergeModelProductConfigurations(settledConfiguration(fresh), change),
    () => JSON.parse(text),
  );
  const shipped = settledConfiguration(JSON.parse(text));
  const later = median(() => void mergeModelProductConfigurations(shipped, change));
  return { text, parse, merge, later };
}) as [Measured, Measured];

const folder = mkdtempSync(join(tmpdir(), 'fabrio-products-bench-'));
const bundledFile = join(folder, 'model-products.json');
writeFileSync(bundledFile, large.text);
const repository = createModelProductRegistryRepository(folder, { bundledFile });
repository.current();
const again = median(() => void repository.current());
repository.close();
rmSync(folder, { recursive: true });

console.log(
  `checking and merging 300 products takes ${(large.merge / large.parse).toFixed(2)} times as long as parsing their` +
    ` ${(large.text.length / 1024).toFixed(0)} KiB (${large.merge.toFixed(2)} ms to ${large.parse.toFixed(2)} ms; at most 5),` +
    ` after a later change ${(large.later / large.parse).toFixed(2)}, and ${(large.merge / small.merge).toFixed(1)} times as long as for 30 (at most 15); reading them again unchanged takes` +
    ` ${(again / large.parse).toFixed(3)} (at most 0.1)`,
);

interface Measured {
  readonly text: string;
  readonly parse: number;
  readonly merge: number;
  readonly later: number;
}

function median(work: (given: unknown) => void, prepare: () => unknown = () => undefined): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const given = prepare();
    const start = performance.now();
    work(given);
    return performance.now() - start;
  });
  return times.sort((one, other) => one - other)[Math.floor(ROUNDS / 2)]!;
}
