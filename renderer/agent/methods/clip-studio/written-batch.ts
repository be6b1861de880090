// A reply that is nothing but edits of a timeline.
import { parseOperationJsonValue } from '../../../../config/contracts/agents/whole-json.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { operationName } from './normalize-operation.ts';
import { TIMELINE_OPERATIONS } from './timeline-operations.ts';

const METHOD = 'project.edit';

/** They are for a timeline because the reply says so, or because one of them is for nothing else. */
export function timelineBatchFromText(text: string): JsonObject[] | undefined {
  const value = parseOperationJsonValue(text);
  const { method, params, timelineOperations, operations } = objectOf(value);
  if (method !== undefined && method !== METHOD) return undefined;
  const called = method === METHOD ? objectOf(params).operations : undefined;
  const named = called ?? timelineOperations ?? operations;
  const batch = listOf(Array.isArray(value) ? value : named).filter(isObject);
  const isExplicit = method === METHOD || Array.isArray(timelineOperations);
  const isKnown = batch.some((each) => Object.hasOwn(TIMELINE_OPERATIONS, operationName(each)));
  return batch.length > 0 && (isExplicit || isKnown) ? structuredClone(batch) : undefined;
}
