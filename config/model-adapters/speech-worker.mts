// Speaks with a speech model through the program that was installed beside it. That program takes one JSON object a line and
// answers each with one: "check" says whether it can run the model, "load" holds it in memory, "speak" writes a WAV file.
// A copy of this file is kept beside each such program, so it imports nothing of the application.
import { type ChildProcess, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';

interface Request {
  requestId: string;
  action: string;
  input?: {
    prompt?: string;
    seed?: number;
    voiceId?: string;
    voiceText?: string;
    voiceTexts?: string[];
    conditioning?: { kind: string; role: string; path: string; inputWavPath?: string }[];
  };
  outputDirectory?: string;
  prepareProcess?: boolean;
  prepareRuntime?: boolean;
  releaseSpeechRuntime?: boolean;
}

interface Answer {
  ok: boolean;
  code?: string;
  error?: string;
  accelerator?: string;
}

const PROTOCOL = 'fabrio.inference.v1';
const [executable = '', model = '', mode] = process.argv.slice(2);

/** The program, while it runs. It may end by itself at any time, and is started anew when it is needed. */
let runtime: ReturnType<typeof startRuntime> | undefined;

function startRuntime() {
  const child: ChildProcess = spawn(executable, ['--model', model], {
    stdio: ['pipe', 'pipe', 'inherit'],
    windowsHide: true,
  });
  const ended = new Promise<Answer>((resolve) => {
    const end = (error: string) => {
      if (runtime === started) runtime = undefined;
      resolve({ ok: false, code: 'SPEECH_RUNTIME_ENDED', error });
    };
    child.once('error', ({ message }) => end(message));
    child.once('exit', (code, signal) => end(`exit ${code ?? signal}`));
  });
  child.stdin?.on('error', () => {});
  const answers = createInterface({ input: child.stdout! })[Symbol.asyncIterator]();
  const started = {
    isLoaded: false,
    async ask(command: object): Promise<Answer> {
      child.stdin?.write(`${JSON.stringify(command)}\n`);
      const answer = answers.next().then(({ done, value }) => (done ? ended : (JSON.parse(value) as Answer)));
      return Promise.race([answer, ended]);
    },
    async close(): Promise<void> {
      child.stdin?.end();
      await ended;
    },
  };
  return started;
}

async function load(): Promise<Answer> {
  runtime ??= startRuntime();
  const current = runtime;
  if (current.isLoaded) return { ok: true };
  const answer = await current.ask({ command: 'load' });
  current.isLoaded = answer.ok;
  return answer;
}

async function answerTo(request: Request): Promise<object> {
  const { action, input = {} } = request;
  if (action === 'describe') {
    const declared = JSON.parse(readFileSync(join(import.meta.dirname, 'speech-worker.json'), 'utf8'));
    return { ok: true, metadataOnly: true, audioVoiceCatalog: declared.voiceCatalog };
  }
  if (action === 'probe') {
    runtime ??= startRuntime();
    if (request.prepareProcess) return { ok: true, runtimeVerified: false };
    const found = await (request.prepareRuntime ? load() : runtime.ask({ command: 'check' }));
    return { ...found, runtimeVerified: found.ok };
  }
  if (action !== 'generate') return { ok: false, code: 'SPEECH_ACTION_UNSUPPORTED' };
  tell(request, 'loading');
  const loaded = await load();
  if (!loaded.ok || !runtime) return loaded;
  tell(request, 'generating');
  const path = join(request.outputDirectory ?? '', 'speech.wav');
  const { prompt: text, seed, voiceId, voiceText, voiceTexts = [voiceText] } = input;
  const references = (input.conditioning ?? [])
    .filter(({ kind, role }) => kind === 'audio' && role === 'reference')
    .map(({ path: original, inputWavPath }, index) => ({
      path: inputWavPath ?? original,
      text: voiceTexts[index],
    }));
  const spoken = await runtime.ask({ command: 'speak', text, seed, voiceId, references, output: path });
  return spoken.ok ? { ok: true, outputs: [{ path }] } : spoken;
}

/** Shown to whoever waits for the speech. */
function tell({ requestId }: Request, phase: string): void {
  const frame = { protocol: PROTOCOL, event: 'telemetry', requestId, telemetry: { phase } };
  process.stderr.write(`@fabrio-telemetry ${JSON.stringify(frame)}\n`);
}

for await (const line of createInterface({ input: process.stdin })) {
  const request = JSON.parse(line) as Request;
  const answer = await answerTo(request).catch((error: Error) => ({
    ok: false,
    code: 'SPEECH_WORKER_FAILED',
    error: error.message,
  }));
  const { requestId } = request;
  process.stdout.write(`${JSON.stringify({ ...answer, protocol: PROTOCOL, requestId })}\n`);
  if (request.releaseSpeechRuntime) await runtime?.close();
  if (mode !== '--session') break;
}
await runtime?.close();
process.exit(0);
