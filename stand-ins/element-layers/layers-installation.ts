// An installation and its ComfyUI in one folder, with the models that cut pictures out and take them apart. Small ones stand in
// their place, which go by colours.
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ModelProductConfiguration } from '../../config/contracts/models/model-product.ts';
import { type HostedFile, hostedBytes, REVISION } from '../model-host/model-host.ts';
import { placePython } from '../python/python-with-packages.ts';
import { copyShippedConfiguration } from '../shipped-configuration.ts';

const PACKAGES = ['torch.py', 'torchvision', 'transformers'].map((name) =>
  join(import.meta.dirname, '../python/packages', name),
);
const WORKERS = join(import.meta.dirname, '../../workers/image-processing');
/**
 * Hashes the text as UTF-8, which is also how it is written to disk, so the sum fits the file.
 */
const sha256 = (content: string) => createHash('sha256').update(content).digest('hex');

/** Without its models they can be fetched: `hosted` is for the host of models. */
export function installElementLayers({ hasModels = true } = {}) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-layers-'));
  placePython(join(root, 'python_embeded', 'python.exe'), ...PACKAGES);
  const workerRoot = join(root, 'workers');
  cpSync(WORKERS, join(workerRoot, 'image-processing'), { recursive: true });
  // Copied after the whole folder, so that it takes the place of a worker with the same name.
  cpSync(join(import.meta.dirname, 'see_through.py'), join(workerRoot, 'image-processing/see_through.py'));

  const table = join(copyShippedConfiguration(root), 'model-products/picture-tools.json');
  const shipped = JSON.parse(readFileSync(table, 'utf8')) as ModelProductConfiguration;
  const files: Record<string, HostedFile> = {};
  const repositories: object[] = [];
  // The id of an artifact is the content of all its files. Models therefore differ from each
  // other, while one hash, that of the id, fits the weights and every processor file of a model.
  const artifacts = shipped.artifacts.map((artifact) => {
    const { id } = artifact;
    const { relativePath, source } = artifact.files[0]!;
    // An execution profile with the artifact's own id must exist, or reading its configuration
    // throws.
    const profile = shipped.executionProfiles.find((each) => each.id === id) as unknown as {
      adapterConfiguration: { processorFiles: { name: string }[] };
    };
    const names = profile.adapterConfiguration.processorFiles.map(({ name }) => name);
    const folder = join(root, 'ComfyUI', 'models', dirname(relativePath!));
    mkdirSync(folder, { recursive: true });
    // The weights get this fixed name in the folder taken from `relativePath`, so the path
    // declared there has to end in it for the file to be found.
    for (const name of ['model.safetensors', ...names]) {
      // Without models the folder is still made but stays empty, while the entries for the host
      // are filled in either case.
      if (hasModels) writeFileSync(join(folder, name), id);
      // Keyed by the path of the download address, the form in which `startModelHost` looks files
      // up.
      files[`/${source!.repoId}/resolve/${REVISION}/${name}`] = hostedBytes(Buffer.from(id));
    }
    // Maps each processor file to its hash. The weights are missing here, as their hash stands in
    // the artifact.
    const receipt = Object.fromEntries(names.map((name) => [name, sha256(id)]));
    if (hasModels) writeFileSync(join(folder, 'fetched-files.json'), JSON.stringify(receipt));
    const siblings = names.map((rfilename) => ({ rfilename }));
    repositories.push({ id: source!.repoId, sha: REVISION, siblings });
    // Only the first file is kept, and its hash becomes that of the small content; the shipped one
    // would not fit these bytes.
    return { ...artifact, files: [{ relativePath, sha256: sha256(id), source }] };
  });
  // One object serves both the table on disk and the registry's answer, so the two agree on
  // artifacts and hashes.
  const fragment = { ...shipped, artifacts };
  writeFileSync(table, JSON.stringify(fragment));
  return {
    managedRoot: root,
    workerRoot,
    // As ComfyUI's own Python does, which finds no module beside a program.
    env: { QUILLION_RESOURCE_ROOT: root, QUILLION_COMFY_ROOT: root, PYTHONSAFEPATH: '1' },
    hosted: [files, repositories] as const,
    /** As the registry answers it. */
    registry: { status: 'valid', configuration: { ...fragment, loras: [], aliases: [] } },
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
