// The paper of a drawing as something that a canvas can take over in one call.
import { type DrawingScene, drawingPaperPixels } from '../../../config/contracts/drawingAnimation.ts';

interface Paper {
  /** What its grain depends on. */
  key: string;
  sheet: OffscreenCanvas;
}

const papers = new WeakMap<DrawingScene, Paper>();
/** A gesture makes a scene for every move; all of them lie on the same paper. */
let latest: WeakRef<Paper> | undefined;

export function scenePaper(scene: DrawingScene): OffscreenCanvas {
  const known = papers.get(scene);
  if (known) return known.sheet;
  const key = `${scene.width} ${scene.height} ${scene.background}`;
  const before = latest?.deref();
  const paper = before?.key === key ? before : { key, sheet: drawPaper(scene) };
  papers.set(scene, paper);
  latest = new WeakRef(paper);
  return paper.sheet;
}

function drawPaper(scene: DrawingScene): OffscreenCanvas {
  const { width, height } = scene;
  const grain = drawingPaperPixels(scene)!;
  const image = new ImageData(width, height);
  for (let from = 0, to = 0; from < grain.length; from += 3, to += 4) {
    image.data[to] = grain[from]!;
    image.data[to + 1] = grain[from + 1]!;
    image.data[to + 2] = grain[from + 2]!;
    image.data[to + 3] = 255;
  }
  const sheet = new OffscreenCanvas(width, height);
  sheet.getContext('2d')!.putImageData(image, 0, 0);
  return sheet;
}
