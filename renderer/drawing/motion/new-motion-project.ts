// The projects that a person or an agent begins with.
import { MOTION_CONFIG } from '../../../config/contracts/motion/motion-archive.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { type DescribedMotionProject, describeMotionProject, prettyJson } from './motion-project.ts';

const SCRIPT_ENTRY = 'src/motion.js';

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

/** A script of one file, as a project. */
export function createMotionProjectFromScript(
  name: string,
  source: string,
  { width, height, fps, duration }: MotionGeometry,
): DescribedMotionProject {
  const settings = { version: 3, runtimeVersion: 1, projectType: 'standard', entry: SCRIPT_ENTRY };
  return describeMotionProject({
    name,
    manifest: {
      format: 'fabrio-motion-project',
      version: 2,
      projectType: 'standard',
      files: [],
      delivery: { dependencies: { required: false } },
    },
    files: new Map([
      [MOTION_CONFIG, prettyJson({ ...settings, width, height, fps, duration })],
      [`work/${SCRIPT_ENTRY}`, new TextEncoder().encode(source)],
    ]),
  });
}

export const defaultMotionProject = (): DescribedMotionProject =>
  createMotionProjectFromScript('Fabrio动效.vmg', FIRST_SCRIPT, {
    width: 960,
    height: 540,
    duration: 4,
    fps: 24,
  });
