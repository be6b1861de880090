/*
 * Picks which settings form one node's model gets. NodeSettings looks for a product first, then
 * for declared capabilities, and otherwise shows a status notice with a retry button if a retry is
 * given. Both forms receive the same data, disabled flag and onUpdate, so nothing is held here and
 * edits leave as patches. hasSettings answers from the same option and capabilities whether there
 * is anything to show.
 */
import { dataOf, type NodeData, type Stored } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { nodeProductSelection } from '../../media-actions/products/product-selection.ts';
import type { ModelMediaCapabilities } from '../../model-routes/capabilities/use-model-media-capabilities.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CapabilitySettings } from './capability-settings.tsx';
import { ProductSettings } from './product-settings.tsx';

export interface NodeSettingsProps {
  node: { data: Record<string, unknown> };
  kind: string;
  option: GenerationModelOption;
  capabilities: ModelMediaCapabilities;
  disabled: boolean;
  onUpdate: (patch: Stored<NodeData>) => void;
}

/** What the node's model lets one set, or why that is not known. */
export function NodeSettings({ node, kind, option, capabilities, disabled, onUpdate }: NodeSettingsProps) {
  const t = useTranslate();
  const data = dataOf(node);
  const common = { data, disabled, onUpdate, actionPrefix: `canvas.${kind}-node` };
  const { product } = option;
  // A product settles the matter: with one, declared capabilities are not looked at even if they
  // are there.
  if (product) {
    const selection = nodeProductSelection(product, data.mediaProductSelection, data);
    return <ProductSettings {...common} product={product} selection={selection} />;
  }
  const { capabilities: declared, message, retryAdaptation } = capabilities;
  if (declared) {
    // Just the kind 'audio' gets audioControls; any other string gets mediaControls.
    const controlsField = kind === 'audio' ? 'audioControls' : 'mediaControls';
    return <CapabilitySettings {...common} capabilities={declared} controlsField={controlsField} />;
  }
  // Reached with neither product nor declared capabilities. If message is missing too, hasSettings
  // is false, so a caller that asks it first is spared an empty notice.
  return (
    <div className="composer-notice">
      <p role="status">{t(message ?? '')}</p>
      {retryAdaptation && (
        <Button size="s" disabled={disabled} onClick={retryAdaptation}>
          {t('重试')}
        </Button>
      )}
    </div>
  );
}

/** Some models take nothing but a prompt. */
export const hasSettings = (
  option: GenerationModelOption | undefined,
  { capabilities, message }: ModelMediaCapabilities,
): boolean =>
  option?.product !== undefined ||
  message !== undefined ||
  Object.values(capabilities ?? {}).some((declared) => declared !== false && !isEmptyList(declared));

/**
 * With this, { a: [], b: false } counts as no settings, while { a: [], b: true } counts as some.
 */
const isEmptyList = (value: unknown): boolean => Array.isArray(value) && value.length === 0;
