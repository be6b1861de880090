/*
 * Keeps one drawing's motion project in React state for rendering and in the ref `now` for
 * asynchronous work, which has to see the newest value at once. An effect reads the stored
 * package, or takes a new project where the drawing names none, and then lets unsaved drafts
 * replace it. Edits pass through `change`, which marks them unsaved and has a draft written.
 * `store` packs and saves the project and moves the drafts onto the new asset. `save` reaches it
 * through `work`, which lets one task run at a time; `keep` calls it directly when the editor or
 * the window closes.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { failureOf, renamed } from '../../../config/contracts/failure.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { controlStatePath } from '../../../config/contracts/motion/pro-controls.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { textDraftsOf } from '../../persistence/text-drafts.ts';
import { archivedMotionPackage, PROJECT_ARCHIVE } from './archived-package.ts';
import { motionDesktopOf, withControlsInDocument } from './ask-motion-desktop.ts';
import {
  type DescribedMotionProject,
  motionProjectFault,
  packMotionProjectArchive,
  readMotionProjectFile,
  readStoredMotionProject,
} from './motion-project.ts';
import { defaultMotionProject } from './new-motion-project.ts';
import { type MotionBinding, type MotionPlace, saveMotionProject } from './save-motion-project.ts';
import { createScriptDrafts } from './script-drafts.ts';

interface WorkWords {
  /** Said until it is done. */
  meanwhile?: string;
  /** Said of a failure that has no words of its own. */
  otherwise?: string;
}

export interface MotionProjectState {
  /** Nothing while it is read, or when it can't be. */
  project: DescribedMotionProject | null;
  /** The name of the package that the drawing names and that can't be read. */
  missing: string | null;
  /** In place of a missing package: the one in the file, which may be an archive of the project, or a new script. */
  begin(file?: File): Promise<void>;
  isUnsaved: boolean;
  isBusy: boolean;
  /** It keeps the values of its controls as older packages do. */
  isOlder: boolean;
  problem: Said | null;
  notice: Said | null;
  change(project: DescribedMotionProject): void;
  /** People write on while something is at work: what takes long is put into this one. */
  newest(): DescribedMotionProject;
  /** One thing at a time; what fails is told. */
  work(
    task: (project: DescribedMotionProject, archive: () => Promise<File>) => Promise<Said | null>,
    words?: WorkWords,
  ): Promise<void>;
  save(): Promise<void>;
  /** Stores what was changed, within another task. */
  keep(): Promise<void>;
}

/**
 * Fallback words that are empty: a failure for which `messageFor` then answers '' has no words of
 * its own.
 */
const NO_WORDS = ['', ''] as const;

/** The motion project of a drawing. What was changed is kept when the editor closes, and before the window does. */
export function useMotionProject(place: MotionPlace, stored: MotionBinding | undefined): MotionProjectState {
  const [project, setProject] = useState<DescribedMotionProject | null>(null);
  const [problem, setProblem] = useState<Said | null>(null);
  const [notice, setNotice] = useState<Said | null>(null);
  const [missing, setMissing] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [isUnsaved, setUnsaved] = useState(false);
  // Written before the state is set, because callbacks that run between two renders read it.
  // `archive` is the packed form of exactly this `project`, or undefined.
  const now = useRef({ project, archive: undefined as File | undefined, isUnsaved: false, isBusy: false });
  // The binding of the first render, so that a later value of `stored` doesn't start the reading
  // again.
  const opened = useRef(stored);
  const { projectId, canvasId, nodeId } = place;
  // Made once: it remembers the base asset and whether a write is waiting, and both would be lost
  // if each render made another.
  const [drafts] = useState(() =>
    createScriptDrafts(textDraftsOf(window), `${projectId}/motion:${canvasId}:${nodeId}`, stored?.assetId),
  );

  const change = useCallback(
    (next: DescribedMotionProject) => {
      // The archive goes with the old project; otherwise `packed` would hand out a file without
      // this change.
      Object.assign(now.current, { project: next, archive: undefined, isUnsaved: true });
      setProject(next);
      setUnsaved(true);
      // Asked only after the pause. If a save has finished by then it answers undefined, and no
      // draft is written.
      drafts.keep(() => (now.current.isUnsaved ? now.current.project! : undefined));
    },
    [drafts],
  );

  useEffect(() => {
    const closed = new AbortController();
    const binding = opened.current;
    const reading = binding
      ? readProjectAssetBlob({ projectId, assetKey: binding.assetId }).then((file) =>
          readStoredMotionProject(file, binding.name),
        )
      : Promise.resolve(defaultMotionProject());
    reading.then(
      (read) => {
        // The editor closed or the project changed during the reading, so the result belongs to
        // nobody.
        if (closed.signal.aborted) return;
        now.current.project = read;
        setProject(read);
        const take = (left: DescribedMotionProject) => {
          // Looking for drafts takes a while. Whoever has typed by then keeps that text, and the
          // older draft isn't put over it.
          if (now.current.isUnsaved) return;
          change(left);
          setNotice('已恢复上次没有保存的脚本。');
        };
        // Comes after the project is set, since a draft holds only the changed texts and is
        // written on top of what was read.
        drafts.recover(read, take, closed.signal);
      },
      (error) => {
        if (closed.signal.aborted) return;
        setMissing(binding?.name ?? '');
        const reason = renamed(error, { asset_file_unavailable: 'motion_file_gone' });
        // Without words of its own the failure isn't shown; `missing` alone then tells that the
        // package can't be read.
        setProblem(messageFor(reason, 'zh', NO_WORDS) === '' ? null : reason);
      },
    );
    return () => closed.abort();
  }, [projectId, drafts, change]);

  const begin = useCallback(
    async (file?: File) => {
      setProblem(null);
      try {
        change(file ? await projectIn(file, opened.current) : defaultMotionProject());
        // Cleared only after the change, so a file that can't be read leaves the missing package
        // named.
        setMissing(null);
      } catch (error) {
        setProblem(failureOf(error));
      }
    },
    [change],
  );

  const packed = useCallback(async (): Promise<File> => {
    const { project: packing, archive } = now.current;
    const file = archive ?? (await packMotionProjectArchive(packing!));
    // People may write on during the packing. The file still goes to the caller, who asked for the
    // project as it was, but it is remembered only if that project is still the newest.
    if (now.current.project === packing) now.current.archive = file;
    return file;
  }, []);

  const store = useCallback(
    async (migrates: boolean) => {
      const saving = now.current.project;
      // Moves the control values only where the caller allows it, the project is an older one and
      // `motionProjectFault` finds nothing.
      const isMigrated = migrates && saving !== null && isOlderProject(saving) && !motionProjectFault(saving);
      // An older project without changes is still stored by `save`, because it migrates; `keep`
      // passes over it.
      if (!saving || !(now.current.isUnsaved || isMigrated)) return;
      const place = { projectId, canvasId, nodeId };
      let whole = { project: saving, archive: await packed() };
      if (isMigrated) whole = await withControlsInDocument(saving, whole.archive, motionDesktopOf(place));
      const { assetId } = await saveMotionProject(place, whole.archive, { canSave: () => true });
      // Must come before `change` below: the next draft is then compared with what was just stored
      // and carries the new asset as its base.
      drafts.saved(whole.project, assetId);
      // What was written meanwhile still waits.
      if (now.current.project !== saving) return change(now.current.project!);
      // Project and archive are replaced together, so a later `packed` answers the stored file
      // without packing again.
      Object.assign(now.current, whole, { isUnsaved: false });
      setProject(whole.project);
      setUnsaved(false);
    },
    [projectId, canvasId, nodeId, packed, drafts, change],
  );
  /** The composition isn't asked: the application may be closing. */
  const keep = useCallback(() => store(false), [store]);

  const work = useCallback<MotionProjectState['work']>(
    async (task, { meanwhile = null, otherwise = '' } = {}) => {
      const { project: current } = now.current;
      // Read from the ref, because a second click before the next render would still find the old
      // state. The call is dropped, not queued.
      if (!current || now.current.isBusy) return;
      now.current.isBusy = true;
      setBusy(true);
      setProblem(null);
      setNotice(meanwhile);
      try {
        // The answer takes the place of the words said meanwhile; null removes them.
        setNotice(await task(current, packed));
      } catch (error) {
        setNotice(null);
        setProblem(messageFor(error, 'zh', NO_WORDS) === '' && otherwise ? otherwise : failureOf(error));
      }
      now.current.isBusy = false;
      setBusy(false);
    },
    [packed],
  );
  const save = useCallback(
    () =>
      work(
        async () => {
          // Lets a failure through, so that `work` tells it.
          await store(true);
          return '已保存到当前Fabrio工程。';
        },
        { otherwise: '保存动效工程失败。' },
      ),
    [work, store],
  );

  useEffect(() => {
    const unregister = registerPersistenceParticipant({
      scope: { projectId },
      label: '动效脚本',
      dirty: () => now.current.isUnsaved,
      flush: keep,
    });
    // The participant stays registered until the last save has settled. A window that closes in
    // between still finds the project dirty and can flush it.
    return () => {
      void keep()
        .catch((error) => console.error('[drawing] the motion project was not saved', error))
        .finally(unregister);
    };
  }, [projectId, keep]);

  const isOlder = project !== null && isOlderProject(project);
  // To be called only once a project has been read; before that the ref holds null.
  const newest = () => now.current.project!;
  const shown = { project, missing, isUnsaved, isBusy, isOlder, problem, notice };
  return { ...shown, begin, change, newest, work, save, keep };
}

async function projectIn(file: File, wanted: MotionBinding | undefined): Promise<DescribedMotionProject> {
  // An archive is searched for the package that the drawing names. Without such a name, or with
  // another kind of file, the file itself is read as the project.
  if (!wanted || !file.name.endsWith(PROJECT_ARCHIVE)) return readMotionProjectFile(file, file.name);
  return readStoredMotionProject(await archivedMotionPackage(file, wanted), wanted.name);
}

const isOlderProject = ({ type, files }: DescribedMotionProject): boolean =>
  type === 'pro' && files.has(controlStatePath);
