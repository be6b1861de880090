// The model files that were found, and why one of them is of no use yet.
import { finding } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { ModelProductRegistryCatalog } from '../../../config/contracts/models/registry/registry-catalog.ts';
import type { LocalModelRecord } from '../../model-routes/catalog/local-model-scanner.ts';

/**
 * A missing problem means that the file can be used.
 */
export interface IndexedFile {
  readonly id: string;
  readonly name: string;
  readonly problem?: Said;
}

/**
 * A status without an entry, such as 'runtime-configured', yields no problem.
 */
const PROBLEMS: Readonly<Record<string, string>> = {
  'adapter-conflict': '有多个适配器要运行它',
  'runtime-missing': '缺少运行它的程序',
  'adapter-required': '还没有能运行它的适配器',
  unrecognized: '没有认出这是什么模型',
};

/**
 * A configuration issue that has a message wins over the status: 'speech.safetensors' in the test
 * reports its missing Python, not the missing adapter. Without any compatibility the file counts
 * as unrecognized.
 */
function problemOf(compatibility: LocalModelRecord['compatibility']): Said | undefined {
  const issue = finding(compatibility?.runtimeConfigurationIssue ?? '');
  return hasMessage(issue) ? issue : PROBLEMS[compatibility?.status ?? 'unrecognized'];
}

/** All of them, those that can be used first. */
export function indexedFiles(
  models: readonly LocalModelRecord[],
  registry: Pick<ModelProductRegistryCatalog, 'products'> | undefined,
): IndexedFile[] {
  // Ids named by a product, as primary or dependency. Without a registry the set is empty and
  // compatibility alone decides.
  const used = new Set(
    registry?.products.flatMap(({ primary, dependencies }) =>
      [primary, ...dependencies].flatMap(({ modelIds }) => modelIds),
    ),
  );
  const files = models.map(({ id, name, compatibility }): IndexedFile => {
    const problem = used.has(id) ? undefined : problemOf(compatibility);
    // An empty name falls back to the id.
    return { id, name: name || id, ...(problem && { problem }) };
  });
  return [...files.filter(({ problem }) => !problem), ...files.filter(({ problem }) => problem)];
}
