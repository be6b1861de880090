// Draws a panorama from its middle, whenever something has changed.
import {
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Scene,
  SphereGeometry,
  SRGBColorSpace,
  Texture,
} from 'three';
import { createRenderer, disposeRenderer } from '../models/model-renderer.ts';
import { type PanoramaView, panoramaDirection, panoramaFieldOfView } from './panorama-view.ts';

export interface PanoramaViewerOptions {
  picture: HTMLImageElement;
  /** Takes the drawing in, and says how large it is. */
  viewport: HTMLElement;
  label: string;
  zoom: number;
  /**
   * Called after every frame that was drawn, so it has to bear being called many times.
   */
  onDrawn(): void;
  onFailure(): void;
}

export type PanoramaViewer = ReturnType<typeof createPanoramaViewer>;

const RADIUS = 10;
const MAX_PIXEL_RATIO = 1.5;

export function createPanoramaViewer(options: PanoramaViewerOptions) {
  const { picture, viewport, label, onDrawn, onFailure } = options;
  const renderer = createRenderer(MAX_PIXEL_RATIO);
  const texture = new Texture(picture);
  texture.colorSpace = SRGBColorSpace;
  // A texture made by hand is uploaded only once this is set, so the picture must have loaded by
  // now.
  texture.needsUpdate = true;
  // Mirrored, so that its inside faces whoever stands in it.
  const sphere = new SphereGeometry(RADIUS, 48, 32).scale(-1, 1, 1);
  const material = new MeshBasicMaterial({ map: texture, toneMapped: false });
  const scene = new Scene().add(new Mesh(sphere, material));
  // The far plane at 20 lies well behind the sphere's wall at 10. The aspect of 1 holds only until
  // resize() below sets the real one.
  const camera = new PerspectiveCamera(panoramaFieldOfView(options.zoom), 1, 0.1, 2 * RADIUS);
  renderer.domElement.setAttribute('aria-label', label);
  viewport.append(renderer.domElement);
  let view: PanoramaView = { yaw: 0, pitch: 0 };
  let frame = 0;

  function draw(): void {
    // Cleared before drawing, so that onDrawn or onFailure can ask for another frame.
    frame = 0;
    try {
      camera.lookAt(...panoramaDirection(view.yaw, view.pitch));
      renderer.render(scene, camera);
    } catch (error) {
      console.error('[panorama] not drawn', error);
      onFailure();
      return;
    }
    const [yaw, pitch, fov] = [view.yaw, view.pitch, camera.fov].map(String);
    Object.assign(viewport.dataset, { yaw, pitch, fov });
    onDrawn();
  }

  function requestDraw(): void {
    // Several changes before the next frame share one drawing: a frame already asked for has an id
    // other than 0, and no second is requested.
    frame ||= requestAnimationFrame(draw);
  }

  function resize(): void {
    // At least 1, since a hidden viewport measures 0 and the aspect would become NaN or infinite.
    const width = Math.max(1, viewport.clientWidth);
    const height = Math.max(1, viewport.clientHeight);
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    // A new size empties the canvas, hence the draw requested after it.
    renderer.setSize(width, height);
    requestDraw();
  }

  resize();
  const observer = new ResizeObserver(resize);
  observer.observe(viewport);

  return Object.freeze({
    view: () => view,
    look(next: PanoramaView): void {
      view = next;
      requestDraw();
    },
    setZoom(zoom: number): void {
      camera.fov = panoramaFieldOfView(zoom);
      camera.updateProjectionMatrix();
      requestDraw();
    },
    dispose(): void {
      // A drawing still waiting must not run on resources that are released below.
      cancelAnimationFrame(frame);
      observer.disconnect();
      sphere.dispose();
      material.dispose();
      texture.dispose();
      disposeRenderer(renderer);
    },
  });
}
