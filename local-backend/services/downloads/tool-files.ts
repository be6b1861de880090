// What Fabrio's own tools lack: the enlarger of films, and the model that fills holes in pictures. Their addresses and
// digests stand in `media-tools.json`; what comes lies beside the projects, and outlasts an update.
import { chmod, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { unzipSync } from 'fflate';
import type { License } from '../../../config/contracts/downloads/download-offer.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { read } from '../../../config/contracts/schema.ts';
import { stampOf } from '../../files/path-facts.ts';
import { REPAIR_CATEGORY } from '../../media/runtimes/images/repair-model.ts';
import { ENGINE, findUpscaler, readPinnedRelease } from '../../media/runtimes/upscaler/upscaler-files.ts';
import { LISTENING_CATEGORY } from '../../media/runtimes/whisper-subtitles.ts';
import { mediaToolsSection } from '../../processes/media-binaries.ts';
import type { DownloadPlan, DownloadSource } from './downloads.ts';
import { type PictureModelFolders, productModelsPlan, subjectModelPlan } from './picture-models.ts';
import { PINNED, pinnedStep } from './pinned-step.ts';
import { pythonPlan } from './python-files.ts';

export interface ToolFolders extends PictureModelFolders {
  readonly configRoot: string;
}

export function createToolFileSource(folders: ToolFolders): DownloadSource {
  const { configRoot, toolRoot } = folders;
  const plans: Readonly<Record<string, () => DownloadPlan | undefined | Promise<DownloadPlan | undefined>>> =
    {
      python: () => pythonPlan({ configRoot, toolRoot }),
      'subject-model': () => subjectModelPlan(folders),
      'object-matte': () => productModelsPlan('object-alpha-matte', folders),
      'element-layers': () => productModelsPlan('image-element-layers', folders),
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
        const isWhole = await findUpscaler(folder, release, {}).then(Boolean, () => false);
        return { label: '视频放大', folder, steps: isWhole ? [] : [step] };
      },
      'picture-repair': () =>
        modelPlan('图片修补模型', REPAIR_CATEGORY, mediaToolsSection('burnedSubtitles', configRoot).repair),
      'speech-recognition': () =>
        modelPlan('语音识别模型', LISTENING_CATEGORY, mediaToolsSection('subtitles', configRoot).model),
    };

  /** One file, as `media-tools.json` declares it. */
  function modelPlan(label: string, category: string, declared: unknown): DownloadPlan | undefined {
    const file = read(PINNED, declared);
    const { fileName } = objectOf(declared);
    if (!file || typeof fileName !== 'string' || basename(fileName) !== fileName) return undefined;
    const folder = join(folders.toolRoot, 'models', category);
    const place = join(folder, fileName);
    const step = pinnedStep(file, folder, async (fetched) => {
      await mkdir(folder, { recursive: true });
      await rename(fetched, place);
    });
    const found = stampOf(place)?.[0];
    const isThere = found !== undefined && found === (file.size ?? found);
    return { label, folder, steps: isThere ? [] : [step] };
  }

  return {
    plan: async (name) => (Object.hasOwn(plans, name) ? plans[name]!() : undefined),
  };
}

/** The program, what it links to and its models; the samples of an archive stay out. */
async function unpackProgram(archive: string, folder: string, program: string): Promise<void> {
  const entries = unzipSync(await readFile(archive), {
    filter: ({ name }) => !name.endsWith('/') && !name.split('/').includes('..'),
  });
  const found = Object.keys(entries).find((name) => basename(name) === program);
  if (!found) throw failure('MODEL_SOURCE_HASH_MISMATCH');
  const top = found.slice(0, -program.length);
  const next = `${folder}.next`;
  await rm(next, { recursive: true, force: true });
  for (const [name, content] of Object.entries(entries)) {
    const place = name.startsWith(top) ? name.slice(top.length) : '';
    const isNeeded = place === program || place.startsWith('models/') || /^[^/]+\.dll$/i.test(place);
    if (!isNeeded) continue;
    const file = join(next, ...place.split('/'));
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, content, { flush: true });
  }
  await chmod(join(next, program), 0o755);
  await rm(folder, { recursive: true, force: true });
  await rename(next, folder);
}
