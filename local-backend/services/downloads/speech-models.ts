// Models that speak, each a folder as its publisher keeps it, together with the Python that runs them.
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { read, record, text } from '../../../config/contracts/schema.ts';
import { isFile } from '../../files/path-facts.ts';
import type { FindPython } from '../../media/runtimes/find-python.ts';
import { mediaToolsSection } from '../../processes/media-binaries.ts';
import type { DownloadPlan, DownloadStep } from './downloads.ts';
import { type FetchBeside, hostedStep } from './hosted-step.ts';
import { missingModelPython, type PythonFolders } from './python-files.ts';

/**
 * What a plan for a speaking model needs: the Python folders, whose configRoot also leads to the
 * declared models, and a place for the models themselves.
 */
export interface SpeechModelFolders extends PythonFolders {
  /** Where the models of this machine are looked for. */
  modelFolder(): string | undefined;
}

const MODEL = record({ label: text, repoId: text });
const LICENSE = { name: 'Apache-2.0' };
/** The last one makes the folder a whole model. */
const WEIGHTS = [
  { path: 'speech_tokenizer/model.safetensors', aboutBytes: 682_000_000 },
  { path: 'model.safetensors', aboutBytes: 1_820_000_000 },
];
/**
 * Matches the small texts beside the weights, at the top or directly in speech_tokenizer:
 * `config.json` and `speech_tokenizer/config.json` pass, `other/config.json` and
 * `model.safetensors` don't.
 */
const DESCRIPTION = /^(?:speech_tokenizer\/)?[^/]+\.(?:json|txt)$/;

/**
 * Gives undefined when the name has no readable entry under `speaking`, or when no model folder is
 * known. Otherwise there is a plan, even one without steps.
 */
export async function speechModelPlan(
  name: string,
  folders: SpeechModelFolders,
  findPython: FindPython,
): Promise<DownloadPlan | undefined> {
  const model = read(MODEL, objectOf(mediaToolsSection('speaking', folders.configRoot))[name]);
  const root = folders.modelFolder();
  if (!model || !root) return undefined;
  const { label, repoId } = model;
  const folder = join(root, basename(repoId));
  // Handed to the step of each missing weight, so the descriptions come with a weight and have no
  // step of their own. They are fetched one after another.
  const fetchFirst = async (files: readonly string[], fetchBeside: FetchBeside) => {
    for (const file of files.filter((each) => DESCRIPTION.test(each))) {
      const place = join(folder, ...file.split('/'));
      // It may be of an earlier commit.
      await rm(place, { force: true });
      await fetchBeside(file, place);
    }
  };
  // Presence alone counts. The filter keeps the order of WEIGHTS, so the tokenizer's step stays
  // before the main weights.
  const missing = WEIGHTS.filter(({ path }) => !isFile(join(folder, path)));
  const weights = missing.map(({ path, aboutBytes }): Promise<DownloadStep> => {
    const source = { repoId, path, aboutBytes, license: LICENSE };
    const file = { name: `${basename(repoId)}: ${path}`, destination: join(folder, path), source };
    return hostedStep(file, { fetchFirst });
  });
  // What Python lacks comes first in the steps, ahead of the weights.
  const python = await missingModelPython(folders, findPython, ['qwen_tts']);
  return { label, folder, steps: [...python, ...(await Promise.all(weights))] };
}
