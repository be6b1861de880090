// The registry that ships with the application: a base file, and the fragments that it names.

import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type {
  ModelProductConfiguration,
  ModelProductFragment,
} from '../../../config/contracts/models/model-product.ts';
import { COLLECTIONS } from '../../../config/contracts/models/registry/check.ts';
import { isPathBelow } from '../../../config/contracts/models/registry/record-values.ts';
import { settledConfiguration } from '../../../config/contracts/models/registry/registry-check.ts';
import { passesLink } from '../../files/contained-path.ts';
import { fileStamp, requirePlainFile } from './registry-files.ts';

/**
 * Reads a base registry file and the fragments that it lists, joins them into one checked
 * configuration, and keeps the last result until a stamp changes. Every call on the reader stamps
 * the files anew, but the base is parsed again only when its own stamp differs. A read compares
 * the stamps from before and after, and throws rather than return a mix of two states.
 */
export interface ShippedRegistry {
  readonly configuration: ModelProductConfiguration;
  readonly baseText: string;
  readonly fragmentTexts: readonly string[];
  readonly signature: string;
}

/**
 * `signature` covers the base file alone, and `fragments` holds full paths that have passed the
 * checks.
 */
interface Base {
  readonly signature: string;
  readonly text: string;
  readonly configuration: ModelProductConfiguration;
  readonly fragments: readonly string[];
}

const MAX_FRAGMENTS = 64;

export function createModelProductBundleReader(file: string) {
  const baseFile = resolve(file);
  const folder = dirname(baseFile);
  let base: Base | undefined;
  let latest: ShippedRegistry | undefined;

  function inspected(): { base: Base; signature: string } {
    const current = stampOf(baseFile);
    // The stamp is taken before the text is read, so a change in between shows as a different
    // stamp at the next call. The base must be current before the next line, which takes the
    // fragment paths from it.
    if (base?.signature !== current) base = readBase(current);
    return { base, signature: [current, ...base.fragments.map(stampOf)].join('|') };
  }

  function readBase(signature: string): Base {
    const text = readFileSync(baseFile, 'utf8');
    const configuration = settledConfiguration(JSON.parse(text));
    const names: unknown = configuration.bundledFragments ?? [];
    // A missing list means no fragments. 64 names pass; 65, or one name given twice, are refused.
    if (!Array.isArray(names) || names.length > MAX_FRAGMENTS || new Set(names).size !== names.length) {
      throw new Error('MODEL_PRODUCT_BUNDLE_FRAGMENTS_INVALID');
    }
    return { signature, text, configuration, fragments: names.map(fragmentFile) };
  }

  function fragmentFile(name: unknown): string {
    const path = join(folder, String(name));
    // `isPathBelow` comes first, since the string methods after it need a name that is a string.
    // The joined path is returned only once all checks have passed.
    const isPlain = isPathBelow(name) && name.endsWith('.json') && !name.includes('\\');
    if (!isPlain || passesLink(folder, path)) throw new Error('MODEL_PRODUCT_BUNDLE_FRAGMENT_PATH_INVALID');
    return path;
  }

  return Object.freeze({
    /** Changes with any of the files. */
    signature: (): string => inspected().signature,
    files: (): string[] => [baseFile, ...inspected().base.fragments],
    /** The base with its fragments joined: every reference resolves across them. */
    read(): ShippedRegistry {
      const before = inspected();
      // Callers get the same object again while nothing has changed, so they share it.
      if (latest?.signature === before.signature) return latest;
      const fragmentTexts = before.base.fragments.map((path) => readFileSync(path, 'utf8'));
      const configuration = joined(before.base.configuration, fragmentTexts.map(parsedFragment));
      // Nothing is stored when this throws, so the next read starts over with the new stamps.
      if (inspected().signature !== before.signature) {
        throw new Error('MODEL_PRODUCT_BUNDLE_CHANGED_DURING_READ');
      }
      latest = { configuration, baseText: before.base.text, fragmentTexts, signature: before.signature };
      return latest;
    },
  });
}

function stampOf(path: string): string {
  requirePlainFile(path, 'MODEL_PRODUCT_BUNDLE_FILE_INVALID');
  return fileStamp(path);
}

function parsedFragment(text: string): ModelProductFragment {
  const fragment: unknown = JSON.parse(text);
  // The mere presence of the member is refused, even with an empty list: fragments go one level
  // deep.
  if (typeof fragment === 'object' && fragment !== null && Object.hasOwn(fragment, 'bundledFragments')) {
    throw new Error('MODEL_PRODUCT_BUNDLE_NESTED_FRAGMENTS_INVALID');
  }
  return settledConfiguration(fragment, { fragment: true });
}

function joined(
  base: ModelProductConfiguration,
  fragments: readonly ModelProductFragment[],
): ModelProductConfiguration {
  if (!fragments.length) return base;
  // The list of fragments is dropped, as their records are now part of the whole.
  const { bundledFragments: _, ...whole } = base;
  const collections = COLLECTIONS.map((name) => {
    const records = [base, ...fragments].flatMap<{ readonly id: string }>((part) => part[name] ?? []);
    // Ids must be unique within a collection across all parts: three records with two different
    // ids throw. The same id in two collections is allowed.
    if (new Set(records.map(({ id }) => id)).size !== records.length) {
      throw new Error('MODEL_PRODUCT_BUNDLE_DUPLICATE_RECORD');
    }
    return [name, records];
  });
  const disabled = new Set(
    [base, ...fragments].flatMap(({ disabledProductIds }) => disabledProductIds ?? []),
  );
  // Checked once more as a whole, because the parts were settled one by one before. Disabled ids
  // may repeat between parts; the set keeps one of each.
  return settledConfiguration({
    ...whole,
    ...Object.fromEntries(collections),
    ...(disabled.size > 0 && { disabledProductIds: [...disabled] }),
  });
}
