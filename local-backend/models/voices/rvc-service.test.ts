import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  installPublicRvc,
  installRvc,
  placeSound,
  placeWeight,
} from '../../../stand-ins/voice-runtimes/voice-runtimes.ts';
import { createLocalInferenceActivity } from '../../inference/local-inference.ts';
import { discoverRvcRuntime } from './rvc-runtime.ts';
import { createRvcVoiceConversionService } from './rvc-service.ts';

test('a runtime is checked once until its files change, and a conversion that fails leaves nothing', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-rvc-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const { root, weight } = installRvc(join(home, 'programs/rvc'));
  const workerRoot = join(home, 'workers');
  mkdirSync(workerRoot);
  const starts = join(home, 'starts');
  const inference = createLocalInferenceActivity();
  // Replaced further down, so that the test can act at the moment when a process is bound.
  let onStart = () => {};
  const activity: typeof inference = {
    ...inference,
    bindProcess(child) {
      inference.bindProcess(child);
      onStart();
    },
  };
  const service = createRvcVoiceConversionService({
    workerRoot,
    activity,
    // Found from the folder of a voice, which lies beside it.
    getVoiceRoots: async () => [join(root, 'weights')],
    isKnown: () => true,
    env: { ...process.env, STAND_IN_STARTS: starts },
  });
  // The missing worker is told from the file system alone. An empty file is enough to get past
  // this, as the service only asks whether it exists.
  assert.equal((await service.inspect()).code, 'RVC_WORKER_MISSING');
  writeFileSync(join(workerRoot, 'rvc_voice_worker.py'), '');

  const asked = () => (existsSync(starts) ? String(readdirSync(starts).length) : '0');
  mkdirSync(starts);
  // Asked at the same time on purpose: both calls need the runtime check and must share one
  // process for it. Only the second names a voice, which adds one process that describes it, so
  // two in all.
  const [plain, described] = await Promise.all([service.inspect(), service.inspect(weight)]);
  assert.deepEqual([plain.available, plain.capabilities.pitch], [true, false]);
  assert.deepEqual(described.capabilities.pitch, { minimum: -24, maximum: 24, unit: 'semitone' });
  assert.equal(asked(), '2', 'one check for both, and one look at the voice');
  await service.inspect(weight);
  assert.equal(asked(), '2');
  // The stamp of this file is part of the key for the runtime check, and that key is part of the
  // one for the voice. Both answers are therefore asked for anew: 2 + 2 = 4.
  appendFileSync(join(root, 'infer/vc/modules.py'), '# newer');
  await service.inspect(weight);
  assert.equal(asked(), '4');

  const sourcePath = join(home, 'said.wav');
  await placeSound(sourcePath);
  const outputPath = join(home, 'out/sung.wav');
  const convert = (more: object = {}) =>
    service.convert({ sourcePath, voicePath: weight, outputPath, ...more });
  const elsewhere = join(home, 'elsewhere/other.pth');
  placeWeight(elsewhere);
  const playlist = join(home, 'playlist.wav');
  // A playlist under the name of a wave file: the extension passes, so only a look at the content
  // can refuse it.
  writeFileSync(playlist, `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${sourcePath}\n#EXT-X-ENDLIST\n`);
  // Each of these is refused before a process starts. The case whose output is the source also
  // matters for what follows: the source must still exist afterwards.
  const refused: [more: object, error: RegExp][] = [
    [{ sourcePath: playlist }, /^RVC_FILE_INVALID$/],
    [{ pitch: 1.5 }, /^RVC_PITCH_INVALID$/],
    [{ speed: 0.49 }, /^RVC_SPEED_INVALID$/],
    [{ voicePath: elsewhere }, /^RVC_MODEL_OUTSIDE_CONFIGURED_ROOTS$/],
    [{ voicePath: sourcePath }, /^RVC_FILE_INVALID$/],
    [{ outputPath: sourcePath }, /^RVC_OUTPUT_INVALID$/],
    [{ signal: AbortSignal.abort() }, /^RVC_CONVERSION_CANCELLED$/],
  ];
  for (const [more, message] of refused) await assert.rejects(convert(more), { message });
  const calledOff = new AbortController();
  // The abort waits for the next turn of the event loop, when the process is already bound, so it
  // ends a running worker and not a request that hasn't begun. The function stays in place for the
  // conversion below, which carries no signal and so isn't touched by it.
  onStart = () => void setImmediate(() => calledOff.abort());
  await assert.rejects(convert({ signal: calledOff.signal }), { message: 'RVC_CONVERSION_FAILED:cancelled' });
  assert.ok(existsSync(sourcePath) && !existsSync(outputPath));
  const index = `${weight.slice(0, -'.pth'.length)}.index`;
  // Has the name of the weight with another extension, and the request doesn't mention it; the
  // service has to find it by itself.
  writeFileSync(index, 'features');
  const { seconds, metadata } = await convert({ pitch: 12, speed: 2 });
  assert.deepEqual([seconds, metadata.modelApplied, metadata.pitch], [1, true, 12]);
  assert.equal(metadata.indexPath, realpathSync.native(index), 'what belongs to a voice goes with it');
  // The same output path again, now taken. The refusal comes before the part of convert that
  // removes its output on failure.
  await assert.rejects(convert(), { message: 'RVC_OUTPUT_INVALID' });
  assert.ok(existsSync(outputPath), 'what was there before is not ours to remove');
});

test('an RVC as it is published converts by Fabrio’s own program, in both of its generations', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-rvc-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const sourcePath = join(home, 'said.wav');
  await placeSound(sourcePath, 2);
  for (const isOlder of [false, true]) {
    const { root, weight } = installPublicRvc(join(home, isOlder ? 'older' : 'newer'), isOlder);
    const service = createRvcVoiceConversionService({
      workerRoot: join(import.meta.dirname, '../../../workers'),
      activity: createLocalInferenceActivity(),
      getModelRoots: async () => [root],
      isKnown: () => true,
    });
    const { available, capabilities, ...more } = await service.inspect(weight);
    // Pitch is false although the runtime is verified. On failure the message shows the rest of
    // the answer, such as its code.
    assert.deepEqual([available, capabilities.pitch], [true, false], JSON.stringify(more));
    writeFileSync(`${weight.slice(0, -'.pth'.length)}.index`, 'features');
    const outputPath = join(home, `sung-${isOlder}.wav`);
    const { seconds, metadata } = await service.convert({
      sourcePath,
      voicePath: weight,
      outputPath,
      speed: 2,
    });
    assert.deepEqual([seconds, metadata.device], [1, 'cpu']);
    // An empty file is enough: the archives made from it are to be refused for holding an entry of
    // this name, not for what it does.
    const script = join(home, 'constants.pkl');
    writeFileSync(script, '');
    const refused: [place: (file: string) => void, error: RegExp][] = [
      [
        (file) => placeWeight(file, { weight: {}, config: [0] }),
        /^RVC_OUTPUT_INVALID:RuntimeError: the voice is empty$/,
      ],
      [(file) => writeFileSync(file, 'import os'), /^RVC_CONVERSION_FAILED:/],
      // Older versions of PyTorch run these.
      [
        (file) => execFileSync('python3', ['-m', 'zipfile', '-c', file, script]),
        /^RVC_CONVERSION_FAILED:.*WEIGHTS_HOLD_PROGRAM/s,
      ],
      // They still find the parts of an archive behind whose end something stands, as Python itself doesn't.
      [
        (file) => {
          execFileSync('python3', ['-m', 'zipfile', '-c', file, script]);
          // The signature that opens the end record of a ZIP archive, with no record after it.
          appendFileSync(file, 'PK\x05\x06');
        },
        /WEIGHTS_HOLD_PROGRAM/,
      ],
      [(file) => execFileSync('tar', ['-cPf', file, script]), /WEIGHTS_HOLD_PROGRAM/],
    ];
    for (const [place, message] of refused) {
      // Lies below the root, so the service accepts the path and the refusal has to come from the
      // worker. Weight and output keep their paths in each round; an output left behind by one
      // would make the next fail with another message.
      const voicePath = join(root, 'weights/other.pth');
      place(voicePath);
      await assert.rejects(service.convert({ sourcePath, voicePath, outputPath: join(home, 'no.wav') }), {
        message,
      });
    }
  }
});

test('the interpreter of a virtual environment keeps its name, by which it finds its packages', (t) => {
  // Discovery gives back real paths. Where the temporary folder is itself reached through a link,
  // the comparison at the end would fail without this.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'fabrio-rvc-')));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const { root } = installRvc(home);
  const python = join(root, '.venv/bin/python');
  mkdirSync(join(root, '.venv/bin'), { recursive: true });
  // Moved away because runtime/python.exe is looked for before .venv/bin/python and would be
  // chosen instead.
  renameSync(join(root, 'runtime/python.exe'), join(root, 'system-python'));
  symlinkSync(join(root, 'system-python'), python);
  // The path of the link is expected, not that of system-python to which it leads.
  assert.equal(discoverRvcRuntime([root], () => true)?.python, python);
});
