/*
 * What is kept of a recognition. It may take an hour: what one has heard is used by every later call, and one that has begun
 * and left no words is not begun again by itself. Its marker goes when a later start of the program finds that nobody
 * listens any more.
 */
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PROJECT_ID } from '../../../../config/contracts/identifiers.ts';
import {
  isObject,
  isWholeNumber,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { readJson } from '../../../files/atomic-file.ts';
import { errorCode } from '../../../files/error-code.ts';
import { isFile, smallJsonOf } from '../../../files/path-facts.ts';
import type { ProjectFileStorage } from '../../../files/project-file-storage.ts';
import { readProcessIdentity } from '../../../processes/process-identity.ts';
import { TRANSCRIPT_FILE } from '../../runtimes/recognition.ts';
import { WORK_PREFIX } from './binding.ts';

export const SPEECH = 'speech.wav';
export const MARKER = 'started.json';
export const RESULT = 'result-ref.json';
export const TEXT = 'recognized.txt';
export const SUBTITLES = 'recognized.srt';
/** The processes that are at it, each of which may still write the words. */
const LISTENERS = 'listeners.json';

export const hasMarker = (workDir: string): boolean => isFile(join(workDir, MARKER));
export const hasResult = (workDir: string): boolean => isFile(join(workDir, RESULT));
/** One that breaks off was never finished. */
export const hasTranscript = (workDir: string): boolean =>
  isObject(smallJsonOf(join(workDir, TRANSCRIPT_FILE), Number.POSITIVE_INFINITY));

export async function recordListeners(workDir: string, pids: readonly number[]): Promise<void> {
  const found = await Promise.all(pids.map((pid) => readProcessIdentity(pid).catch(() => ({ pid }))));
  await writeFile(join(workDir, LISTENERS), JSON.stringify(found.filter((process) => process !== null)));
}

/** For the first who comes. Half a record would stand in the way of every later call. */
export async function recordOnce(file: string, text: string): Promise<void> {
  await writeFile(file, text, { flag: 'wx', flush: true }).catch(async (error) => {
    if (errorCode(error) !== 'EEXIST') await rm(file, { force: true }).catch(() => {});
    throw error;
  });
}

export async function removeMarker(workDir: string): Promise<void> {
  await rm(join(workDir, MARKER), { force: true });
}

/** Where the recognitions of a folder's recordings leave what they have heard. */
export const voiceStaging = (voiceLibrary: string): string => join(voiceLibrary, '.staging');

/** Of all projects, and of the voice library in its folder. */
export async function clearLostRecognitions(
  { projectsRoot, roots }: Pick<ProjectFileStorage, 'projectsRoot' | 'roots'>,
  voiceLibrary: string | undefined,
): Promise<void> {
  const projects = await readdir(projectsRoot).catch(() => []);
  const folders = projects.filter((name) => PROJECT_ID.test(name)).map((id) => () => roots(id).staging);
  if (voiceLibrary) folders.push(() => voiceStaging(voiceLibrary));
  for (const stagingOf of folders) {
    const staging = await Promise.try(stagingOf).catch(() => undefined);
    const names = staging === undefined ? [] : await readdir(staging).catch(() => []);
    for (const name of names.filter((each) => each.startsWith(WORK_PREFIX))) {
      const workDir = join(staging!, name);
      const isLost = hasMarker(workDir) && !hasTranscript(workDir) && !hasResult(workDir);
      if (!isLost || (await isListenedTo(workDir))) continue;
      await rm(join(workDir, SPEECH), { force: true }).catch(() => {});
      await removeMarker(workDir).catch(() => {});
    }
  }
}

/** Who can't be asked counts as a listener. */
async function isListenedTo(workDir: string): Promise<boolean> {
  for (const listener of listOf(await readJson(join(workDir, LISTENERS), []))) {
    const { pid, creation } = objectOf(listener);
    if (!isWholeNumber(pid)) return true;
    const running = await readProcessIdentity(pid).catch(() => undefined);
    const isOther = running && textOf(creation) !== '' && running.creation !== creation;
    if (running !== null && !isOther) return true;
  }
  return false;
}

/** Whether the file holds exactly this. */
export async function holdsJson(file: string, value: unknown): Promise<boolean> {
  const stored: unknown = JSON.parse(await readFile(file, 'utf8'));
  return isObject(stored) && JSON.stringify(stored) === JSON.stringify(value);
}
