// Scripts that are being written and not saved yet. A project is saved as a whole, and only when its editor closes: until then a
// power cut would take all of it.
import { objectOf, parsedJson, textOf } from '../../../config/contracts/json-values.ts';
import { isMotionTextMember } from '../../../config/contracts/motion/motion-archive.ts';
import { pause } from '../../persistence/pause.ts';
import type { TextDrafts } from '../../persistence/text-drafts.ts';
import { type DescribedMotionProject, motionMemberText, writeMotionProjectText } from './motion-project.ts';

export interface ScriptDrafts {
  /** The project is open here until the signal ends. `take` gets it with what an earlier page has left, once no other has it open. */
  recover(
    project: DescribedMotionProject,
    take: (left: DescribedMotionProject) => void,
    signal: AbortSignal,
  ): void;
  /** Soon, and with what follows closely. */
  keep(unsaved: () => DescribedMotionProject | undefined): void;
  /** With the asset that holds it from now on. */
  saved(project: DescribedMotionProject, assetId: string): void;
}

const KEEP_MS = 500;

/** `assetId` is that of the stored project: what was written on top of another one is no draft of this one. */
export function createScriptDrafts(drafts: TextDrafts, key: string, assetId = ''): ScriptDrafts {
  let base = assetId;
  let stored: DescribedMotionProject | undefined;
  let isWaiting = false;

  async function leftOf(project: DescribedMotionProject): Promise<DescribedMotionProject | undefined> {
    const found = (await drafts.takeOver(key)).find((draft) => draft.base === base);
    const texts = Object.entries(objectOf(parsedJson(found?.text ?? '')));
    return texts.length === 0
      ? undefined
      : texts.reduce((known, [path, text]) => writeMotionProjectText(known, path, textOf(text)), project);
  }

  return Object.freeze<ScriptDrafts>({
    recover(project, take, signal) {
      stored = project;
      const work = async () => {
        const left = await leftOf(project).catch(() => undefined);
        if (signal.aborted) return;
        if (left) take(left);
        await new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }));
      };
      void drafts.own(key, work, signal);
    },
    keep(unsaved) {
      if (isWaiting) return;
      isWaiting = true;
      void pause(KEEP_MS).then(() => {
        isWaiting = false;
        const project = unsaved();
        if (!project) return;
        const changed = [...project.files.keys()].filter(
          (path) => isMotionTextMember(path) && stored?.files.get(path) !== project.files.get(path),
        );
        const texts = Object.fromEntries(changed.map((path) => [path, motionMemberText(project, path)]));
        void drafts.write(key, [{ text: JSON.stringify(texts), base }]);
      });
    },
    saved(project, assetId) {
      stored = project;
      base = assetId;
      void drafts.write(key, []);
    },
  });
}
