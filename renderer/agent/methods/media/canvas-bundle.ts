// The maker's video model on a ComfyUI elsewhere, without a product that says what it is made of: then the model nodes of the canvas
// do.
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { isNimbraRoute } from '../../../../config/contracts/nimbra/nimbra-route.ts';
import { within } from '../../../../config/contracts/values/number-grid.ts';
import {
  type GenerationModelConfiguration,
  resolveGenerationModelConfiguration,
} from '../../../media-generation/clips/generation-model-configuration.ts';
import type { Ask } from '../../../model-routes/node-parameters/node-configuration.ts';
import type { NodeParameterConfiguration } from '../../../model-routes/node-parameters/node-parameters.ts';

const FILMS: readonly unknown[] = ['video', 'clip'];
const MAX_STEPS = 50;

/** With what was asked for this time. Nothing where another film of the canvas may mean other nodes. */
export async function canvasBundle(
  ask: Ask,
  { nodes }: CanvasDocument,
  { route, product }: NodeParameterConfiguration,
  wishes: JsonObject,
): Promise<GenerationModelConfiguration | undefined> {
  const isBundle =
    !product &&
    !route.productId &&
    route.source === 'local' &&
    route.providerId !== 'local-adapter' &&
    isNimbraRoute(route) &&
    nodes.filter(({ type }) => FILMS.includes(type)).length <= 1;
  if (!isBundle) return undefined;
  const { inferenceServiceMode } = objectOf(await ask('/api/comfyui/connection'));
  if (inferenceServiceMode !== 'remote-comfyui') return undefined;
  const found = resolveGenerationModelConfiguration({ nodes });
  const wished = (name: 'steps' | 'width' | 'height') =>
    isFiniteNumber(wishes[name]) ? wishes[name] : found[name];
  const steps = Math.round(within(wished('steps'), 1, MAX_STEPS));
  return { ...found, steps, width: wished('width'), height: wished('height') };
}
