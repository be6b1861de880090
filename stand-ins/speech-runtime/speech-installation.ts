// An installation that offers one reviewed speech model: its recipe, the archive of its runtime, and the tool that unpacks it.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type HostedFile, hostedBytes, REVISION } from '../model-host/model-host.ts';
import { copyShippedConfiguration } from '../shipped-configuration.ts';

/**
 * Builds a resource root in a temporary folder: the shipped configuration, an archive with the one
 * program `speaker`, and a Windows folder whose `tar.exe` leads to the system's tar. The files to
 * be hosted are ready at once, but the recipe needs the address of their host. So `offer` is a
 * step of its own, which writes the recipe once that address is known.
 */
const REPOSITORY = 'reviewed/speaker';
const WEIGHT = 'speaker.gguf';
export const RUNTIME_PATH = `/reviewed/runtime/resolve/${REVISION}/runtime.tar.gz`;
export const WEIGHT_PATH = `/${REPOSITORY}/resolve/${REVISION}/${WEIGHT}`;

export interface SpeechInstallation {
  /** What the server is started with. */
  readonly env: NodeJS.ProcessEnv;
  /** For the host of the models. */
  readonly files: Record<string, HostedFile>;
  /** Where the weight comes to stand below a folder of models. */
  readonly packagePath: string;
  /** Offers the model, once it is known where its files come from. */
  offer(origin: string, change?: (recipe: Recipe) => void): void;
  remove(): void;
}

/**
 * Follows from what `recipeOf` answers, so a `change` sees exactly the fields that are written.
 */
type Recipe = ReturnType<typeof recipeOf>;

const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

/** `sha256` is that of the weight. */
export function installSpeech(weight: HostedFile, sha256: string): SpeechInstallation {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-speech-'));
  const config = copyShippedConfiguration(root);
  const unpacked = join(root, 'runtime');
  mkdirSync(unpacked);
  cpSync(join(import.meta.dirname, 'speaker.py'), join(unpacked, 'speaker'));
  execFileSync('tar', ['-czf', join(root, 'runtime.tar.gz'), '-C', unpacked, 'speaker']);
  mkdirSync(join(root, 'windows', 'System32'), { recursive: true });
  // `SystemRoot` in `env` points to the folder above, so a program looked up as `System32/tar.exe`
  // below it is this link.
  symlinkSync('/usr/bin/tar', join(root, 'windows', 'System32', 'tar.exe'));
  // The same bytes are hosted and measured for the recipe, so its size and digest match the
  // download.
  const archive = readFileSync(join(root, 'runtime.tar.gz'));
  const program = readFileSync(join(unpacked, 'speaker'));
  // In `packagePath` the slash of the repository becomes two dashes, `reviewed--speaker`, followed
  // by the revision as a folder.
  return {
    env: { QUILLION_RESOURCE_ROOT: root, SystemRoot: join(root, 'windows') },
    files: {
      [RUNTIME_PATH]: hostedBytes(archive),
      [WEIGHT_PATH]: weight,
      [`/${REPOSITORY}/resolve/${REVISION}/LICENSE`]: hostedBytes(Buffer.from('MIT')),
    },
    packagePath: join(REPOSITORY.replace('/', '--'), REVISION),
    // Each call makes a fresh recipe and replaces the whole list, so changes of an earlier call
    // don't linger.
    offer(origin, change = () => {}) {
      const recipe = recipeOf(origin, { weight, sha256, archive, program });
      change(recipe);
      writeFileSync(join(config, 'reviewed-model-installs.json'), JSON.stringify({ models: [recipe] }));
    },
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}

/**
 * The digest of the weight is taken as given and not computed, so the caller must pass the one
 * that fits. The runtime has two: `sha256` for the archive, and one under `artifacts` for the
 * program inside it.
 */
function recipeOf(
  origin: string,
  {
    weight,
    sha256,
    archive,
    program,
  }: { weight: HostedFile; sha256: string; archive: Buffer; program: Buffer },
) {
  return {
    id: 'speaker',
    label: 'Speaker',
    kind: 'audio',
    aliases: ['clear voice', 'speaker-1.0'],
    repoId: REPOSITORY,
    revision: REVISION,
    filename: WEIGHT,
    upstream: 'https://github.com/some/speaker',
    bytes: weight.size,
    sha256,
    resumable: true,
    license: 'mit',
    notices: ['LICENSE'],
    runtime: {
      id: 'speaker-runtime',
      kind: 'speech-cpp',
      platform: process.platform,
      arch: process.arch,
      url: origin + RUNTIME_PATH,
      filename: 'runtime.tar.gz',
      executable: 'speaker',
      bytes: archive.length,
      sha256: digest(archive),
      artifacts: { speaker: digest(program) },
    },
  };
}
