// What Fabrio's own tools lack: the enlarger of films, and the model that fills holes in pictures. Their addresses and
// digests stand in `media-tools.json`; what comes lies beside the projects, and outlasts an update.
import { chmod, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { unzipSync } from 'fflate';
import type { License } from '../../../config/contracts/downloads/download-offer.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ModelFileSource } from '../../../config/contracts/models/model-product.ts';
import { read } from '../../../config/contracts/schema.ts';
import { stampOf } from '../../files/path-facts.ts';
import { createPythonFinder, type PythonModule } from '../../media/runtimes/find-python.ts';
import { ELEMENT_LAYER_MODULES, OBJECT_MATTE_MODULES } from '../../media/runtimes/images/model-worker.ts';
import { REPAIR_CATEGORY, variantsOf } from '../../media/runtimes/images/repair-model.ts';
import { ENGINE, findUpscaler, readPinnedRelease } from '../../media/runtimes/upscaler/upscaler-files.ts';
import { LISTENING_CATEGORY, LISTENING_MODULES } from '../../media/runtimes/whisper-subtitles.ts';
import type { WorkerFolders } from '../../media/runtimes/worker-folders.ts';
import { mediaToolsSection } from '../../processes/media-binaries.ts';
import type { DownloadPlan, DownloadSource, DownloadStep } from './downloads.ts';
import { hostedStep } from './hosted-step.ts';
import { pageReaderPlan } from './page-reader.ts';
import { type PictureModelFolders, productModelsPlan, subjectModelPlan } from './picture-models.ts';
import { PINNED, pinnedStep } from './pinned-step.ts';
import { missingModelPython, modelPythonPlan, pythonPlan } from './python-files.ts';
import { type SpeechModelFolders, speechModelPlan } from './speech-models.ts';

export interface ToolFolders
  extends PictureModelFolders,
    SpeechModelFolders,
    Omit<WorkerFolders, 'toolRoot'> {
  /** What has come may be what a model was waiting for. */
  onArrived?(): unknown;
}

/**
 * Turns a name into a plan of what is still to be fetched. Nothing is looked up here: each plan is
 * a function, so the settings and the disk are read anew whenever a plan is asked for.
 */
export function createToolFileSource(folders: ToolFolders): DownloadSource {
  const { configRoot, toolRoot } = folders;
  const findPython = createPythonFinder(folders);
  // These functions use `burnedSubtitles`, which is declared further down. That works because none
  // of them runs before this function has returned.
  const plans: Readonly<Record<string, () => DownloadPlan | undefined | Promise<DownloadPlan | undefined>>> =
    {
      python: () => pythonPlan({ configRoot, toolRoot }),
      'model-python': () => modelPythonPlan(folders),
      'page-reader': () => pageReaderPlan(toolRoot, findPython),
      'subject-model': () => subjectModelPlan(folders),
      'object-matte': () =>
        withPython(productModelsPlan('object-alpha-matte', folders), OBJECT_MATTE_MODULES),
      'element-layers': () =>
        withPython(productModelsPlan('image-element-layers', folders), ELEMENT_LAYER_MODULES),
      speech: () => speechModelPlan('voices', folders, findPython),
      'voice-imitation': () => speechModelPlan('imitation', folders, findPython),
      // The archive is chosen by platform. Without a readable entry for it, or without a pinned
      // release, there is no plan at all; with a whole program in place there is a plan with no
      // steps.
      async upscaler() {
        const section = mediaToolsSection('superResolution', configRoot);
        const archive = read(PINNED, objectOf(section.archive)[process.platform]);
        const release = readPinnedRelease(configRoot);
        if (!archive || !release) return undefined;
        const folder = join(toolRoot, ENGINE);
        const license = section.license as License | undefined;
        const step = pinnedStep({ ...archive, ...(license && { license }) }, folder, (packed) =>
          unpackProgram(packed, folder, release.executable.fileName),
        );
        // A search that fails counts as not whole, so the program is offered again instead of the
        // plan failing.
        const isWhole = await findUpscaler(folder, release, {}).then(Boolean, () => false);
        return { label: '视频放大', folder, steps: isWhole ? [] : [step] };
      },
      'picture-repair': async () => modelsPlan('图片修补模型', REPAIR_CATEGORY, [await repairModel()]),
      'subtitle-removal': async () =>
        modelsPlan('视频修补模型', REPAIR_CATEGORY, [burnedSubtitles().detector, await repairModel()]),
      'speech-recognition': () =>
        withPython(
          modelsPlan('语音识别模型', LISTENING_CATEGORY, [mediaToolsSection('subtitles', configRoot).model]),
          LISTENING_MODULES,
        ),
    };
  const burnedSubtitles = () => mediaToolsSection('burnedSubtitles', configRoot);

  // Puts the missing Python modules ahead of the models. If the models can't be planned the answer
  // stays undefined, and no Python is looked for.
  async function withPython(
    models: Promise<DownloadPlan | undefined>,
    modules: readonly PythonModule[],
  ): Promise<DownloadPlan | undefined> {
    const plan = await models;
    return (
      plan && { ...plan, steps: [...(await missingModelPython(folders, findPython, modules)), ...plan.steps] }
    );
  }

  /** Whoever has PyTorch needs no other library for it. */
  async function repairModel(): Promise<JsonObject> {
    // With a single variant declared there is nothing to choose, and Python isn't asked. With two,
    // the first is taken only if a Python with torch, PIL and numpy is found.
    const [first, otherwise] = variantsOf(burnedSubtitles().repair);
    const hasTorch = !otherwise || (await findPython({ modules: ['torch', 'PIL', 'numpy'] }));
    return hasTorch ? first! : otherwise;
  }

  /** As `media-tools.json` declares them. */
  async function modelsPlan(
    label: string,
    category: string,
    declared: readonly unknown[],
  ): Promise<DownloadPlan | undefined> {
    const folder = join(toolRoot, 'models', category);
    // Each answer is one of three: a step to fetch, a file name for what is already there, or
    // undefined for what can't be fetched.
    const steps = await Promise.all(declared.map((each) => modelStep(each, folder)));
    // One model that can't be fetched voids the whole plan, since the others would be of no use
    // without it. Names are dropped next: a name and a step leave one step, two names leave none.
    if (steps.includes(undefined)) return undefined;
    return { label, folder, steps: steps.filter((step) => typeof step === 'object') };
  }

  return {
    ...(folders.onArrived && { onArrived: folders.onArrived }),
    // The own-property check keeps names such as `toString` from reaching a function that every
    // object inherits; they give undefined like any unknown name.
    plan: async (name) => (Object.hasOwn(plans, name) ? plans[name]!() : undefined),
  };
}

/** Nothing for one that can't be fetched, and its name for one that is there. */
async function modelStep(declared: unknown, folder: string): Promise<DownloadStep | string | undefined> {
  const { fileName, source } = objectOf(declared);
  // The name must be a bare file name, so that the model lands directly in its folder: `a/b.onnx`
  // has the basename `b.onnx` and is refused.
  if (typeof fileName !== 'string' || basename(fileName) !== fileName) return undefined;
  const place = join(folder, fileName);
  // The declaration is spread last, so its own url replaces the default. One without a url can
  // still be read for its digest and size, and goes on to the hosted source below.
  const file = read(PINNED, { url: '', ...objectOf(declared) });
  const found = stampOf(place)?.[0];
  // With a declared size of 100, a file of 90 is fetched again. Without a declared size, `found`
  // is compared with itself, so being there is enough.
  if (file && found !== undefined && found === (file.size ?? found)) return fileName;
  if (file?.url) {
    return pinnedStep(file, folder, async (fetched) => {
      // The folder may not exist before the first model comes, and the rename needs it. A file of
      // another size at that place is replaced.
      await mkdir(folder, { recursive: true });
      await rename(fetched, place);
    });
  }
  if (!file || !isObject(source)) return undefined;
  // The size goes into the pin only when it is declared, so the key is absent rather than
  // undefined.
  const pin = { sha256: file.sha256, ...(file.size !== undefined && { bytes: file.size }) };
  const hosted = source as unknown as ModelFileSource;
  return hostedStep({ name: fileName, destination: place, source: hosted, pin });
}

/** The program, what it links to and its models; the samples of an archive stay out. */
async function unpackProgram(archive: string, folder: string, program: string): Promise<void> {
  // Folder entries carry no content and are skipped; the folders are made below as files need
  // them. A path with a `..` segment could be written outside the new folder, so it is left out
  // too.
  const entries = unzipSync(await readFile(archive), {
    filter: ({ name }) => !name.endsWith('/') && !name.split('/').includes('..'),
  });
  const found = Object.keys(entries).find((name) => basename(name) === program);
  if (!found) throw failure('MODEL_SOURCE_HASH_MISMATCH');
  // The program may lie in a folder of the archive. For `pkg/run.exe` and the program `run.exe`,
  // the last 7 characters are cut off and `pkg/` remains; at the top of the archive nothing
  // remains.
  const top = found.slice(0, -program.length);
  // Everything is written beside the real folder first, so that a failure while unpacking leaves
  // the earlier program as it was. Remains of a broken attempt are cleared before.
  const next = `${folder}.next`;
  await rm(next, { recursive: true, force: true });
  for (const [name, content] of Object.entries(entries)) {
    // Paths are taken relative to the program: with `pkg/` as top, `pkg/models/x.bin` becomes
    // `models/x.bin` and stays, while `pkg/sample.jpg` is dropped. Entries outside that folder get
    // an empty place and are dropped as well.
    const place = name.startsWith(top) ? name.slice(top.length) : '';
    const isNeeded = place === program || place.startsWith('models/') || /^[^/]+\.dll$/i.test(place);
    if (!isNeeded) continue;
    const file = join(next, ...place.split('/'));
    await mkdir(dirname(file), { recursive: true });
    // Flushed to the disk before the folder gets its final name, so that the name doesn't stand
    // for files whose content is still on its way.
    await writeFile(file, content, { flush: true });
  }
  // A freshly written file can't be run on systems that have an execute bit.
  await chmod(join(next, program), 0o755);
  // A folder can't be renamed onto one that has content, so the old one goes first, and only once
  // the new one is complete.
  await rm(folder, { recursive: true, force: true });
  await rename(next, folder);
}
