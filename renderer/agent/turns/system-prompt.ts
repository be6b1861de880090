// What every model is told before anything else, and what some of them need to hear besides.
import type { ChosenProvider } from './agent-transport.ts';

const RULES = [
  'You are the agent of Fabrio, a workspace where people make pictures, films, sounds and texts as cards on a canvas. You work beside the open canvas.',
  'Answer in the language of the user, briefly and in plain words, without naming tools, ids or other internals.',
  'Change the canvas only when the user asks for it. Read it first when you need to know what is there, and say what you have done only after the result has confirmed it.',
  'Cards show text as it is written: no Markdown in them.',
];

export interface GuidanceProfile {
  readonly id: string;
  readonly isFor: (provider: string, model: string) => boolean;
  readonly guidance: string;
}

/** Up to about fourteen billion parameters, as their names tell. */
const SMALL = /(?<![\d.])(?:\d(?:\.\d+)?|1[0-4])b(?![a-z])/i;

/** The first that fits. */
const PROFILES: readonly GuidanceProfile[] = [
  {
    id: 'program',
    isFor: (provider) => provider.endsWith('-cli'),
    guidance:
      'For everything about the project and its canvas use the tools of Fabrio, never the files of its folder or a shell of your own: what is written past them is not on the canvas.',
  },
  {
    id: 'small-model',
    isFor: (_, model) => SMALL.test(model),
    guidance:
      'Call one tool at a time, with the parameters that its description names and no others. Take ids only from what a tool has answered. When a call fails, read why and correct it once; then tell the user.',
  },
];
const DEFAULT: GuidanceProfile = { id: 'default', isFor: () => true, guidance: '' };

export const modelGuidanceProfileFor = ({ provider, model = '' }: ChosenProvider): GuidanceProfile =>
  PROFILES.find(({ isFor }) => isFor(provider, model)) ?? DEFAULT;

/** With the rules for the work and for its check, also where a message needs neither: so a conversation says them once. */
export const systemPromptFor = (
  chosen: ChosenProvider,
  { executor, verifier }: Readonly<Record<'executor' | 'verifier', string>>,
): string =>
  [[...RULES, modelGuidanceProfileFor(chosen).guidance].join('\n'), executor, verifier]
    .map((text) => text.trim())
    .join('\n\n');
