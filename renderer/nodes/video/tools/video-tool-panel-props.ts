import type { RefObject } from 'react';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { NodeModelProduct } from '../../../media-actions/generation-model-option.ts';

/** What a tool may know of the film that the node shows. */
export interface ToolFilm {
  assetId: string;
  url: string | undefined;
  name: string;
  /** In seconds. */
  duration?: number;
  /** Where its player stands. */
  time?: number;
}

export interface VideoToolPanelProps {
  tool: string;
  title: string;
  /** The toolbar. */
  anchor: RefObject<HTMLElement | null>;
  film: ToolFilm;
  settings: JsonObject;
  disabled: boolean;
  /** The node has one, which may do the tool's work. */
  hasModel: boolean;
  canUpscaleByModel: boolean;
  /** Repairs a part of a film after a description. */
  repairProduct?: NodeModelProduct;
  onChange: (settings: JsonObject) => void;
  onRepairByModel: (product: NodeModelProduct) => void;
  onClose: () => void;
  onApply: (settings: JsonObject) => void;
}
