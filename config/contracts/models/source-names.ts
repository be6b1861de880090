// What may be asked of a model host, and which of its files may come: weights, data and notices, never code.
import { failure } from '../failure.ts';
import { hasControlCharacter, isNonEmptyText } from '../json-values.ts';

const REPOSITORY = /^[a-z0-9][\w.-]{0,95}\/[a-z0-9][\w.-]{0,95}$/i;
const REVISION = /^[0-9a-f]{40,64}$/i;
const MAX_NAME = 320;
const EXTENSION = /\.(?:safetensors|ckpt|gguf|pth|pt|onnx|bin|json|yaml|yml|model|tiktoken)$/i;
const TOKENIZER_TEXT =
  /^(?:merges|vocab|tokens|tokenizer|added_tokens|special_tokens_map)\.txt$|^(?:license|notice)(?:\.txt|\.md)?$/i;

export const isRepositoryId = (value: unknown): value is string =>
  typeof value === 'string' && REPOSITORY.test(value);

/** A commit: the name of a branch or a tag may mean something else tomorrow. */
export const isRevision = (value: unknown): value is string =>
  typeof value === 'string' && REVISION.test(value);

/** The parts of the name of a file that may be fetched. */
export function safeFile(name: unknown): string[] {
  const segments = isNonEmptyText(name) && name.length <= MAX_NAME ? name.split('/') : [];
  const last = segments.at(-1) ?? '';
  const isSafe =
    segments.length > 0 &&
    !/[\\?#:]/.test(String(name)) &&
    !hasControlCharacter(String(name)) &&
    segments.every((segment) => !['', '.', '..'].includes(segment)) &&
    (EXTENSION.test(last) || TOKENIZER_TEXT.test(last));
  if (!isSafe) throw failure('MODEL_SOURCE_FILE_INVALID');
  return segments;
}

export function isSafeFile(name: unknown): name is string {
  try {
    return safeFile(name).length > 0;
  } catch {
    return false;
  }
}

/** Of one revision, below a folder of models: weights of another are never taken for its own. */
export const packageFolder = (repositoryId: string, revision: string): [string, string] => [
  repositoryId.replace('/', '--'),
  revision,
];
