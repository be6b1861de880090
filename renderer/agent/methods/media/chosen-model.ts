// The model that a call names for a card: one of those that the card's own menu offers.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { withData } from '../../../../config/contracts/node-data/node-data.ts';
import { collectConnectedMediaInputs } from '../../../media/connected-media-inputs.ts';
import type { GenerationModelOption } from '../../../media-actions/generation-model-option.ts';
import { summarizeNodeModelOptions } from '../../../model-routes/node-model-options.ts';
import type { Ask } from '../../../model-routes/node-parameters/node-configuration.ts';

/**
 * A failure text lists no more models than this; the rest are left out.
 */
const MOST_NAMED = 30;
type Model = Pick<GenerationModelOption, 'id' | 'label'>;

/** What can run at once. */
export async function offeredModels(ask: Ask, kind?: string): Promise<readonly GenerationModelOption[]> {
  // A model with files still to download, or one that needs a ComfyUI that isn't there, is
  // dropped. Without a kind, models of all categories stay.
  const { generationModelOptions } = objectOf(await ask('/api/models'));
  return (listOf(generationModelOptions) as GenerationModelOption[]).filter(
    ({ category, missingBytes, lacksComfy }) =>
      !missingBytes && !lacksComfy && (kind === undefined || category === kind),
  );
}

/**
 * Returns the error, and the caller throws it. A label is added only where it differs from the id,
 * as in "workflow:poster (My poster)".
 */
function unknownModel(reason: string, models: readonly Model[]): Error {
  const named = models.slice(0, MOST_NAMED).map(({ id, label }) => (label === id ? id : `${id} (${label})`));
  return failure('INVALID_PARAMS', {
    text: `INVALID_PARAMS: ${reason}; model can be ${named.join(', ')}`,
  });
}

/** Its user has to add one: the agent is told what to say to him. */
export const noModel = (kind: CloudMediaKind): Error =>
  failure('MEDIA_ROUTE_REQUIRED', {
    kind,
    text: `MEDIA_ROUTE_REQUIRED:${kind}: there is no model yet that makes this, and nothing was made. Don't call this again. Tell the user, in the user's own language and without this code, to add or choose one under "Settings → Models" (设置 → 模型接入), and to ask again then.`,
  });

export async function withChosenModel(
  card: CanvasNode,
  kind: CloudMediaKind,
  wanted: string,
  document: CanvasDocument,
  ask: Ask,
): Promise<CanvasNode> {
  // Only what can run goes into the card's menu, so a name that is found below is one that the
  // card can use.
  const { mediaModelOptions, select } = summarizeNodeModelOptions(
    card,
    kind,
    objectOf(document.settings),
    await offeredModels(ask, kind),
  );
  if (mediaModelOptions.length === 0) throw noModel(kind);
  // An exact id wins over a label, whatever their order in the list. Labels are compared without
  // case: "my poster" finds "My poster".
  const chosen =
    mediaModelOptions.find(({ id }) => id === wanted) ??
    mediaModelOptions.find(({ label }) => label.toLowerCase() === wanted.toLowerCase());
  if (!chosen) throw unknownModel(`there is no model "${wanted}" for this card`, mediaModelOptions);
  const { references } = collectConnectedMediaInputs(document, card.id);
  // The choice depends on the media linked to the card. Where it comes to nothing, the card goes
  // back unchanged.
  const choice = select(chosen.id, references);
  return choice ? withData(card, choice.patch) : card;
}

/** Comes along with the application. */
const NOISES = 'sound-effect';
/**
 * Used as the reason in unknownModel, so the name of the noise model follows it.
 */
const SPEAKS_NOT =
  'no model is chosen for this card, and the only one makes noises: it speaks no text. For a noise, name it. If words are to be spoken, don\'t call this again: tell the user to add a model that speaks under "Settings → Models" (设置 → 模型接入)';

/** For a card without a model. Among several one has to be named; where there is none, its user has to add one. */
export async function onlyModel(ask: Ask, kind: CloudMediaKind): Promise<string> {
  // The order of the checks matters: none, then several, then the single one that only makes
  // noises. Next to another model that one is simply listed, and alone it is refused until it is
  // named.
  const [only, ...others] = await offeredModels(ask, kind);
  if (!only) throw noModel(kind);
  if (others.length > 0) throw unknownModel('no model is chosen for this card', [only, ...others]);
  if (only.id === NOISES) throw unknownModel(SPEAKS_NOT, [only]);
  return only.id;
}
