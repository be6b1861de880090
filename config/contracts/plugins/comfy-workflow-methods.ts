// The methods of the ComfyUI workflow editor.
import { closed, described, flag, list, oneOf, record } from '../schema.ts';
import { pluginMethod, surfaceNodeId } from './method-table.ts';

/**
 * Shared by the methods that need to know only which editor is meant; any further field is
 * refused.
 */
const ALONE = closed({ surfaceNodeId });

/**
 * The upper bound of one batch; the lower one is 1, so an empty batch is refused.
 */
export const MOST_WORKFLOW_OPERATIONS = 100;

/**
 * Only type is checked here: the record is open, so that nodeId, patch or link can come along with
 * it.
 */
const OPERATION = described(
  record({ type: oneOf('update_node', 'add_node', 'remove_node', 'connect', 'disconnect') }),
  'update_node {nodeId,patch}, add_node {node}, remove_node {nodeId}, connect {link:{from,fromSlot,to,toSlot,targetInputName}}, disconnect {linkId}.',
);

/**
 * The flag parametersConfirmed must be given, but its schema accepts false as well as true.
 */
export const COMFY_WORKFLOW_METHODS = Object.freeze([
  pluginMethod('workflow.get', 'Read the workflow that the open editor shows.', ALONE),
  pluginMethod(
    'workflow.edit',
    'Apply one ordered batch of operations to the workflow in the open editor: all of them or none.',
    closed({ surfaceNodeId, operations: list(OPERATION, 1, MOST_WORKFLOW_OPERATIONS) }),
  ),
  pluginMethod(
    'workflow.queue',
    'Check the workflow against ComfyUI and run it. The parameters must have been confirmed with the user.',
    closed({ surfaceNodeId, parametersConfirmed: flag }),
  ),
  pluginMethod('workflow.interrupt', 'Stop the run that the open editor shows.', ALONE),
  pluginMethod('workflow.history', 'Read how the last run of the open editor went, with its outputs.', ALONE),
  pluginMethod(
    'backend.status',
    'Read whether the open editor reaches ComfyUI, and what it is doing.',
    ALONE,
  ),
]);
