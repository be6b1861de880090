/** What a model that makes media may be asked to do. */
export const GENERATION_OPERATIONS = ['generate', 'edit', 'voice-change'] as const;

export type GenerationOperation = (typeof GENERATION_OPERATIONS)[number];

export const isGenerationOperation = (value: unknown): value is GenerationOperation =>
  (GENERATION_OPERATIONS as readonly unknown[]).includes(value);
