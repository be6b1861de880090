// Who answers, and how he is called where there is little room.
export interface AgentModelRecord {
  readonly id: string;
  readonly label?: string;
  readonly kind?: string;
  readonly tier?: string;
  readonly model?: string;
  /**
   * Only a plain false rules a model out. A record that leaves this or the next field undefined
   * can still be chosen.
   */
  readonly enabled?: boolean;
  readonly available?: boolean;
  readonly reason?: string;
}

export interface AgentModelResolution {
  readonly providerId?: string;
  /**
   * Names the rule that found the model; 'configured-default' stands for the built-in default,
   * too. With 'unavailable' there is neither a providerId nor a display.
   */
  readonly reason: 'explicit' | 'configured-default' | 'unavailable';
  readonly display?: AgentModelRecord;
}

export interface AgentModelChoice {
  readonly models: readonly AgentModelRecord[];
  readonly explicitId?: string | undefined;
  readonly configuredDefaultId?: string | undefined;
  /** Whether only a service that is reached over an API may stand in for a choice. */
  readonly requireApiTier?: boolean;
}

const BUILT_IN_DEFAULT = 'opencode-go';
/**
 * Looks for words anywhere in the reason, in either language, so 'Restarting' matches as well. The
 * wording of a reason thus decides the tone that is shown.
 */
const RECOVERING = /恢复|重试|稍后|recover|retry|restart|starting/i;
const GLYPHS: Readonly<Record<string, string>> = {
  'cloud-api': 'remote',
  'local-http': 'local',
  cli: 'local',
  media: 'media',
  connector: 'connector',
};

/**
 * Takes the first selectable model out of the explicit choice, the configured default and the
 * built-in one. The API tier is demanded of the two defaults only, and unless the caller says
 * otherwise. If the explicit one is disabled and the configured one has the tier 'cli', only a
 * built-in default of tier 'api' is left, or else nothing.
 */
export function resolveAgentModel(choice: AgentModelChoice): AgentModelResolution {
  const { models, explicitId, configuredDefaultId, requireApiTier = true } = choice;
  const selectable = models.filter(({ enabled, available }) => enabled !== false && available !== false);
  const explicit = explicitId && selectable.find(({ id }) => id === explicitId);
  if (explicit) return { providerId: explicit.id, reason: 'explicit', display: explicit };
  for (const wanted of [configuredDefaultId, BUILT_IN_DEFAULT]) {
    const found = wanted && selectable.find(({ id }) => id === wanted);
    if (found && (!requireApiTier || found.tier === 'api')) {
      return { providerId: found.id, reason: 'configured-default', display: found };
    }
  }
  return { reason: 'unavailable' };
}

const MAKERS: readonly (readonly [RegExp, string])[] = [
  [/^deepseek-/i, 'DeepSeek '],
  [/^gpt-(\d+(?:\.\d+)*)-?/i, 'GPT-$1 '],
  [/^gemini-/i, 'Gemini '],
  [/^claude-/i, 'Claude '],
];

/**
 * Capitalizes a word, but leaves one that starts with a digit alone, as '4o', and raises a version
 * as a whole, as 'v3' to 'V3'.
 */
function shownWord(word: string): string {
  if (/^v\d/i.test(word) || /^gpt$/i.test(word)) return word.toUpperCase();
  return /^\d/.test(word) ? word : word.charAt(0).toUpperCase() + word.slice(1);
}

/**
 * Reads the first part of the label as the provider and the rest as the model. 'Home ·
 * gpt-4.1-mini' gives the provider 'Home' and the model 'GPT-4.1 Mini'. If nothing follows the
 * provider, the model field is used, and after that the provider's own name.
 */
export function shortenModelLabel({ label = '', model = '' }: Pick<AgentModelRecord, 'label' | 'model'>): {
  provider: string;
  model: string;
} {
  // The lookbehind lets a match begin only at the front of a run of blanks, so a long run isn't
  // tried again from each blank. An empty label leaves no parts, and the default name steps in.
  const [provider = '未命名服务商', ...rest] = label
    .split(/(?<!\s)\s*·\s*/)
    .map((part) => part.trim())
    .filter(Boolean);
  const named = rest.join(' · ') || model.trim() || provider;
  const [pattern, name] = MAKERS.find(([each]) => each.test(named)) ?? [];
  // Turns every hyphen into a blank, even the one just written into 'GPT-4.1'; the last
  // replacement below puts that one back.
  const text = (pattern ? named.replace(pattern, name!) : named).replaceAll(/[-_]+/g, ' ').trim();
  return {
    provider,
    model: text
      .split(/\s+/)
      .map(shownWord)
      .join(' ')
      .replace(/^GPT (?=\d)/, 'GPT-'),
  };
}

export function agentModelPresentation(record: AgentModelRecord | undefined): {
  glyph: string;
  tone: 'available' | 'recovering' | 'unavailable' | 'unknown';
  subtitle: string;
} {
  if (!record) return { glyph: 'agent', tone: 'unknown', subtitle: '未知模型' };
  const { kind = '', available, reason = '', model, label } = record;
  // Matters only where available is false: a model that can be used is shown as available,
  // whatever its reason says.
  const away = RECOVERING.test(reason) ? 'recovering' : 'unavailable';
  return {
    glyph: GLYPHS[kind] ?? 'agent',
    tone: available === false ? away : 'available',
    subtitle: model || label || '未命名模型',
  };
}
