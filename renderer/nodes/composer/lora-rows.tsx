/*
 * Draws the LoRAs of a node as rows in which each can be exchanged, switched off, raised, removed
 * and tuned. The list belongs to the caller: a row computes a whole new list with the functions of
 * `lora-selection.ts` and hands it up through `onChange`, and the rows change once it comes back
 * as `loras`. The one state kept here is whether an extra empty row was asked for.
 */
import { ArrowUp, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { SelectedLora } from '../../../config/contracts/models/product-selection.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import {
  chooseLora,
  loraOptions,
  loraValue,
  raiseLora,
  setLoraStrength,
  toggleLora,
} from './lora-selection.ts';
import { ModelProductControlFields } from './model-product-control-fields.tsx';
import './composer.css';

export interface LoraRowsProps {
  product: NodeModelProduct;
  loras: readonly SelectedLora[];
  disabled: boolean;
  onChange: (loras: readonly SelectedLora[]) => void;
}

/** The chosen LoRAs in their order, and an empty row while none is chosen or another one is wanted. */
export function LoraRows({ product, loras, disabled, onChange }: LoraRowsProps) {
  const t = useTranslate();
  const [isAdding, setAdding] = useState(false);
  const known = product.loras ?? [];
  // A chosen LoRA is still drawn where the product knows none, so that it can be removed.
  if (known.length === 0 && loras.length === 0) return null;
  // False once each known LoRA has a row: another empty row would have nothing left to offer.
  const canAdd = known.some(({ id }) => !loras.some((chosen) => chosen.id === id));
  const hasEmptyRow = isAdding || (loras.length === 0 && known.length > 0);
  // The null stands for the empty row and comes last. With two chosen LoRAs its index is 2, one
  // past the end of `loras`, and that is how `LoraRow` and `chooseLora` recognise it.
  const rows: readonly (SelectedLora | null)[] = hasEmptyRow ? [...loras, null] : loras;
  return (
    <div className="composer-loras">
      {rows.map((lora, index) => (
        <LoraRow
          key={lora?.id ?? 'empty'}
          product={product}
          loras={loras}
          index={index}
          disabled={disabled}
          onChange={(next) => {
            // Any change ends the adding, also choosing no LoRA in the empty row. Left set, the
            // flag would add another empty row below the one just filled.
            setAdding(false);
            onChange(next);
          }}
        />
      ))}
      {loras.length > 0 && canAdd && !isAdding && (
        <Button size="s" look="quiet" disabled={disabled} onClick={() => setAdding(true)}>
          {t('添加 LoRA')}
        </Button>
      )}
    </div>
  );
}

function LoraRow({ product, loras, index, disabled, onChange }: LoraRowsProps & { index: number }) {
  const t = useTranslate();
  // Undefined in the empty row, which then has just its select: no buttons and no strengths.
  const lora = loras[index];
  // Also undefined for a chosen LoRA that the product no longer lists. It keeps its buttons, named
  // by its id, but has no strength fields, as their controls come from the product.
  const known = product.loras?.find(({ id }) => id === lora?.id);
  const name = known?.label ?? lora?.id ?? '';
  // A LoRA without the flag is on; only an explicit false turns it off.
  const isOff = lora?.enabled === false;
  const label = index === 0 ? 'LoRA' : `LoRA ${index + 1}`;
  return (
    <div className="composer-field" data-action-ui-id="canvas.composer.lora">
      <span className="composer-field-label">{label}</span>
      <div className="composer-lora">
        <SettingsSelect
          label={label}
          value={loraValue(lora?.id)}
          options={loraOptions(product, loras, index).map((option) => ({
            value: option.value,
            label: t(option.label, option.values),
            disabled: option.disabled,
          }))}
          disabled={disabled}
          onChange={(value) => onChange(chooseLora(product, loras, index, value))}
        />
        {lora && (
          <>
            <Button
              size="s"
              look="quiet"
              disabled={disabled}
              aria-label={`${t(isOff ? '启用' : '停用')} ${name}`}
              onClick={() => onChange(toggleLora(loras, index))}
            >
              {t(isOff ? '启用' : '停用')}
            </Button>
            {index > 0 && (
              <IconButton
                icon={ArrowUp}
                label={`${t('上移')} ${name}`}
                disabled={disabled}
                onClick={() => onChange(raiseLora(loras, index))}
              />
            )}
            <IconButton
              icon={Trash2}
              label={`${t('删除')} ${name}`}
              disabled={disabled}
              onClick={() => onChange(loras.filter((_, row) => row !== index))}
            />
          </>
        )}
      </div>
      {lora && known && (
        <ModelProductControlFields
          controls={known.strengthControls}
          values={lora.strengths}
          disabled={disabled || isOff}
          onChange={(controlId, value) => onChange(setLoraStrength(loras, index, controlId, value))}
        />
      )}
    </div>
  );
}
