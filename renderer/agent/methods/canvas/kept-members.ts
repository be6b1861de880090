// What stays on a card, whatever an agent writes into it; each refusal says what leads on.
import { isSameText, isText, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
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
];

/** Nothing where all of it may be written. */
export const keptOnCard = (data: JsonObject, stored: JsonObject = {}): string | undefined =>
  KEPT.find(([breaks]) => breaks(data, stored))?.[1];
