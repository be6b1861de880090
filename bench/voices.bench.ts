// What it takes to look at voices: those of a speech program that isn't running, once it has told them, against the first
// time; and the names in a large pack of voices against those in a small one.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createLocalInferenceActivity } from '../local-backend/inference/local-inference.ts';
import { npzVoiceIds } from '../local-backend/models/packages/voice-pack.ts';
import { createCosyVoiceService } from '../local-backend/models/voices/cosyvoice-service.ts';
import { readCosyVoiceSettings } from '../local-backend/models/voices/cosyvoice-settings.ts';
import { createRvcVoiceConversionService } from '../local-backend/models/voices/rvc-service.ts';
import type { SpeechGenerationOptions } from '../local-backend/models/voices/speech-settlement.ts';
import { freePort } from '../local-backend/processes/free-port.ts';
import { placeVoicePack } from '../stand-ins/voice-runtimes/voice-pack-file.ts';
import { installCosyVoice } from '../stand-ins/voice-runtimes/voice-runtimes.ts';

/**
 * An odd number gives the median a real middle: of 9 sorted times it takes index 4, with four on
 * either side.
 */
const ROUNDS = 9;
const VOICES = 54;
const home = mkdtempSync(join(tmpdir(), 'fabrio-bench-voices-'));
const { root } = await installCosyVoice(join(home, 'program'));
const settings = readCosyVoiceSettings(resolve(import.meta.dirname, '../config'));
const origin = `http://127.0.0.1:${await freePort()}`;
const activity = createLocalInferenceActivity();
const workerRoot = join(home, 'workers');

const [firsts, seconds]: [number[], number[]] = [[], []];
// Each round makes a service of its own and asks it twice, so `firsts` and `seconds` both get one
// time per round, under the same conditions. All rounds share `workerRoot` and the port.
for (let round = 0; round < ROUNDS; round += 1) {
  const service = createCosyVoiceService({
    workerRoot,
    activity,
    origin,
    settings: () => settings,
    isKnown: () => true,
    runtimeRoot: root,
    rvcVoiceService: createRvcVoiceConversionService({ workerRoot, activity, isKnown: () => true }),
    // Only who speaks needs them.
    ...({} as SpeechGenerationOptions),
  });
  // The order of these two calls is the measurement: the second must ask the same service, after
  // the first has been answered. The method is handed over detached from its service, so it has to
  // work without `this`.
  firsts.push(await timed(service.voiceCatalog));
  seconds.push(await timed(service.voiceCatalog));
}
const [small, large] = [pack('small', 3), pack('large', 300)];
const [smalls, larges]: [number[], number[]] = [[], []];
// Reading names is quick, so it gets 20 * 9 = 180 rounds. Small and large take turns, so that a
// slow spell of the machine falls on both lists.
for (let round = 0; round < 20 * ROUNDS; round += 1) {
  smalls.push(await timed(() => npzVoiceIds(small)));
  larges.push(await timed(() => npzVoiceIds(large)));
}
// The packs and the workers' folder lie in here, so this has to wait until both loops are through.
rmSync(home, { recursive: true });

/**
 * `map` also passes an index and the list itself, which `median` ignores. The cast states that
 * four lists give four numbers.
 */
const [first, second, few, many] = [firsts, seconds, smalls, larges].map(median) as [
  number,
  number,
  number,
  number,
];
console.log(
  `the voices of a stopped program take ${(second / first).toFixed(3)} times as long the second time` +
    ` (${second.toFixed(1)} ms to ${first.toFixed(0)} ms; at most 0.1); those of a pack of 300 MB` +
    ` ${(many / few).toFixed(2)} times as long as those of 3 MB (${many.toFixed(2)} ms to ${few.toFixed(2)} ms; at most 1.5)`,
);

/**
 * The time runs until the promise is settled, not just until the call returns. If the work fails,
 * the error goes on to the caller and no time is counted.
 */
async function timed(work: () => Promise<unknown>): Promise<number> {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}

function median(values: readonly number[]): number {
  // `toSorted` leaves the list as it was. For an even count this is the upper of the two middle
  // values: index 90 of 180. An empty list would give undefined in spite of the type.
  return values.toSorted((one, other) => one - other)[values.length >> 1]!;
}

function pack(name: string, megabytes: number): string {
  const file = join(home, `${name}.bin`);
  const names = Array.from({ length: VOICES }, (_, index) => `af_voice_${index}.npy`);
  // Both packs get the same 54 names and differ only in `start`: 3 * 1024 ** 2 = 3,145,728 against
  // 300 * 1024 ** 2 = 314,572,800.
  placeVoicePack(file, names, { start: megabytes * 1024 ** 2 });
  return file;
}
