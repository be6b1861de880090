// What is there of a model's package. That its files are there doesn't mean that anything can run it.
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isSafeFile, packageFolder, safeFile } from '../../../config/contracts/models/source-names.ts';

/**
 * Compares the files a model package needs with those in its folder and reports the gaps. The
 * needs come from a small table of known repositories; for others the source's own file list is
 * checked, if there is one. Whatever it finds, the receipt never says that the model can run.
 */
export interface ModelPackageReceipt {
  readonly modelDirectory: string;
  readonly generationReady: false;
  readonly runtimeStatus: 'not-verified';
  readonly package: {
    readonly status: 'needs-files' | 'files-present' | 'requirements-unknown';
    readonly requiredFiles: readonly string[];
    readonly needsFiles: readonly string[];
    readonly sourceInventoryVerified: boolean;
    readonly missingFromSource: readonly string[];
    readonly excludesRepositoryCode: true;
    readonly note: string;
  };
}

const NOTE =
  'File presence is not model/runtime readiness. Review official configuration and runtime code separately; never execute repository code from this download tool.';

/**
 * The version goes into two names: 2 gives cosyvoice2.yaml and speech_tokenizer_v2.onnx.
 */
const voiceFiles = (version: 2 | 3): readonly string[] => [
  'config.json',
  'configuration.json',
  `cosyvoice${version}.yaml`,
  'campplus.onnx',
  `speech_tokenizer_v${version}.onnx`,
  'flow.pt',
  'hift.pt',
  'llm.pt',
  ...['config.json', 'generation_config.json', 'merges.txt', 'model.safetensors'].map(inLanguageModel),
  ...['tokenizer_config.json', 'vocab.json'].map(inLanguageModel),
];
function inLanguageModel(name: string): string {
  return `CosyVoice-BlankEN/${name}`;
}

/**
 * Looked up by the exact id, upper and lower case included. A repository that isn't listed gets
 * the status 'requirements-unknown'.
 */
const REQUIRED: Readonly<Record<string, readonly string[]>> = {
  'Comfy-Org/sam3.1': ['checkpoints/sam3.1_multiplex_fp16.safetensors'],
  'FunAudioLLM/CosyVoice2-0.5B': voiceFiles(2),
  'FunAudioLLM/Fun-CosyVoice3-0.5B-2512': voiceFiles(3),
};

/** `files` are those that the source lists. */
export async function packageReceipt(
  repositoryId: string,
  revision: string,
  files: readonly string[] | undefined,
  root: string,
): Promise<ModelPackageReceipt> {
  const modelDirectory = join(root, ...packageFolder(repositoryId, revision));
  // Only the table's own keys count, not names that every object inherits.
  const required = Object.hasOwn(REQUIRED, repositoryId) ? REQUIRED[repositoryId] : undefined;
  // An empty file counts as missing, as do a folder, a refused name and a path that can't be read.
  const isMissing = async (name: string) => {
    if (!isSafeFile(name)) return true;
    const found = await stat(join(modelDirectory, ...safeFile(name))).catch(() => undefined);
    return !found?.isFile() || found.size === 0;
  };
  const checked = required ?? files ?? [];
  const missing = await Promise.all(checked.map(isMissing));
  // The answers come in the order of the names, so the same index fits both lists.
  const needsFiles = checked.filter((_, index) => missing[index]);
  // The status follows the table alone. If an unlisted repository names three files and one is
  // absent, the status stays 'requirements-unknown', but the absent file is still named.
  return {
    modelDirectory,
    generationReady: false,
    runtimeStatus: 'not-verified',
    package: {
      status: !required ? 'requirements-unknown' : needsFiles.length > 0 ? 'needs-files' : 'files-present',
      requiredFiles: required ?? [],
      needsFiles,
      sourceInventoryVerified: files !== undefined,
      missingFromSource: required && files ? required.filter((name) => !files.includes(name)) : [],
      excludesRepositoryCode: true,
      note: NOTE,
    },
  };
}
