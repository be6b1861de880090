// What stays on a card, whatever an agent writes into it; each refusal says what leads on.
import { nodeKind } from '../../../../config/canvas-model/kinds/kinds.ts';
import {
  isSameText,
  isText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { completeMediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import { bringsWorkflowText } from '../media/running-values.ts';

type Breaks = (data: JsonObject, stored: JsonObject) => boolean;

const changes =
  (name: string): Breaks =>
  (data, stored) =>
    data[name] !== undefined && !isSameText(data[name], stored[name]);

/** It would go on with the one that was used last, for which its user may have to pay. */
const losesModel: Breaks = (data, stored) => {
  const hasRoute = ({ mediaRoute }: JsonObject) => completeMediaRoute(mediaRoute) !== undefined;
  const hasProduct = ({ mediaProductSelection }: JsonObject) =>
    isText(objectOf(mediaProductSelection).productId);
  return (
    (data.mediaRoute !== undefined && hasRoute(stored) && !hasRoute(data)) ||
    (data.mediaProductSelection !== undefined && hasProduct(stored) && !hasProduct(data))
  );
};

/** Anybody publishes such workflows there, and what their nodes do with words and pictures only their makers know. */
const bringsCloudWorkflow: Breaks = (data, stored) =>
  objectOf(data.mediaRoute).workflowApi !== undefined && changes('mediaRoute')(data, stored);

/** With one press it takes the place of the card that says it, and nobody looks at it before. */
const bringsOtherCard: Breaks = ({ targetType, targetData }) => {
  const next = objectOf(targetData);
  const hasModel = next.mediaRoute !== undefined || next.mediaProductSelection !== undefined;
  const isEditor = nodeKind(textOf(targetType))?.pluginId !== undefined;
  return isEditor || hasModel || (targetData !== undefined && keptOnCard(next) !== undefined);
};

const KEPT: readonly (readonly [breaks: Breaks, refusal: string])[] = [
  [
    losesModel,
    'a card keeps the model that it is made with: name another one by the parameter model of the tool that makes the medium',
  ],
  [
    bringsWorkflowText,
    'texts that the nodes of a workflow take are set by configuration.update with resource "node", or by the parameters of the tool that makes the medium',
  ],
  [
    bringsCloudWorkflow,
    'mediaRoute brings a workflow that a cloud service would run with all that the card gives it, and which one that is only the user chooses: leave it out, or name one of his models by the parameter model of the tool that makes the medium',
  ],
  // By it a page fetches its pictures.
  [changes('webPage'), 'webPage says where a page was saved from, and stays as it is'],
  // It may be a workflow: that does more than cards show.
  [
    changes('legacyPluginState'),
    'legacyPluginState belongs to the editor of the card: change it with the tools of that editor',
  ],
  [
    bringsOtherCard,
    'targetData holds only what a card may be given at once, and no model: add the card itself in place of one that stands for it',
  ],
];

/** Nothing where all of it may be written. */
export const keptOnCard = (data: JsonObject, stored: JsonObject = {}): string | undefined =>
  KEPT.find(([breaks]) => breaks(data, stored))?.[1];
