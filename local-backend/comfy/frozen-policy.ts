/*
 * Which workflows may run on ComfyUI, and whether it still offers what they were reviewed against. The rules ship with the
 * application; ComfyUI never updates itself and installs nothing.
 */

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { IntegerConstraint } from '../../config/contracts/comfy/comfy-dimension-constraints.ts';
import { comfyInputField } from '../../config/contracts/comfy/comfy-input-constraints.ts';
import type { FrozenComfyManifest, InputSlot } from '../../config/contracts/comfy/frozen-manifest.ts';
import type { TemplateReview } from '../../config/contracts/comfy/product-execution.ts';
import { failure } from '../../config/contracts/failure.ts';
import {
  clone,
  isObject,
  isWrittenDigest,
  type JsonObject,
  objectOf,
  textOf,
} from '../../config/contracts/json-values.ts';
import { assertLoopbackUrl } from '../../config/contracts/values/loopback-url.ts';
import { sha256 } from '../files/catalog-files.ts';
import { COMFY_MANAGED_ORIGIN } from './comfy-access.ts';

/** A workflow as the catalogue tells of it. */
export interface WorkflowDetail {
  id: string;
  /** "user" for one that the user has added. */
  source?: string;
  agent_enabled?: boolean;
  format?: string;
  executable?: boolean;
  source_sha256?: string;
  graph?: unknown;
}

/**
 * On whose word a workflow runs: the manifest lists it, the user has added and enabled it, or a
 * product's review matches it.
 */
export type WorkflowAuthority =
  'bundled-frozen' | 'catalog-user-enabled' | 'registered-product-configuration';

export interface VerifiedSource {
  workflowId: string;
  sourceSha256: string;
  authority: WorkflowAuthority;
}

/**
 * One input whose limits have moved; `keys` names which of them, not their old or new values.
 */
export interface InputConstraintChange {
  nodeId: string;
  parameter: string;
  keys: (keyof IntegerConstraint)[];
}

export interface VerifiedWorkflow {
  workflowId: string;
  sourceSha256: string;
  requiredNodeTypes: string[];
  semanticSlots?: Record<string, InputSlot>;
  /**
   * `verifyWorkflow` sets this only for a workflow without a rule, and `verifyCompiledWorkflow`
   * leaves it out.
   */
  authority?: WorkflowAuthority;
  /** Limits of the running ComfyUI that differ from the reviewed ones. */
  inputConstraintChanges?: InputConstraintChange[];
}

export type FrozenComfyPolicy = ReturnType<typeof createFrozenComfyPolicy>;

/**
 * Applies when there is no manifest file. It lists no workflow, so only a user's own ones and
 * reviewed product templates can pass.
 */
const DEFAULT_MANIFEST: FrozenComfyManifest = {
  schemaVersion: 1,
  providerKind: 'comfyui-frozen',
  origin: COMFY_MANAGED_ORIGIN,
  allowOnlineUpdate: false,
  allowArbitraryInstall: false,
  workflows: {},
};
const LIMITS = ['min', 'max', 'step'] as const;

/**
 * Reads the rules once and closes over them: a manifest that changes on disk takes effect only
 * with a new policy. A bad manifest or origin fails here, before any workflow is checked.
 */
export function createFrozenComfyPolicy(
  dataRoot: string,
  { manifestFile = join(dataRoot, 'config', 'frozen-comfyui.json') } = {},
) {
  const manifest = readManifest(manifestFile);
  const origin = assertLoopbackUrl(manifest.origin, 'comfy_origin');
  const { providerKind } = manifest;
  // Only own keys count, since ids come from outside: "toString" would otherwise yield a function
  // in place of a rule.
  const ruleOf = (id: string) => (Object.hasOwn(manifest.workflows, id) ? manifest.workflows[id] : undefined);

  // A rule takes precedence over the source. A listed id must have exactly the listed digest, even
  // if its source is "user"; an id without a rule passes only as a user's runnable workflow.
  function verifyWorkflowSource(detail: WorkflowDetail): VerifiedSource {
    const { id: workflowId, source_sha256: sourceSha256 = '' } = detail;
    const rule = ruleOf(workflowId);
    if (rule && rule.sha256 !== sourceSha256) throw new Error('comfy_workflow_hash_drift');
    if (!rule && !isUserWorkflow(detail)) throw new Error('comfy_workflow_not_frozen');
    return { workflowId, sourceSha256, authority: rule ? 'bundled-frozen' : 'catalog-user-enabled' };
  }

  // Checks the review first and the manifest second. A template that is also listed must therefore
  // match both digests, and then keeps the authority "bundled-frozen".
  function verifyProductTemplate(detail: WorkflowDetail, review: TemplateReview): VerifiedSource {
    const { id: workflowId, source_sha256: sourceSha256 = '' } = detail;
    // The graph's digest is taken over its JSON text, so the order of keys counts as well as the
    // values. A missing graph is hashed as "null", because `JSON.stringify(undefined)` gives no
    // string.
    const isReviewed =
      isRunnable(detail) &&
      isWrittenDigest(sourceSha256) &&
      review.sourceSha256 === sourceSha256 &&
      review.graphSha256 === sha256(JSON.stringify(detail.graph ?? null));
    if (!isReviewed) throw new Error('comfy_product_template_review_invalid');
    if (ruleOf(workflowId)) return verifyWorkflowSource(detail);
    return { workflowId, sourceSha256, authority: 'registered-product-configuration' };
  }

  return Object.freeze({
    descriptor: Object.freeze({ providerKind, origin, updates: 'forbidden', installs: 'forbidden' }),
    manifest: clone(manifest),
    verifyWorkflowSource,
    verifyProductTemplate,

    /** A user's own workflow is checked against the nodes that there are, a reviewed one against its rule. */
    verifyWorkflow(
      detail: WorkflowDetail,
      objectInfo: JsonObject,
      submittedGraph?: unknown,
    ): VerifiedWorkflow {
      const { workflowId, sourceSha256, authority } = verifyWorkflowSource(detail);
      const rule = ruleOf(workflowId);
      // For a listed workflow the manifest says which types are needed, whatever graph is
      // submitted. For a user's own they are read from the submitted graph, or from the
      // catalogue's if none was submitted.
      const requiredNodeTypes = rule
        ? [...(rule.requiredNodeTypes ?? [])]
        : nodeTypesOf(submittedGraph ?? detail.graph);
      requireNodeTypes(requiredNodeTypes, objectInfo);
      // Without a rule there are no reviewed limits to compare with.
      if (!rule) return { workflowId, sourceSha256, semanticSlots: {}, requiredNodeTypes, authority };
      const changes = changedLimits(rule.integerInputConstraints, detail.graph, objectInfo);
      return {
        workflowId,
        sourceSha256,
        semanticSlots: clone(rule.semanticSlots ?? {}),
        requiredNodeTypes,
        ...(changes.length > 0 && { inputConstraintChanges: changes }),
      };
    },

    /** The compiler may have left out an optional part: only what is in the graph is needed. */
    verifyCompiledWorkflow(
      detail: WorkflowDetail,
      objectInfo: JsonObject,
      graph: unknown,
      review?: TemplateReview,
    ): VerifiedWorkflow {
      const { workflowId, sourceSha256 } = review
        ? verifyProductTemplate(detail, review)
        : verifyWorkflowSource(detail);
      const requiredNodeTypes = nodeTypesOf(graph);
      requireNodeTypes(requiredNodeTypes, objectInfo);
      // A rule's limits replace those of the review and are not merged with them: if the rule has
      // none, nothing is compared, even if the review has some.
      const limits = (ruleOf(workflowId) ?? review)?.integerInputConstraints;
      const changes = changedLimits(limits, graph, objectInfo);
      return {
        workflowId,
        sourceSha256,
        requiredNodeTypes,
        ...(changes.length > 0 && { inputConstraintChanges: changes }),
      };
    },

    // Turns named values into node inputs. With a slot `prompt` on node 2, `{ prompt: 'a fox' }`
    // becomes one entry for that node's `text`. A workflow without a rule has no slots and yields
    // an empty list.
    bindSemanticValues(workflowId: string, values: JsonObject): (InputSlot & { value: unknown })[] {
      const slots = ruleOf(workflowId)?.semanticSlots ?? {};
      return Object.entries(values).flatMap(([name, value]) => {
        const slot = Object.hasOwn(slots, name) ? slots[name] : undefined;
        // Only null and undefined mean "not given": 0, false and an empty text are bound like
        // other values.
        if (!slot || value === undefined || value === null) return [];
        return [{ node_id: slot.node_id, parameter: slot.parameter, value }];
      });
    },
  });
}

/**
 * A missing file gives the defaults, but one that is there and can't be parsed throws. Both flags
 * must be exactly false, so leaving one out is refused too.
 */
function readManifest(file: string): FrozenComfyManifest {
  const manifest = existsSync(file)
    ? objectOf(JSON.parse(readFileSync(file, 'utf8')))
    : { ...DEFAULT_MANIFEST };
  const isValid =
    manifest.providerKind === 'comfyui-frozen' &&
    manifest.allowOnlineUpdate === false &&
    manifest.allowArbitraryInstall === false &&
    isObject(manifest.workflows);
  if (!isValid) throw new Error('comfy_frozen_manifest_invalid');
  return manifest as unknown as FrozenComfyManifest;
}

/** Agents and nodes run only what ComfyUI can run as it stands, and what the user lets them. */
export function isRunnable({ agent_enabled, format, executable }: WorkflowDetail): boolean {
  // Compared strictly: a field that is missing or merely truthy counts as no.
  return agent_enabled === true && format === 'api' && executable === true;
}

function isUserWorkflow(detail: WorkflowDetail): boolean {
  return detail.source === 'user' && isRunnable(detail) && isWrittenDigest(detail.source_sha256);
}

/**
 * Each type once, in the order of first appearance: two KSampler nodes and a LoraLoader give two
 * names. Nodes without a type are passed over.
 */
function nodeTypesOf(graph: unknown): string[] {
  const types = Object.values(objectOf(graph)).map((node) => textOf(objectOf(node).class_type));
  return [...new Set(types.filter(Boolean))];
}

/**
 * Gathers all missing types before it throws, so that one message names them together. The list is
 * also attached as `missing`, for callers that need the names singly.
 */
function requireNodeTypes(types: string[], objectInfo: JsonObject): void {
  const missing = types.filter((type) => !Object.hasOwn(objectInfo, type));
  if (missing.length === 0) return;
  throw Object.assign(failure('comfy_frozen_node_type_missing', { types: missing.join(', ') }), { missing });
}

/** An input that is no whole number any more is refused; other limits are only told. */
function changedLimits(
  constraints: Record<string, IntegerConstraint> = {},
  graph: unknown,
  objectInfo: JsonObject,
): InputConstraintChange[] {
  return Object.entries(constraints).flatMap(([place, limits]) => {
    // Split at the first dot only: "5.steps" is input `steps` of node 5, and further dots stay in
    // the input's name.
    const dot = place.indexOf('.');
    const [nodeId, parameter] = [place.slice(0, dot), place.slice(dot + 1)];
    const type = textOf(objectOf(objectOf(graph)[nodeId]).class_type);
    const [kind, options] = comfyInputField(objectInfo, type, parameter) ?? [];
    // An input that isn't found has no kind, so it ends here as well.
    if (kind !== 'INT') throw new Error('comfy_frozen_input_constraint_drift');
    // Only limits that the review has set are compared. Reviewed `{ min: 1, max: 100 }` against an
    // offered min 1, max 100, step 8 gives no change; an offer without `max` gives `['max']`.
    const keys = LIMITS.filter(
      (limit) => limits[limit] !== undefined && limits[limit] !== objectOf(options)[limit],
    );
    return keys.length > 0 ? [{ nodeId, parameter, keys }] : [];
  });
}
