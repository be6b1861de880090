/*
 * Gives a node's card the settings of its chosen model and redraws when they change. Cloud models
 * are answered during the render from what is declared; models found on this machine are read in
 * an effect, through a cache shared by backend. A change in the models drops that cache and raises
 * a counter, which starts the read again. ComfyUI models are also asked again after a failure and
 * when what is known of the nodes grows old. A model that lacks an adapter can be handed on for
 * adaptation, whose progress comes back through a status listener.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { MediaControlCapabilities } from '../../../config/contracts/models/media-controls.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { MODEL_CHANGE_EVENTS } from '../catalog/model-catalog-store.ts';
import { onComfyNodesOld } from '../comfy-nodes.ts';
import {
  isAboutModel,
  type ModelAutoAdaptationRequest,
  onModelAdaptationStatus,
  requestModelAdaptation,
} from '../model-adaptation.ts';
import {
  dropModelCapabilityCaches,
  knownModelCapabilities,
  loadModelMediaCapabilities,
  type ModelCapabilityResult,
  modelWorkflowId,
  renewedModelCapabilities,
} from './load-capabilities.ts';
import { providerMediaCapabilities, providerOperations } from './model-capabilities.ts';

export interface ModelMediaCapabilities {
  readonly status: 'ready' | 'unavailable' | 'loading' | 'unknown';
  readonly capabilities?: MediaControlCapabilities;
  readonly operations?: readonly string[];
  /** Why there are none. */
  readonly message?: string;
  /**
   * True for 'loading' and 'unavailable', whether or not an adaptation was requested.
   */
  readonly adaptationPending: boolean;
  /** Only where another attempt makes sense. */
  readonly retryAdaptation?: () => void;
}

export interface CapabilityOptions {
  /** A model that no adapter runs is handed on by itself, once. */
  readonly autoAdapt?: boolean;
  /** Another number reads anew. */
  readonly selectionVersion?: number;
  readonly referenceCount?: number;
}

const FOUND_ON_THIS_MACHINE = ['comfyui', 'local-adapter'];
/** Its nodes are known once it runs: the first generation starts it. */
const COMFY_STARTS_MS = 8000;
const NOTHING_KNOWN = '暂未取得所选模型的参数定义。可重新读取；已填参数和素材会保留。';
const ADAPTER_REQUIRED = '此模型需要适配参数。请明确选择模型或点击重试自动适配。';
const ADAPTING = '正在自动检查模型参数与运行时适配…';
const ADAPTING_AGAIN = '正在重新自动适配所选模型…';
const NO_ADAPTATION = '当前版本还不能自动适配模型。';

/** What the model of a node accepts, as the settings of its card show it. */
export function useModelMediaCapabilities(
  kind: CloudMediaKind,
  option: GenerationModelOption | undefined,
  { autoAdapt = false, selectionVersion = 0, referenceCount = 0 }: CapabilityOptions = {},
): ModelMediaCapabilities {
  const backend = getLocalBackend();
  const { id: modelId = '', providerId = '' } = option ?? {};
  const workflowId = option ? modelWorkflowId(option) : '';
  // A product counts as neither local nor cloud: it is ready at once, and nothing is read for it.
  const isLocal = FOUND_ON_THIS_MACHINE.includes(providerId) && !option?.product;
  const isComfy = providerId === 'comfyui';
  const [reloads, setReloads] = useState(0);
  // `identity` names the model, `key` one reading of it. A reload changes only the key, which lets
  // the settings from before stay on show for the same model.
  const identity = JSON.stringify([kind, providerId, modelId, workflowId]);
  const key = JSON.stringify([identity, reloads, selectionVersion]);
  const [loaded, setLoaded] = useState<{ identity: string; key: string; result: ModelCapabilityResult }>();
  const [adaptation, setAdaptation] = useState<{ identity: string; status: string; message?: string }>();
  // Outlives reloads, so a model is handed on by itself once for as long as the component is
  // mounted, even if each reading asks for an adaptation.
  const adapted = useRef(new Set<string>());

  const request: Omit<ModelAutoAdaptationRequest, 'reason'> = {
    modelId,
    kind,
    providerId,
    ...(workflowId && { workflowId }),
  };
  // Lets the listener, set up once, see the model of the latest render. It also keeps `option` out
  // of the effect's dependencies: a new object for the same model doesn't start another read.
  const latest = useRef({ identity, option, request });
  latest.current = { identity, option, request };

  useEffect(() => {
    const stopListening = onModelAdaptationStatus((told) => {
      const { identity: current, request: wanted } = latest.current;
      if (!isAboutModel(told, wanted)) return;
      setAdaptation({ identity: current, status: told.status, message: told.message });
    });
    const onChange = () => {
      const current = getLocalBackend();
      // The caches go first: otherwise the read that the counter starts would be answered with the
      // old entry.
      if (current) dropModelCapabilityCaches(current);
      setReloads((count) => count + 1);
    };
    for (const name of MODEL_CHANGE_EVENTS) window.addEventListener(name, onChange);
    return () => {
      stopListening();
      for (const name of MODEL_CHANGE_EVENTS) window.removeEventListener(name, onChange);
    };
  }, []);

  useEffect(() => {
    const { option: model, request: wanted } = latest.current;
    if (!isLocal || !model) return undefined;
    // Cleared when the model changes or the card goes. The read itself can't be stopped and still
    // fills the cache, but its result no longer reaches this card.
    let isCurrent = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = async () => {
      const result = await loadModelMediaCapabilities(backend, kind, model).pending;
      if (!isCurrent) return;
      setLoaded({ identity, key, result });
      // An answer is kept, also one that tells of no settings; only a failure is worth another try.
      const hasFailed = !knownModelCapabilities(backend, kind, model);
      // Also true after a partial answer, which isn't kept either: the size controls are shown
      // meanwhile, and the rest is asked for every eight seconds until ComfyUI tells it.
      if (isComfy && hasFailed) timer = setTimeout(read, COMFY_STARTS_MS);
      if (!result.adaptation || !autoAdapt || adapted.current.has(identity)) return;
      adapted.current.add(identity);
      // Shown as running only if somebody took the request; otherwise the card keeps its message
      // with the button to retry.
      if (requestModelAdaptation({ ...wanted, reason: result.adaptation })) {
        setAdaptation({ identity, status: 'running', message: ADAPTING });
      }
    };
    const renew = async () => {
      const result = await renewedModelCapabilities(backend, kind, model);
      if (isCurrent && result) setLoaded({ identity, key, result });
    };
    // The first read may have come from the cache and be of an older age, so it is followed by a
    // renewal. That one changes nothing if the age is still the same.
    void read().then(isComfy ? renew : undefined);
    const stopRenewing = isComfy ? onComfyNodesOld(() => void renew()) : undefined;
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      stopRenewing?.();
    };
  }, [backend, kind, isLocal, isComfy, identity, key, autoAdapt]);

  const cloud = useMemo(() => {
    if (!option || isLocal || option.product) return undefined;
    // Capabilities known only from metadata aren't shown as settings: the status stays 'unknown',
    // while the operations are still given.
    const isProvisional = option.capabilities?.discovery === 'metadata';
    const capabilities = isProvisional ? undefined : providerMediaCapabilities(kind, option, referenceCount);
    return { capabilities, operations: providerOperations(kind, option) };
  }, [kind, option, isLocal, referenceCount]);

  if (option?.product) return { status: 'ready', adaptationPending: false };
  if (cloud) return { ...cloud, status: cloud.capabilities ? 'ready' : 'unknown', adaptationPending: false };
  if (!option) return { status: 'unknown', adaptationPending: false };

  // Somebody may be setting something: while it is read anew, what the model took before stays.
  const isShown = loaded?.key === key || (loaded?.identity === identity && loaded.result.caps !== undefined);
  const known = isShown ? loaded.result : undefined;
  // Covers the render before the effect has answered: a model that another card has already read
  // shows its settings at once.
  const result = known ?? (backend && knownModelCapabilities(backend, kind, option));
  if (!result) return { status: 'loading', adaptationPending: true };
  if (result.caps) {
    const { caps: capabilities, operations } = result;
    return { status: 'ready', capabilities, operations, adaptationPending: false };
  }
  if (!result.adaptation) {
    const retryAdaptation = () => {
      // An empty answer is kept in the cache, so without this the new reading would only return it
      // again.
      if (backend) dropModelCapabilityCaches(backend);
      setReloads((count) => count + 1);
    };
    return { status: 'unavailable', message: NOTHING_KNOWN, adaptationPending: true, retryAdaptation };
  }
  // The status kept may be that of the model chosen before; it doesn't count for another one.
  const current = adaptation?.identity === identity ? adaptation : undefined;
  // 'ready' counts too: the adaptation is done, and another attempt would be of no use.
  const isUnderWay = current?.status === 'running' || current?.status === 'ready';
  return {
    status: 'unavailable',
    message: current?.message ?? ADAPTER_REQUIRED,
    adaptationPending: true,
    ...(!isUnderWay && {
      // Goes past the set of models already handed on, since here the user asks. If nobody takes
      // the request, it is shown as failed and the button stays.
      retryAdaptation() {
        const isTaken = requestModelAdaptation({ ...request, reason: 'model-selected', retry: true });
        const told = isTaken ? ['running', ADAPTING_AGAIN] : ['failed', NO_ADAPTATION];
        setAdaptation({ identity, status: told[0]!, message: told[1]! });
      },
    }),
  };
}
