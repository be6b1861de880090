/*
 * Puts a button for indexing LoRA files or folders into the composer and reports below it what
 * came of that. `ModelIndexPanel` does the indexing, and `unusedLoraFiles` sorts out the added
 * files that this product can't use.
 */
import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import { type UnusedModelFile, unusedLoraFiles } from './lora-indexing.ts';
import { ModelIndexPanel } from './model-index-panel.tsx';
import './composer.css';

/** Lets LoRAs be found, and names the files that are none of this model's. */
export function LoraIndexPanel({ product, disabled }: { product: NodeModelProduct; disabled: boolean }) {
  const t = useTranslate();
  // Null until something was indexed. An empty list still shows the notice, without names below
  // it. Each further indexing replaces the result.
  const [unused, setUnused] = useState<readonly UnusedModelFile[] | null>(null);
  return (
    <>
      <ModelIndexPanel
        label="查找 LoRA"
        disabled={disabled}
        onIndexed={(indexed, kind) => setUnused(unusedLoraFiles(product, indexed, kind))}
      />
      {unused && (
        <div className="composer-notice" role="status">
          <p>{t('目录已索引；已声明兼容的 LoRA 可以在下拉列表中选择。')}</p>
          {unused.length > 0 && (
            <ul>
              {unused.map(({ id, name, isOfAnother }) => (
                <li key={id}>
                  {t(isOfAnother ? '{name}：适用于其他模型' : '{name}：未声明与此模型兼容', { name })}
                </li>
              ))}
            </ul>
          )}
        </div>
      )}
    </>
  );
}
