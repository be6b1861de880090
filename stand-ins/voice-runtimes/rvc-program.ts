// Plays the worker of an RVC runtime: the voice gets higher by ffmpeg, and the answer is a line among others.
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const [asked = '', path = ''] = process.argv.slice(3);
const RATE = 44_100;

/** A file for each process, where a test counts them. */
const { STAND_IN_STARTS } = process.env;
if (STAND_IN_STARTS) writeFileSync(join(STAND_IN_STARTS, String(process.pid)), asked);

if (asked === '--check-runtime') answer({ ok: true, dependenciesVerified: true });
else if (asked === '--describe-voice')
  answer({ ok: true, metadataOnly: true, pitchSupported: Boolean(path) });
else {
  const { sourcePath, outputPath, pitch, speed } = JSON.parse(readFileSync(asked, 'utf8'));
  const filter = `aresample=${RATE},asetrate=${Math.round(RATE * 2 ** (pitch / 12))},aresample=${RATE},atempo=${speed}`;
  execFileSync('ffmpeg', ['-v', 'error', '-i', sourcePath, '-af', filter, outputPath]);
  answer({ ok: true, sampleRate: RATE, seconds: 1, device: 'cpu' });
}

function answer(receipt: object): void {
  console.log(`loading\n${JSON.stringify(receipt)}\ndone`);
}
