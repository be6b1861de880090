// Folders laid out like the speech runtimes that people install. What stands for their Python starts a small program of ours.
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runTool } from '../../local-backend/models/installs/run-tool.ts';
import { placePython } from '../python/python-with-packages.ts';

export interface SpeechRuntime {
  readonly root: string;
  /** The processes that were started to speak, in their order. */
  starts(): number[];
  /** What they were asked to say. */
  requests(): Record<string, unknown>[];
}

export interface ConversionRuntime {
  readonly root: string;
  /** A trained voice in its folder of weights. */
  readonly weight: string;
}

const lines = (file: string) =>
  existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n').filter(Boolean) : [];

/** With one voice that imitates a recording, beside the one that is built in. */
export async function installCosyVoice(root: string): Promise<SpeechRuntime> {
  place(join(root, '_osl_tts_server.py'));
  placeInterpreter(join(root, '.venv/Scripts/python.exe'), 'cosyvoice-program.ts');
  await placeSound(join(root, 'voices/Anna.wav'));
  place(join(root, 'voices/Anna.txt'), 'Good morning.');
  return {
    root,
    starts: () => lines(join(root, 'starts')).map(Number),
    requests: () => lines(join(root, 'requests')).map((line) => JSON.parse(line)),
  };
}

/** As its public source lies on a disk, with small libraries in place of the large ones: Fabrio's own program runs it. */
export async function installPublicCosyVoice(root: string) {
  const library = join(import.meta.dirname, 'cosyvoice');
  cpSync(library, join(root, 'cosyvoice'), { recursive: true });
  const packages = ['torch.py', 'yaml'].map((name) => join(import.meta.dirname, '../python/packages', name));
  placePython(join(root, '.venv/bin/python'), ...packages);
  await placeSound(join(root, 'voices/Anna.wav'), 2);
  place(join(root, 'voices/Anna.txt'), 'Good morning.');
  place(join(root, 'voices/Ben.pt'), JSON.stringify({ ben: { flow_embedding: [1, 2] } }));
  place(join(root, 'voices/Bad.pt'), 'no voice');
  return {
    root,
    /** How the library was called. */
    calls: () => lines(join(root, 'calls')).map((line) => JSON.parse(line)),
  };
}

/** The files by which a model is told, a few bytes each. */
export function placeCosyModel(folder: string): void {
  const names = [
    'cosyvoice2.yaml',
    'speech_tokenizer_v2.onnx',
    'campplus.onnx',
    'flow.pt',
    'hift.pt',
    'llm.pt',
  ];
  for (const name of names) place(join(folder, name), name);
}

export function installRvc(root: string): ConversionRuntime {
  place(join(root, 'infer/vc/modules.py'));
  for (const name of ['config.json', 'preprocessor_config.json', 'pytorch_model.bin']) {
    place(join(root, 'assets/hubert_base', name));
  }
  place(join(root, 'ffmpeg.exe'));
  placeInterpreter(join(root, 'runtime/python.exe'), 'rvc-program.ts');
  const weight = join(root, 'weights/singer.pth');
  placeWeight(weight);
  return { root, weight };
}

/** As its public source lies on a disk, in either generation, with small libraries in place of the large ones. */
export function installPublicRvc(root: string, isOlder = false): ConversionRuntime {
  const source = join(import.meta.dirname, 'rvc');
  const library = readFileSync(join(source, 'modules.py'), 'utf8');
  const older = library.replace(
    'pitch, method, index, index_rate,',
    'pitch, f0_file, method, index, index2, index_rate, radius,',
  );
  place(
    join(root, isOlder ? 'infer/modules/vc/modules.py' : 'infer/vc/modules.py'),
    isOlder ? older : library,
  );
  cpSync(join(source, 'configs'), join(root, 'configs'), { recursive: true });
  for (const name of ['config.json', 'preprocessor_config.json', 'pytorch_model.bin']) {
    place(join(root, 'assets/hubert_base', name));
  }
  place(join(root, 'assets/hubert/hubert_base.pt'));
  const packages = ['torch.py', 'faiss.py'].map((name) =>
    join(import.meta.dirname, '../python/packages', name),
  );
  placePython(join(root, '.venv/bin/python'), ...packages);
  const weight = join(root, 'weights/trained_singer.pth');
  placeWeight(weight, { weight: { part: [1] }, config: [2], f0: 0 });
  return { root, weight };
}

/** As large as the smallest trained voice. */
export const placeWeight = (file: string, content: unknown = 'weight config f0'): void =>
  place(file, JSON.stringify(content).padEnd(1024 ** 2 + 20));

export async function placeSound(file: string, seconds = 1): Promise<void> {
  mkdirSync(dirname(file), { recursive: true });
  const args = ['-v', 'error', '-y', '-f', 'lavfi', '-i', `sine=440:d=${seconds}`, file];
  await runTool('ffmpeg', args, { timeout: 60_000, maxBytes: 1024 });
}

function place(file: string, content: string | Buffer = 'x'): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

function placeInterpreter(file: string, program: string): void {
  const script = `#!/bin/sh\nSTAND_IN_PYTHON="$0" exec "${process.execPath}" "${join(import.meta.dirname, program)}" "$@"\n`;
  place(file, script);
  chmodSync(file, 0o755);
}
