/*
 * Renders fields for the parts of a motion scene that its parameter file opens to change: listed
 * text layers, the colour of one component layer, and the duration. It keeps no state of its own;
 * each edit computes a scene from the current one and hands it to onChange, and the owner must
 * pass that back as scene for the fields to show it.
 */
import {
  type LayerPatch,
  type MotionParameterFile,
  rescaleMotionSceneDuration,
  updateExistingMotionSceneLayer,
} from '../../../../../config/contracts/drawing/motion-parameter-file.ts';
import { DRAWING_SCENE_LIMITS, type DrawingScene } from '../../../../../config/contracts/drawingAnimation.ts';
import { TextField } from '../../../../ui/controls/field.tsx';
import { ColourField } from '../../../../ui/controls/inline-fields.tsx';
import { CanvasParameterSlider } from '../../../../ui/controls/parameter-slider.tsx';

export interface MotionSceneEditorProps {
  file: MotionParameterFile;
  scene: DrawingScene;
  onChange(scene: DrawingScene): void;
}

/** The texts of a style, its shape and its length. */
export function MotionSceneEditor({ file, scene, onChange }: MotionSceneEditorProps) {
  const layerOf = (wanted: string) => scene.layers.find(({ id }) => id === wanted);
  // Patches go to a layer by its id, so a field needs only the property it changes.
  const change = (layerId: string, patch: LayerPatch) =>
    onChange(updateExistingMotionSceneLayer(scene, layerId, patch));
  // Undefined when the scene has no layer of that id; the colour field is then left out.
  const component = layerOf(file.componentLayerId);
  // The lower limit is rounded up for the slider, so 0.5 would become 1.
  const [shortest, longest] = DRAWING_SCENE_LIMITS.duration;
  return (
    <div className="catalog-form">
      {file.textLayerIds.map((id) => {
        // An id that is missing from the scene or names a layer of another type gets no field.
        const layer = layerOf(id);
        return (
          layer?.type === 'text' && (
            <TextField
              key={id}
              label={layer.name || '文字'}
              value={layer.text}
              maxLength={500}
              actionId={`motion.text-${id}`}
              onValueChange={(text) => change(id, { text })}
            />
          )
        );
      })}
      {component && (
        <ColourField
          label="颜色"
          value={component.color}
          onInput={(color) => change(component.id, { color })}
        />
      )}
      <CanvasParameterSlider
        label="时长（秒）"
        value={scene.duration}
        min={Math.ceil(shortest)}
        max={longest}
        onChange={(duration) => onChange(rescaleMotionSceneDuration(scene, duration))}
      />
    </div>
  );
}
