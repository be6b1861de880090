// Whether a model that was chosen for a card is the maker's video model.
import type { MediaRoute } from '../models/media-routes.ts';

const MODELS = /^(?:local-)?orvex[-_]nimbra(?:[-_]|$)|^nimbra[-_](?:base|fl2va|ref2va)(?:[-_]|$)/i;
const WORKFLOW = /(?:^|[:/])orvex[-_]nimbra(?:[-_.]|$)/i;

export const isNimbraRoute = ({
  modelId,
  workflowId = '',
}: Pick<MediaRoute, 'modelId' | 'workflowId'>): boolean => MODELS.test(modelId) || WORKFLOW.test(workflowId);
