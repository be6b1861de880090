// Which of several programs may cut out a subject or split a picture into layers. Only what each one declares counts.
import { failure } from '../failure.ts';
import { type JsonObject, objectOf } from '../json-values.ts';

export interface ImageOperationBackendDeclaration {
  readonly id: string;
  readonly actions: readonly string[];
  readonly output: string;
  readonly preservesSourceRgb?: boolean;
  readonly refinesExistingMask?: boolean;
  readonly sparseObjectSelection?: boolean;
  readonly nativeMaskPrior?: boolean;
  readonly requiresExistingMask?: boolean;
  /** "general" means any subject. */
  readonly domains: readonly string[];
  readonly available: boolean;
  readonly priority?: number;
}

export interface ImageOperationRequest {
  readonly actionId: string;
  readonly output?: string;
  readonly preservesSourceRgb?: boolean;
  readonly refinesExistingMask?: boolean;
  readonly sparseObjectSelection?: boolean;
  readonly nativeMaskPrior?: boolean;
  readonly existingMaskAvailable?: boolean;
  readonly domain?: string;
}

/** What the settings of a tool ask for. A program that was chosen may also paint what is hidden. */
export function operationRequestOf(
  actionId: string,
  { layerMode, foregroundRefine, foregroundCorrections, foregroundSelection }: JsonObject,
  isChosen: boolean,
): ImageOperationRequest {
  const splitsElements = actionId === 'image.layers' && layerMode === 'elements';
  return {
    actionId,
    output: splitsElements ? 'source-layers' : 'source-mask',
    // A model that paints what was hidden has to be asked for by name.
    preservesSourceRgb: !(splitsElements && isChosen),
    domain: 'unknown',
    refinesExistingMask: foregroundRefine === true,
    existingMaskAvailable: Boolean(foregroundRefine && foregroundCorrections),
    sparseObjectSelection: Boolean(foregroundSelection),
    nativeMaskPrior: Boolean(objectOf(foregroundSelection).state),
  };
}

const ABILITIES = [
  ['preservesSourceRgb', 'source-preservation-not-declared'],
  ['refinesExistingMask', 'existing-mask-refinement-not-declared'],
  ['sparseObjectSelection', 'sparse-object-selection-not-declared'],
  ['nativeMaskPrior', 'native-mask-prior-not-declared'],
] as const;

/** Why it can't serve the request; nothing when it can. */
export function operationCapabilityIssue(
  backend: ImageOperationBackendDeclaration | undefined,
  request: ImageOperationRequest,
): string | undefined {
  if (!Array.isArray(backend?.actions) || !backend.actions.includes(request.actionId)) {
    return 'action-not-declared';
  }
  if (request.output && backend.output !== request.output) return 'output-not-declared';
  const lacking = ABILITIES.find(([ability]) => request[ability] && backend[ability] !== true);
  if (lacking) return lacking[1];
  const selectsObjects = request.sparseObjectSelection && backend.sparseObjectSelection;
  if (backend.requiresExistingMask && !request.existingMaskAvailable && !selectsObjects) {
    return 'existing-mask-required';
  }
  const { domain } = request;
  if (isKnown(domain) && !servesAny(backend) && !backend.domains.includes(domain)) {
    return 'subject-domain-not-declared';
  }
  return backend.available === true ? undefined : 'backend-unavailable';
}

/** A choice that was made is never replaced by another one. */
export function selectOperationBackend<Backend extends ImageOperationBackendDeclaration>(
  backends: readonly Backend[],
  request: ImageOperationRequest,
  chosenId?: string,
): Backend | undefined {
  if (chosenId && chosenId !== 'auto') {
    const chosen = backends.find(({ id }) => id === chosenId);
    const issue = operationCapabilityIssue(chosen, request);
    if (issue === undefined) return chosen;
    throw failure('MEDIA_OPERATION_BACKEND_UNAVAILABLE', { backendId: chosenId, issue });
  }
  return backends
    .filter((backend) => operationCapabilityIssue(backend, request) === undefined)
    .filter((backend) => isKnown(request.domain) || servesAny(backend))
    .toSorted((one, other) => (other.priority ?? 0) - (one.priority ?? 0))[0];
}

const isKnown = (domain: string | undefined): domain is string => Boolean(domain) && domain !== 'unknown';

const servesAny = ({ domains }: ImageOperationBackendDeclaration): boolean => domains.includes('general');
