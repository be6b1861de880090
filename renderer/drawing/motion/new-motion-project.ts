// The projects that a person or an agent begins with.

import { MOTION_CONFIG } from '../../../config/contracts/motion/motion-archive.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import lock from '../../../config/motion-3d-lock.json' with { type: 'json' };
import { type DescribedMotionProject, describeMotionProject, prettyJson } from './motion-project.ts';

const SCRIPT_ENTRY = 'src/motion.js';
const PRO_ENTRY = 'src/main.tsx';

/**
 * The angle makes one full turn in 4 seconds, the duration that defaultMotionProject sets, so the
 * last position meets the first. `left` swings between 14% and 68%.
 */
const FIRST_SCRIPT = `// Draws one frame: the time is in seconds.
export default function ({ root }) {
  root.style.position = 'relative';
  root.style.background = '#101827';
  const shape = document.createElement('div');
  Object.assign(shape.style, {
    position: 'absolute',
    width: '18%',
    aspectRatio: '1',
    borderRadius: '35%',
    background: '#8098ff',
  });
  root.append(shape);
  return {
    prepareFrame(time) {
      const angle = (2 * Math.PI * time) / 4;
      shape.style.left = 41 + 27 * Math.sin(angle) + '%';
      shape.style.top = 35 + 8 * Math.cos(angle) + '%';
      shape.style.transform = 'rotate(' + angle + 'rad)';
    },
    dispose() {
      shape.remove();
    },
  };
}
`;

/** What a script is written for: nothing but the page, compositions of components, or a 3D scene of them. */
export type MotionRuntime = 'script' | 'remotion' | 'three';

const LOCK_FILE = 'package-lock.json';
/**
 * Goes into the manifest's delivery. Where a lockfile is named, packMotionProjectArchive looks it
 * up among the files and adds its hash, so `three` must also come with that file.
 */
const DEPENDENCIES: Readonly<Record<MotionRuntime, object>> = {
  script: { required: false },
  remotion: { required: false },
  three: { required: true, lockfile: LOCK_FILE },
};

/** A script of one file, as a project. */
export function createMotionProjectFromScript(
  name: string,
  runtime: MotionRuntime,
  source: string,
  { width, height, fps, duration }: MotionGeometry,
): DescribedMotionProject {
  // Both `remotion` and `three` make a `pro` project, whose entry is a `.tsx` file.
  const projectType = runtime === 'script' ? 'standard' : 'pro';
  const entry = projectType === 'standard' ? SCRIPT_ENTRY : PRO_ENTRY;
  // The entry is written without `work/`, but the file below is stored with it, as
  // describeMotionProject expects.
  const settings = { version: 3, runtimeVersion: 1, projectType, entry, width, height, fps, duration };
  const files = new Map([
    [MOTION_CONFIG, prettyJson(settings)],
    [`work/${entry}`, new TextEncoder().encode(source)],
  ]);
  if (runtime === 'three') {
    // Both files come from the same lock, so their dependencies agree; `private` keeps npm from
    // publishing the package.
    files.set('work/package.json', prettyJson({ ...lock.packages[''], private: true }));
    files.set(`work/${LOCK_FILE}`, prettyJson(lock));
  }
  // The file list may stay empty, since packing fills it in. Describing checks the geometry, so a
  // size out of range throws here.
  return describeMotionProject({
    name,
    manifest: {
      format: 'fabrio-motion-project',
      version: 2,
      projectType,
      files: [],
      delivery: { dependencies: DEPENDENCIES[runtime] },
    },
    files,
  });
}

export const defaultMotionProject = (): DescribedMotionProject =>
  createMotionProjectFromScript('Fabrio动效.vmg', 'script', FIRST_SCRIPT, {
    width: 960,
    height: 540,
    duration: 4,
    fps: 24,
  });
