// The recordings that somebody has put into the folder "voices" of a CosyVoice runtime, to be imitated.
import { type Dirent, readdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import { hasControlCharacter, isNonBlank } from '../../../config/contracts/json-values.ts';
import { isWaveFile } from '../../media/wave-header.ts';
import { referenceTextBeside } from '../../repositories/voices/reference-text.ts';

export interface RegisteredVoice {
  readonly id: string;
  readonly name: string;
  readonly prompt_audio: string;
  readonly prompt_text: string;
}

/**
 * Counts accepted voices, not entries of the folder, so other files in between use up none of the
 * 256 places.
 */
const MAX_VOICES = 256;
const MAX_NAME = 120;

export async function readRegisteredVoiceDirectory(runtimeRoot: string): Promise<RegisteredVoice[]> {
  const folder = join(runtimeRoot, 'voices');
  const voices: RegisteredVoice[] = [];
  for (const entry of entriesOf(folder)) {
    if (voices.length === MAX_VOICES) break;
    const extension = extname(entry.name);
    // "Anna.WAV" gives the extension ".WAV" and the name "Anna"; "a.b.wav" keeps "a.b", since only
    // the last extension goes.
    const name = entry.name.slice(0, entry.name.length - extension.length);
    const isVoice =
      entry.isFile() &&
      extension.toLowerCase() === '.wav' &&
      isNonBlank(name) &&
      name.length <= MAX_NAME &&
      !hasControlCharacter(name);
    const path = join(folder, entry.name);
    // The tests on the name stand first, so a file that fails them isn't opened. One whose header
    // can't be read is passed over and doesn't end the search.
    if (!isVoice || !(await isWaveFile(path).catch(() => false))) continue;
    voices.push({ id: name, name, prompt_audio: path, prompt_text: referenceTextBeside(path) ?? '' });
  }
  return voices;
}

/**
 * Sorted, so that the limit cuts off the same names each time. A folder that is missing or can't
 * be read counts as empty.
 */
function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((one, other) =>
      one.name.localeCompare(other.name),
    );
  } catch {
    return [];
  }
}
