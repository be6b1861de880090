// Cloud providers as data: which models they serve, what they accept, and where the task and the result lie in their
// answers. Page and host refuse the same requests with the same words.

import threeD from '../../media-providers-3d.json' with { type: 'json' };
import audio from '../../media-providers-audio.json' with { type: 'json' };
import image from '../../media-providers-image.json' with { type: 'json' };
import video from '../../media-providers-video.json' with { type: 'json' };
import { failure } from '../failure.ts';
import { isNonBlank, isObject, type JsonObject, textOf, withoutAbsent } from '../json-values.ts';
import { type AudioControlCapabilities, audioControlInputIssue } from '../models/audio-controls.ts';
import type { AudioControlDefinition, AudioControlRange } from '../models/declared-controls.ts';

export type CloudMediaKind = 'image' | 'video' | 'audio' | '3d';

export interface ReferenceRule {
  kind: 'image' | 'audio' | 'video';
  roles: string[];
  /**
   * Counted over all references of this kind, whatever their role.
   */
  maximum: number;
  maximumBytes?: number;
}

export interface CloudCapabilities {
  ratios?: string[];
  resolutions?: string[];
  duration?: AudioControlRange;
}

export interface MediaProviderDeclaration {
  id: string;
  kind: CloudMediaKind;
  models: string[];
  protocol: string;
  /**
   * When present, these rules alone decide about references, and the image limits and roles below
   * are not consulted.
   */
  referenceInputs?: ReferenceRule[];
  /**
   * Without it there is no upper limit.
   */
  images?: number;
  minimumImages?: number;
  /**
   * Without it no role fits, so every reference is refused unless `referenceInputs` is given.
   */
  imageRoles?: string[];
  /**
   * The names that a request may set; a control has to be listed here as well, or its value is
   * refused as unknown.
   */
  parameters?: string[];
  controls?: AudioControlDefinition[];
  promptMaxLength?: number;
  /**
   * One of these with a non-blank value is enough to let the prompt be empty.
   */
  promptOptionalWithParameters?: string[];
  operations?: string[];
  capabilities?: CloudCapabilities;
  /** In place of the above when references are given. */
  imageCapabilities?: CloudCapabilities;
  audioCapabilities?: AudioControlCapabilities;
  audioTask?: 'speech' | 'music' | 'sound-effect';
  voices?: string[];
  manualVoice?: boolean;
  /** With "{model}" for the model. */
  submit: string;
  imageSubmit?: string;
  /** With "{id}" for the task and "{endpoint}" for where it was submitted. */
  query?: string;
  taskPath?: string;
  statusPath?: string;
  outputPath?: string;
  success?: unknown[];
  /** False for one that answers at once. */
  asyncResult?: boolean;
  /** False when there may be tasks from before they had a context. */
  catalog?: boolean;
}

export interface MediaReference {
  kind?: string;
  /**
   * Counts as "reference" when absent.
   */
  role?: string;
}

const REFERENCES_REFUSED = '当前模型不支持这些参考素材的类型、角色或数量，请调整连线后再生成。';

/**
 * The order matters to a lookup without a kind: the first declaration of a provider wins, so its
 * video entry comes before its audio entry.
 */
const tables: readonly { providers: readonly unknown[] }[] = [video, threeD, image, audio];
export const mediaProviderProtocols = tables.flatMap(
  ({ providers }) => providers,
) as readonly MediaProviderDeclaration[];

/**
 * Omitted arguments match everything, so with the provider alone its first declaration is
 * returned. The result is undefined when nothing fits.
 */
export function mediaProviderProtocol(
  providerId: string,
  modelId?: string,
  kind?: string,
): MediaProviderDeclaration | undefined {
  const found = mediaProviderProtocols.find(
    (declared) =>
      declared.id === providerId &&
      (kind === undefined || declared.kind === kind) &&
      (modelId === undefined || declared.models.includes(modelId)),
  );
  // The limits are derived from the model's name: "-t2v" takes no image, "-i2v" exactly one, and
  // any other name none or one. They go into a copy, because the declaration in the table is
  // shared by all callers. Without a model the declaration is returned as it stands.
  if (found?.protocol !== 'wan' || modelId === undefined) return found;
  // The names of its models say whether they start from words or from a picture.
  return {
    ...found,
    images: modelId.includes('-t2v') ? 0 : 1,
    minimumImages: modelId.includes('-i2v') ? 1 : 0,
  };
}

export function assertProviderReferences(
  {
    referenceInputs,
    images = Number.POSITIVE_INFINITY,
    minimumImages = 0,
    imageRoles = [],
  }: MediaProviderDeclaration,
  references: readonly MediaReference[] = [],
): void {
  const roleOf = ({ role = 'reference' }: MediaReference) => role;
  // With `referenceInputs`, each reference needs a rule for both its kind and its role, and no
  // kind may exceed its maximum; there is no minimum, so an empty list passes. Otherwise only
  // images count, and their number must lie between the two limits.
  const fits = referenceInputs
    ? references.every((reference) =>
        referenceInputs.some(
          (rule) => rule.kind === reference.kind && rule.roles.includes(roleOf(reference)),
        ),
      ) &&
      referenceInputs.every(
        (rule) => references.filter(({ kind }) => kind === rule.kind).length <= rule.maximum,
      )
    : references.length >= minimumImages &&
      references.length <= images &&
      references.every((reference) => reference.kind === 'image' && imageRoles.includes(roleOf(reference)));
  if (!fits) throw failure('MEDIA_PROVIDER_REFERENCE_UNSUPPORTED', { text: REFERENCES_REFUSED });
}

export function providerParameterValues(
  { parameters = [], controls = [] }: MediaProviderDeclaration,
  given: unknown,
): JsonObject {
  // Anything falsy counts as no parameters, while other values that aren't objects are an error.
  if (!given) return {};
  if (!isObject(given)) throw new Error('MEDIA_PROVIDER_PARAMETERS_INVALID');
  const values = withoutAbsent(given);
  // Names are checked before values, so a setting left over from another model is reported by
  // name, together with all others like it.
  const unknown = Object.keys(values).filter((key) => !parameters.includes(key));
  if (unknown.length) {
    const text = `当前模型不支持参数：${unknown.join('、')}。请清除旧参数后再生成。`;
    throw failure('MEDIA_PROVIDER_PARAMETERS_UNSUPPORTED', { text });
  }
  // Only values under permitted names get here; they are held against the declared controls, and
  // the issue found becomes the text of the failure.
  const issue = audioControlInputIssue({ controls: values }, { controls });
  if (issue) throw failure('MEDIA_PROVIDER_PARAMETERS_INVALID', { text: issue });
  return values;
}

export function providerPromptValue(
  { promptMaxLength, promptOptionalWithParameters = [] }: MediaProviderDeclaration,
  { prompt: given, controls }: { prompt?: unknown; controls?: unknown } = {},
): string {
  // Trimmed before both checks, so surrounding blanks don't count towards the length, and a prompt
  // of blanks alone is treated as missing.
  const prompt = String(given ?? '').trim();
  if (promptMaxLength && prompt.length > promptMaxLength) throw new Error('MEDIA_PROVIDER_PROMPT_TOO_LONG');
  const isOptional = promptOptionalWithParameters.some(
    (key) => isObject(controls) && isNonBlank(textOf(controls[key])),
  );
  if (!prompt && !isOptional) throw new Error('prompt_required');
  return prompt;
}
