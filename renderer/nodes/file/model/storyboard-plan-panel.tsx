/*
 * Lets the user set the shots for photographing a 3D model and then opens the preview. The layout
 * controls, the heading slider and the shot fields all write to one draft of the node's
 * storyboardSettings, and each gets the same current value back. The footer button passes that
 * value to openModelStoryboard, which either sends the plan to the desktop or gives it to keep for
 * this node. The panel closes on success, and a failure is shown inside it.
 */
import { type RefObject, useState } from 'react';
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import { equalJson, isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { USUAL_RATIOS } from '../../../../config/contracts/values/aspect-ratio.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { useNodeDraft } from '../../frame/use-node-draft.ts';
import { StoryboardLayoutControls } from '../../image/fields/storyboard-layout-controls.tsx';
import { shownRatio } from '../../image/fields/storyboard-ratios.ts';
import { StoryboardShotFields } from '../../image/fields/storyboard-shot-fields.tsx';
import { ToolPanel } from '../../toolbar/tool-panel.tsx';
import { openModelStoryboard } from './open-model-storyboard.ts';

export interface StoryboardPlanPanelProps {
  node: ProjectedNode;
  /** The toolbar. */
  anchor: RefObject<HTMLElement | null>;
  onClose: () => void;
}

/** From which sides a 3D model is photographed, cell by cell. */
export function StoryboardPlanPanel({ node, anchor, onClose }: StoryboardPlanPanelProps) {
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const { update } = useNodeEdits(node.id);
  const [failure, setFailure] = useState<Failure | null>(null);
  // The stored settings start as an empty object when the node has none. Equality is judged by
  // equalJson, because the controls build a new object for each change and identity would say
  // nothing.
  const plan = useNodeDraft<JsonObject>({
    projectId,
    stored: dataOf(node).storyboardSettings ?? {},
    // Only storyboardSettings is passed to update, so this edit names no other field of the node.
    save: (storyboardSettings) => update({ storyboardSettings }),
    label: '分镜计划',
    isSame: equalJson,
  });
  const settings = plan.value;
  // May be missing or not a number in stored data; the slider then shows 0, but nothing is written
  // until it is moved.
  const heading = settings.storyboardFrontHeadingDegrees;
  // Receives the completed plan, not the settings as typed. The write must come before the commit,
  // or the commit would not cover this plan. It isn't called when the backend takes the plan.
  const keep = (next: JsonObject) => {
    plan.write(next);
    plan.commit();
  };
  // An old failure is cleared first, so that a second try doesn't show it while waiting. onClose
  // comes after the await: if the model isn't saved yet, the error skips it and the panel stays
  // open with the reason.
  const open = async () => {
    setFailure(null);
    try {
      await openModelStoryboard({ projectId, canvasId }, node, settings, keep);
      onClose();
    } catch (error) {
      setFailure(failureOf(error));
    }
  };
  return (
    <ToolPanel
      anchor={anchor}
      title="分镜计划"
      owner="file"
      actionId="canvas.model-node.storyboard-panel"
      onClose={onClose}
      footer={
        <Button look="primary" actionId="canvas.model-node.storyboard-preview" onClick={() => void open()}>
          {t('预览分镜')}
        </Button>
      }
    >
      <StoryboardLayoutControls
        settings={settings}
        presets={USUAL_RATIOS}
        ratio={shownRatio(settings)}
        disabled={false}
        onChange={plan.write}
      />
      <CanvasParameterSlider
        inline
        editableValue
        valueActionId="canvas.model-node.storyboard-front"
        label="正面基准"
        min={-180}
        max={180}
        value={isFiniteNumber(heading) ? heading : 0}
        formatValue={(degrees) => `${degrees}°`}
        onChange={(degrees) => plan.write({ ...settings, storyboardFrontHeadingDegrees: degrees })}
      />
      <StoryboardShotFields settings={settings} disabled={false} onChange={plan.write} />
      {failure && <p role="alert">{t(failure)}</p>}
    </ToolPanel>
  );
}
