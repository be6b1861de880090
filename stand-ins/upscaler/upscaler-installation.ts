// An installation with an enlarger of pictures, and the digests by which it is known.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { copyShippedConfiguration } from '../shipped-configuration.ts';

/**
 * All members concern one temporary root: `env` names it to the application, `starts` and `hold`
 * work through files in the program's folder below it, and `remove` deletes everything at once.
 */
export interface UpscalerInstallation {
  readonly env: NodeJS.ProcessEnv;
  readonly weights: string;
  starts(): number[];
  /** From now on no further frame is enlarged, until it is called with false. */
  hold(isHeld?: boolean): void;
  remove(): void;
}

const NAME = 'realesrgan-ncnn-vulkan';

export function installUpscaler(): UpscalerInstallation {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-upscaler-'));
  const config = copyShippedConfiguration(root);
  const folder = join(root, 'runtimes', NAME);
  mkdirSync(join(folder, 'models'), { recursive: true });
  // Writes a file and returns its record from the same content, so both agree. The size is counted
  // in bytes, not characters, and the digest is upper-case hex.
  const place = (path: string, fileName: string, content: string) => {
    writeFileSync(join(folder, path), content, { mode: 0o755 });
    const sha256 = createHash('sha256').update(content).digest('hex').toUpperCase();
    return { fileName, size: Buffer.byteLength(content), sha256 };
  };
  const program = readFileSync(join(import.meta.dirname, 'upscaler.py'), 'utf8');
  const model = (ending: string) =>
    place(`models/realesrgan-x4plus.${ending}`, `realesrgan-x4plus.${ending}`, `the ${ending}`);
  const superResolution = {
    installationDirectories: [NAME],
    executable: { [process.platform]: place(NAME, NAME, `#!/usr/bin/python3\n${program}`) },
    param: model('param'),
    weights: model('bin'),
  };
  // This replaces the whole file, so `superResolution` is the only tool it names.
  writeFileSync(join(config, 'media-tools.json'), JSON.stringify({ superResolution }));
  const [starts, held] = [join(folder, 'starts'), join(folder, 'hold')];
  return {
    env: { QUILLION_RESOURCE_ROOT: root },
    weights: join(folder, 'models', 'realesrgan-x4plus.bin'),
    // The file holds one number to a line: "12\n15\n" gives [12, 15]. As long as it does not
    // exist, the list is empty.
    starts: () => (existsSync(starts) ? readFileSync(starts, 'utf8').trim().split('\n').map(Number) : []),
    // The mere presence of the empty file is the signal; `force` lets `hold(false)` pass when
    // nothing was held.
    hold: (isHeld = true) => (isHeld ? writeFileSync(held, '') : rmSync(held, { force: true })),
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
