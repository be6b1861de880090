// Skills that clean up pictures, films and sounds declare what they need; their routes come before those of all others.
import type { RouteCapability } from '../../../config/contracts/agents/agent-tools.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isText } from '../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';

export interface CleanupSkill {
  readonly name: string;
  readonly title: string;
  readonly cleanup?: {
    readonly kind: 'image' | 'video' | 'audio';
    readonly tasks?: readonly { readonly actionId?: string }[];
    readonly requiredCapabilities?: readonly unknown[];
    readonly triggers?: readonly string[];
  };
}

const KINDS = ['image', 'video', 'audio'] as const;
/**
 * Typed as unknown so that `includes` takes unchecked values, while `satisfies` still holds each
 * entry to the contract's list of capabilities.
 */
const CAPABILITIES: readonly unknown[] = [
  'canvas',
  'media',
  'clip',
  'capability',
] satisfies RouteCapability[];

const invalid = (code: string, what: string) => failure(code, { text: `${code}:${what}` });

/** Nothing for a skill that cleans up nothing. */
export function mediaCleanupCapabilities(
  skills: readonly CleanupSkill[],
  name: string,
): RouteCapability[] | undefined {
  const declared = skills.find((skill) => skill.name === name)?.cleanup;
  if (!declared) return undefined;
  // A missing list becomes an empty one, and an empty one fails the check below: a skill that
  // declares a cleanup has to name at least one capability.
  const { requiredCapabilities: needed = [] } = declared;
  // Not empty, no duplicates, and only known names. With ['media', 'media'] the length is 2 but
  // the set holds 1, so it is refused.
  const isSound =
    needed.length > 0 &&
    new Set(needed).size === needed.length &&
    needed.every((each) => CAPABILITIES.includes(each));
  if (!isSound) throw invalid('MEDIA_CLEANUP_CAPABILITIES_INVALID', name);
  return [...needed] as RouteCapability[];
}

/**
 * The first skill of a kind speaks for it; later ones of the same kind are not looked at. A
 * missing task list throws, an empty one passes.
 */
export function mediaCleanupDeclaration(skills: readonly CleanupSkill[], kind: (typeof KINDS)[number]) {
  const skill = skills.find(({ cleanup }) => cleanup?.kind === kind);
  const tasks = skill?.cleanup?.tasks;
  if (!skill || !tasks) throw invalid('MEDIA_CLEANUP_DECLARATION_MISSING', kind);
  for (const { actionId } of tasks) {
    // A task without a text id passes unchecked. An id for which no spec is found has no kind
    // either, so it throws just like one of another kind.
    if (isText(actionId) && mediaActionSpec(actionId)?.kind !== kind) {
      throw invalid('MEDIA_CLEANUP_ACTION_INVALID', actionId);
    }
  }
  return { name: skill.name, title: skill.title, kind, tasks };
}

/**
 * All three kinds have to be declared: one that is missing throws, and no route at all comes back.
 */
export const mediaCleanupSkillRoutes = (skills: readonly CleanupSkill[]) =>
  KINDS.map((kind) => {
    const { name } = mediaCleanupDeclaration(skills, kind);
    // Triggers and capabilities are looked up by name again, so names have to be unique among the
    // skills. Without triggers the route is kept with an empty list.
    const triggers = skills.find((skill) => skill.name === name)?.cleanup?.triggers ?? [];
    return {
      id: name,
      version: '1.0.0',
      priority: 110,
      requiredCapabilities: mediaCleanupCapabilities(skills, name)!,
      triggers: triggers.map((pattern) => new RegExp(pattern, 'iu')),
      excludes: [],
    };
  });
