/*
 * Draws the form for a model product and turns each edit into a patch for onUpdate. The selection
 * gives the mode, and the mode together with the product decides which controls are shown and
 * whether a ratio can be chosen. The patch has to come back as new props before the form shows it,
 * since the one state kept here is whether the further settings are open. Problems in preparing
 * the product are worked out on each render and handed to the panel at the top.
 */
import { useState } from 'react';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAmong, USUAL_RATIOS } from '../../../config/contracts/values/aspect-ratio.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import {
  productParameterValues,
  withParameter,
  withRatio,
} from '../../media-actions/products/product-parameters.ts';
import { modelProductPreparationProblems } from '../../media-actions/products/product-readiness.ts';
import { chosenModePatch, productMode } from '../../media-actions/products/product-selection.ts';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { AspectRatioChoices } from './aspect-ratio-choices.tsx';
import { LoraIndexPanel } from './lora-index-panel.tsx';
import { LoraRows } from './lora-rows.tsx';
import { ModelProductControlFields } from './model-product-control-fields.tsx';
import { ModelProductPreparationPanel } from './model-product-preparation-panel.tsx';
import { generatingModes, productControls, takesRatio } from './product-controls.ts';
import './composer.css';

export interface ProductSettingsProps {
  product: NodeModelProduct;
  /**
   * Comes ready made from the caller. Patches are built on top of it, so it has to belong to the
   * product passed beside it.
   */
  selection: ModelProductSelection;
  data: NodeData;
  disabled: boolean;
  actionPrefix: string;
  onUpdate: (patch: Stored<NodeData>) => void;
}

/** The settings of a model product: how it works, its own controls, its LoRAs, and what it still lacks. */
export function ProductSettings(props: ProductSettingsProps) {
  const { product, selection, data, disabled, actionPrefix, onUpdate } = props;
  const t = useTranslate();
  // Goes from false to true only: the button that sets it vanishes once pressed, and the further
  // settings stay open until the component is unmounted.
  const [showsAll, setShowsAll] = useState(false);
  // Feeds both productControls and takesRatio, so choosing another mode can add or remove fields
  // as well as the ratio choices.
  const mode = productMode(product, selection);
  // The picker needs at least two of these; with a single generating mode there is nothing to
  // choose and it is left out.
  const modes = generatingModes(product);
  const { primary, advanced } = productControls(product, mode);
  const values = valuesOf(product, selection, data);
  // The panel is told that something is needed if there is any problem, but gets only the first as
  // its message. With three problems, the second shows up once the first is gone.
  const problems = modelProductPreparationProblems(product, selection);
  // The patch carries the whole selection, not just the changed member. Without the spread, a
  // change of LoRAs would write a selection that has lost its modeId and parameters.
  const change = (next: Partial<ModelProductSelection>) =>
    onUpdate({ mediaProductSelection: { ...selection, ...next } });
  // Used for the primary and for the advanced controls. The lookup searches only the list that was
  // drawn, so the assertion holds as long as the fields report ids from that list; if two controls
  // shared an id, the first would be taken.
  const fields = (controls: readonly ModelControl[]) => (
    <ModelProductControlFields
      controls={controls}
      values={values}
      disabled={disabled}
      onChange={(id, value) =>
        onUpdate(withParameter(selection, controls.find((control) => control.id === id)!, value))
      }
    />
  );
  return (
    <>
      <ModelProductPreparationPanel
        product={product}
        selection={selection}
        needed={problems.length > 0}
        disabled={disabled}
        message={problems[0]}
      />
      {modes.length > 1 && (
        <div className="composer-field">
          <span className="composer-field-label">{t('生成方式')}</span>
          <SettingsSelect
            label="生成方式"
            value={selection.modeId}
            options={modes.map(({ id, label }) => ({ value: id, label }))}
            disabled={disabled}
            actionUiId={`${actionPrefix}.mode`}
            onChange={(id) =>
              onUpdate(chosenModePatch(product, selection, modes.find((each) => each.id === id)!))
            }
          />
        </div>
      )}
      {takesRatio(product, mode) && (
        <AspectRatioChoices
          ratios={USUAL_RATIOS}
          value={ratioAmong(USUAL_RATIOS, data)}
          disabled={disabled}
          actionPrefix={actionPrefix}
          onChange={(ratio) => onUpdate(withRatio(product, selection, ratio))}
        />
      )}
      {fields(primary)}
      <LoraRows
        product={product}
        loras={selection.loras}
        disabled={disabled}
        onChange={(loras) => change({ loras })}
      />
      {!showsAll && (
        <Button size="s" look="quiet" onClick={() => setShowsAll(true)}>
          {t('更多设置')}
        </Button>
      )}
      {showsAll && (
        <>
          {fields(advanced)}
          <LoraIndexPanel product={product} disabled={disabled} />
        </>
      )}
    </>
  );
}

/** What the run would take; a ratio that can't be read yet leaves what is stored. */
function valuesOf(
  product: NodeModelProduct,
  selection: ModelProductSelection,
  data: NodeData,
): ModelProductSelection['parameters'] {
  // This runs while rendering, so an error let through here would take down the very form in which
  // the value can be corrected.
  try {
    return productParameterValues(product, selection, data);
  } catch {
    // Any error ends here, whatever its cause. The fields then show the stored parameters as they
    // are, without what would have been worked out from the node's data.
    return selection.parameters;
  }
}
