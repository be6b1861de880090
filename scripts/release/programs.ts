// The programs of a release: a Node that runs one script by itself, under the name, version and look of the application.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';
import { build } from 'vite';
import { RELEASE_CONTRACT } from '../../config/contracts/release/release-contract.ts';
import { parseVersion } from '../../config/contracts/release/release-version.ts';
import { run } from './packages.ts';

const { productName, publisher } = RELEASE_CONTRACT;
/** Of a program with windows: the system opens no console for it. */
const WINDOWS_GUI = 2;
const ENGLISH = { lang: 1033, codepage: 1200 };

/** One file that needs nothing but Node. */
export async function bundleScript(root: string, entry: string, target: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-script-'));
  try {
    await build({
      root,
      configFile: false,
      logLevel: 'warn',
      publicDir: false,
      ssr: { noExternal: true },
      build: {
        ssr: join(root, entry),
        target: 'esnext',
        minify: false,
        outDir: folder,
        emptyOutDir: false,
        rolldownOptions: { output: { entryFileNames: 'script.mjs', codeSplitting: false } },
      },
    });
    writeFileSync(target, readFileSync(join(folder, 'script.mjs')));
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/**
 * Bundles the entry, puts a copy of the Node binary beside it, and lets the running Node join both
 * into `target`. `node` is the path of the binary that the program will consist of, which may be
 * for another system than this one.
 */
export async function buildProgram(
  root: string,
  { entry, node, version, target }: { entry: string; node: string; version: string; target: string },
): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-program-'));
  try {
    const [main, executable, config] = ['main.mjs', 'node.bin', 'sea.json'].map((name) => join(folder, name));
    await bundleScript(root, entry, main!);
    // The name of the target alone decides whether the binary gets a Windows identity.
    const isWindows = target.endsWith('.exe');
    const icon = join(root, 'renderer/public/favicon.png');
    writeFileSync(
      executable!,
      isWindows ? withIdentity(readFileSync(node), version, icon) : readFileSync(node),
      {
        mode: 0o755,
      },
    );
    const options = {
      main,
      mainFormat: 'module',
      executable,
      output: target,
      disableExperimentalSEAWarning: true,
    };
    writeFileSync(config!, JSON.stringify(options));
    // `run` waits for the end, so the folder is still there while its files are read.
    run(process.execPath, ['--build-sea', config!]);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** What Windows shows of the program, and what an update compares. */
function withIdentity(node: Buffer, version: string, icon: string): Buffer {
  // A signed binary is refused without this option. Its signature would not survive the changes
  // below anyway.
  const executable = NtExecutable.from(node, { ignoreCert: true });
  executable.newHeader.optionalHeader.subsystem = WINDOWS_GUI;
  const resources = NtExecutableResource.from(executable);
  const [info] = Resource.VersionInfo.fromEntries(resources.entries);
  if (!info) throw new Error('The program has no place for its version.');
  const [major, minor, patch] = parseVersion(version).numbers;
  info.setFileVersion(major, minor, patch, 0, ENGLISH.lang);
  info.setProductVersion(major, minor, patch, 0, ENGLISH.lang);
  info.setStringValues(ENGLISH, {
    ProductName: productName,
    FileDescription: productName,
    CompanyName: publisher,
    LegalCopyright: publisher,
    InternalName: productName,
    OriginalFilename: `${productName}.exe`,
    ProductVersion: version,
    FileVersion: version,
  });
  // The changes reach the program in steps: into the entries here, from them into the executable,
  // and then into the generated bytes.
  info.outputToResourceEntries(resources.entries);
  const groups = Resource.IconGroupEntry.fromEntries(resources.entries);
  const picture = readFileSync(icon);
  // In a PNG the width stands at byte 16, after the signature of 8 bytes and the length and type
  // of the first chunk. It serves as the height too, so the picture has to be square.
  const size = picture.readUInt32BE(16);
  const item = new Data.RawIconItem(bufferOf(picture), size, size, 32);
  // Each icon group that the binary brings gets this one picture, under its old id and language.
  for (const { id, lang } of groups) {
    Resource.IconGroupEntry.replaceIconsForResource(resources.entries, id, lang, [item]);
  }
  resources.outputResource(executable);
  return Buffer.from(executable.generate());
}

/**
 * A small Buffer may be a view into a larger shared pool, so its own `buffer` could hold foreign
 * bytes. The copy has exactly its length.
 */
const bufferOf = (bytes: Buffer): ArrayBuffer => Uint8Array.from(bytes).buffer;
