// Plays the control worker of a CosyVoice runtime: it tells what the runtime can do, or serves it at an address of this machine.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { appendFileSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';

const SCHEMA = 'fabrio.cosyvoice-controls.v1';
const PACK_FORMAT = 'fabrio.cosyvoice2-voice-pack.v1';
const CAPABILITIES = {
  speed: { minimum: 0.5, maximum: 2 },
  emotion: { options: [{ value: 'happy', label: '开心' }] },
  controls: [{ key: 'styleInstruction', label: '语气', type: 'text', maxLength: 300 }],
};

/**
 * Three arguments are dropped: the interpreter, this script and one more before the options.
 * `parseArgs` is strict by default, so a leftover positional or an unknown option would throw.
 */
const { values } = parseArgs({
  args: process.argv.slice(3),
  options: {
    'runtime-root': { type: 'string' },
    'model-directory': { type: 'string' },
    describe: { type: 'boolean' },
    'describe-voice-packs': { type: 'boolean' },
    'defer-model-load': { type: 'boolean' },
  },
});
const root = values['runtime-root']!;
const modelDirectory = values['model-directory'] ?? join(root, 'pretrained_models/CosyVoice2-0.5B');
/**
 * Shared by `--describe` and `/v1/audio-capabilities`, so that both tell the same abilities.
 */
const told = { schema: SCHEMA, capabilities: CAPABILITIES, referenceVoiceConversion: true };

// The two describing modes print one line of JSON and start no server; if both flags are given,
// this one wins.
if (values.describe) {
  console.log(JSON.stringify({ ...told, metadataOnly: true, modelDirectory }));
} else if (values['describe-voice-packs']) {
  // The id comes from the content alone: a renamed pack keeps its id, and two equal files share
  // one.
  const voicePacks = voicePackFiles().map((filePath) => {
    const sha256 = createHash('sha256').update(readFileSync(filePath)).digest('hex');
    const name = basename(filePath, '.pt');
    return { id: `cosyvoice2-pack:${sha256}`, name, format: PACK_FORMAT, sha256, filePath };
  });
  console.log(JSON.stringify({ schema: SCHEMA, metadataOnly: true, modelLoaded: false, voicePacks }));
} else serve();

/**
 * Takes just the `.pt` files, so recordings and their texts in the same folder are passed over.
 * The folder must exist, or `readdirSync` throws.
 */
function voicePackFiles(): string[] {
  const folder = join(root, 'voices');
  return readdirSync(folder)
    .filter((name) => name.endsWith('.pt'))
    .map((name) => join(folder, name));
}

function serve(): void {
  // Written before the check for `broken`, so a start that fails is counted too.
  appendFileSync(join(root, 'starts'), `${process.pid}\n`);
  // A file of this name in the root makes the start fail with a message on stderr and exit code 1,
  // before a port is opened.
  if (existsSync(join(root, 'broken'))) {
    console.error(`RuntimeError: no model in /home/anna/models, token=${'secret'.repeat(2)}`);
    process.exit(1);
  }
  let ready = false;
  // Loading only means that `ready` turns true 100 ms later. With `--defer-model-load` that waits
  // until `/v1/load-model` is asked for.
  const load = () => setTimeout(() => (ready = true), 100);
  if (!values['defer-model-load']) load();
  const runtimeIdentity = { root, python: process.env.STAND_IN_PYTHON, modelDirectory };

  // The key is the exact request URL, whatever the HTTP method; with a query string behind it the
  // path is not found.
  const answers: Record<string, (request: IncomingMessage) => object | Promise<object>> = {
    '/health': () => ({ ok: true, ready }),
    '/v1/audio-capabilities': () => ({ ...told, ready, runtimeIdentity, voicePackFormat: PACK_FORMAT }),
    '/v1/load-model': () => {
      load();
      // The answer comes before the model counts as loaded, so a caller has to watch `ready` to
      // know when it is.
      return { ok: true };
    },
    '/v1/voices': () => ({
      builtin: ['Ada'],
      cloned: [
        {
          id: 'Anna',
          name: 'Anna',
          prompt_audio: join(root, 'voices/Anna.wav'),
          prompt_text: 'Good morning.',
        },
      ],
    }),
    '/v1/tts': async (request) => speak((await json(request)) as Record<string, string>),
    '/v1/voice-conversion': async (request) => speak((await json(request)) as Record<string, string>),
  };
  createServer(async (request, response) => {
    const answer = await answers[request.url ?? '']?.(request);
    // Sound goes out as raw bytes, everything else as JSON; a path without an entry leaves
    // `answer` undefined and gets 404.
    if (Buffer.isBuffer(answer)) response.end(answer);
    else response.writeHead(answer ? 200 : 404).end(JSON.stringify(answer ?? { detail: 'Not Found' }));
  }).listen(Number(process.env.COSYVOICE_PORT), '127.0.0.1');
}

async function speak(body: Record<string, string>): Promise<Buffer> {
  // Noted before anything else, so a request that hangs or gets garbled sound is on record as
  // well.
  appendFileSync(join(root, 'requests'), `${JSON.stringify(body)}\n`);
  // Ten minutes, which keeps the request open while the server goes on answering others.
  if (body.text?.startsWith('slowly')) await sleep(600_000);
  // 100 bytes that begin like a WAV file but hold no readable sound.
  if (body.text?.startsWith('garbled')) return Buffer.from('RIFF____WAVE'.padEnd(100, '?'));
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-said-'));
  const file = join(folder, 'said.wav');
  // Half a second plus a twentieth for each character: a text of 30 characters lasts 2 seconds,
  // and no text at all 0.5.
  const words = `aevalsrc=0.5*sin(2*PI*t*(300+60*sin(5*t)))*abs(sin(9*t)):d=${0.5 + (body.text?.length ?? 0) / 20}`;
  // A conversion hands back the source recording, merely written anew by ffmpeg; otherwise a
  // wavering tone is made up.
  const sound = body.source_audio ? ['-i', body.source_audio] : ['-f', 'lavfi', '-i', words];
  // This blocks the whole process, so other requests, even `/health`, wait until ffmpeg is done.
  execFileSync('ffmpeg', ['-v', 'error', ...sound, file]);
  const bytes = readFileSync(file);
  rmSync(folder, { recursive: true });
  return bytes;
}
