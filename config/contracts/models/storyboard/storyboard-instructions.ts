// What a storyboard's instruction says about every frame, and what only about the sequence as a whole.
import recipes from '../../../image-action-recipes.json' with { type: 'json' };
import { isTextUpTo } from '../../json-values.ts';

export interface InstructionScopePolicy {
  readonly frameMaximumLength?: number;
  readonly planMaximumLength: number;
  readonly instructionScope: {
    readonly clauseSeparator: string;
    readonly sequenceClausePatterns: readonly string[];
    readonly legacyLayoutPrefixes: readonly string[];
  };
}

export interface InstructionScope {
  readonly sequenceInstruction: string;
  readonly sharedCreativeDirection: string;
  readonly sequenceDirectives: readonly string[];
}

/**
 * Only an instruction from before there were texts for single shots is split by its words (`legacySequence`). Any other is
 * what its author made of it.
 */
export function scopeStoryboardInstructions(
  value: unknown,
  { legacySequence = false }: { readonly legacySequence?: boolean } = {},
  policy: InstructionScopePolicy = recipes.storyboard,
): InstructionScope {
  if (!isTextUpTo(value, policy.frameMaximumLength ?? policy.planMaximumLength)) {
    throw new Error('STORYBOARD_SEQUENCE_INSTRUCTION_INVALID');
  }
  const directives: string[] = [];
  const creative: string[] = [];
  if (legacySequence) {
    const { clauseSeparator, sequenceClausePatterns, legacyLayoutPrefixes } = policy.instructionScope;
    const sequence = sequenceClausePatterns.map((pattern) => new RegExp(pattern, 'iu'));
    const layout = legacyLayoutPrefixes.map((pattern) => new RegExp(pattern, 'iu'));
    const isDirective = (text: string) => sequence.some((pattern) => pattern.test(text));
    const clauses = value.split(new RegExp(clauseSeparator, 'u')).map((clause) => (clause ?? '').trim());
    for (const clause of clauses.filter(Boolean)) {
      const content = layout
        .reduce((text, prefix) => text.replace(prefix, ''), clause)
        .replace(/\s{2,}/g, ' ')
        .trim();
      const isWhole = isDirective(clause) || isDirective(content);
      if (isWhole || content !== clause) directives.push(clause);
      if (!isWhole && content) creative.push(content);
    }
  }
  return {
    sequenceInstruction: value,
    sharedCreativeDirection: directives.length ? creative.join(', ') : value,
    sequenceDirectives: directives,
  };
}
