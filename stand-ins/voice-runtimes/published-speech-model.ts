// A small model that speaks, at the place where its publisher keeps the real one.
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeTestModel } from '../../local-backend/models/adapters/qwen/test-model.ts';
import { hostedBytes, type ModelHost, REVISION, startModelHost } from '../model-host/model-host.ts';

const REPOSITORY = 'Qwen/Qwen3-TTS-12Hz-0.6B-CustomVoice';

export async function publishSpeechModel(): Promise<ModelHost> {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-published-'));
  const voices = { talker_config: { spk_id: { ryan: 1, vivian: 2 } } };
  // The model is written to disk first, then read back into memory as the list of files to be
  // hosted.
  writeTestModel(folder, { tts_model_type: 'custom_voice', tts_model_size: '0b6', ...voices });
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  // The recursive listing names folders too, which cannot be read as files; only names with an
  // ending, such as `a/b.json`, pass.
  const files = names
    .filter((name) => /\.\w+$/.test(name))
    .map((rfilename) => ({ rfilename, bytes: readFileSync(join(folder, rfilename)) }));
  // All bytes are in memory by now, so the folder can go before the host starts.
  rmSync(folder, { recursive: true });
  const siblings = files.map(({ rfilename, bytes }) => {
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    // Only the weights carry size and digest; the other files are listed by name alone.
    return { rfilename, ...(/\.safetensors$/.test(rfilename) && { lfs: { size: bytes.length, sha256 } }) };
  });
  // The paths use the same `REVISION` that the listing gives as `sha`, so listing and files belong
  // together.
  const hosted = files.map(({ rfilename, bytes }) => [
    `/${REPOSITORY}/resolve/${REVISION}/${rfilename}`,
    hostedBytes(bytes),
  ]);
  return startModelHost(Object.fromEntries(hosted), [{ id: REPOSITORY, sha: REVISION, siblings }]);
}
