/*
 * Shows a form for each voice program whose setup the backend offers. `load` reads the model
 * catalog and then the runtime candidates, which become the current configuration and the
 * suggestions. A `RuntimeForm` keeps its own draft and replaces it with what a save or a removal
 * answers. After a success it tells the rest of the app that the model catalog has changed.
 */
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import type { NativeAudioCloneConfigurationSnapshot } from '../../../config/contracts/models/voice-clone-runtime.ts';
import { configurationDefaults } from '../../../config/contracts/values/configuration-fields.ts';
import voiceCloning from '../../../config/model-audio-clone.json' with { type: 'json' };
import { useTranslate } from '../../i18n/language.tsx';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';
import { Button } from '../../ui/controls/button.tsx';
import type { SelectOption } from '../../ui/controls/select-option.ts';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { useSettings } from '../settings-context.tsx';
import { SettingsGroup } from '../widgets.tsx';
import { SchemaValueFields } from './schema-value-fields.tsx';

const option = (value: string): SelectOption => ({ value, label: value });
/**
 * A stored configuration goes before the effective one. The spread gives the form a copy, and an
 * empty object if neither is there.
 */
const runtimeOf = ({
  configuration,
  effectiveConfiguration,
}: NativeAudioCloneConfigurationSnapshot): JsonObject => ({ ...(configuration ?? effectiveConfiguration) });

/** The programs that speak with a voice of the user's, where they are installed. */
export function VoiceRuntimesSection() {
  const { backend } = useSettings();
  const [clone, setClone] = useState<NativeAudioCloneConfigurationSnapshot>();
  const [suggestions, setSuggestions] = useState<Record<string, SelectOption[]>>({});
  // Each read fails on its own: without the catalog the first form stays hidden, and without
  // candidates the forms merely lack those suggestions. `clone` is set before the candidates are
  // awaited, so the form need not wait for them.
  const load = useCallback(async () => {
    const { modelCatalog, modelRuntimeCandidates } = backend();
    const catalog = await modelCatalog(undefined, { indexOnly: true }).catch(() => undefined);
    setClone(catalog?.config?.audioClone);
    const found = objectOf(await modelRuntimeCandidates().catch(() => undefined));
    // Cuts the last segment off each audio model's path, with either separator:
    // '/models/voice/a.bin' gives '/models/voice'. Several models in one folder would repeat it,
    // hence the `Set` below.
    const folders = (catalog?.models ?? []).flatMap(({ compatibility, filePath }) =>
      compatibility?.kind === 'audio' && filePath ? [filePath.replace(/[\\/][^\\/]*$/, '')] : [],
    );
    // The keys are the names by which a schema field refers to a list in its `x-ui` source, so
    // they must match the schemas.
    setSuggestions({
      'installed-python': listOf(found.candidates).map((each) => option(textOf(objectOf(each).executable))),
      'selected-model-directory': [...new Set(folders)].map(option),
    });
  }, [backend]);
  useEffect(() => void load(), [load]);

  const { offers, modelCatalogConfigure, qwenAudioRuntimeRegister } = backend();
  // Null as the configuration means removal, which is offered only while there is a
  // `sourceDigest`. The digest read last goes along with the request, so `clone` has to be
  // replaced by each answer or the next request would carry an outdated one.
  const configureClone = async (configuration: JsonObject | null) => {
    const audioClone = { expectedDigest: clone?.sourceDigest ?? null, configuration };
    const answer = (await modelCatalogConfigure({ audioClone } as never)) as ModelCatalogView;
    const changed = answer.config?.audioClone;
    setClone(changed);
    return changed && runtimeOf(changed);
  };
  return (
    <>
      {clone && offers('modelCatalogConfigure') && (
        <RuntimeForm
          title="CosyVoice"
          schema={clone.schema}
          value={runtimeOf(clone)}
          suggestions={suggestions}
          onSave={configureClone}
          onRemove={clone.sourceDigest ? () => configureClone(null) : undefined}
        />
      )}
      {offers('qwenAudioRuntimeRegister') && (
        <RuntimeForm
          title="Qwen3-TTS"
          schema={voiceCloning}
          value={{}}
          suggestions={suggestions}
          onSave={async (configuration) => {
            // The answer of this call is not used; what was sent goes back to the form as the
            // configuration in use.
            await qwenAudioRuntimeRegister({ configuration } as never);
            return configuration;
          }}
        />
      )}
    </>
  );
}

interface RuntimeFormProps {
  title: string;
  schema: JsonObject;
  value: JsonObject;
  suggestions: Record<string, SelectOption[]>;
  /** Both answer what is in use from then on. */
  onSave(configuration: JsonObject): Promise<JsonObject | undefined>;
  onRemove?: (() => Promise<JsonObject | undefined>) | undefined;
}

function RuntimeForm({ title, schema, value, suggestions, onSave, onRemove }: RuntimeFormProps) {
  const t = useTranslate();
  // Only required fields are filled in, so optional ones can stay empty and show the hint about
  // their default.
  const filled = (used: JsonObject) => configurationDefaults(schema, used, { requiredOnly: true });
  // The draft is seeded once, at mount. A later change of `value` does not overwrite what the user
  // has typed.
  const [configuration, setConfiguration] = useState(() => filled(value));
  const { isBusy, problem, attempt } = useAttempt();
  const [done, setDone] = useState('');
  // If `work` throws, `setConfiguration` is not reached and the draft survives for another try. An
  // answer of `undefined`, as after a removal, resets the form to its defaults.
  const run = async (work: () => Promise<JsonObject | undefined>, told: string) => {
    setDone('');
    const isDone = await attempt(async () => setConfiguration(filled((await work()) ?? {})));
    if (!isDone) return;
    tellModelCatalogChanged();
    setDone(told);
  };
  // A problem goes before the success text. The parameter `told` of `button` below is a different
  // thing: the text to show once its work has succeeded.
  const told = problem ?? done;
  const button = (label: string, work: () => Promise<JsonObject | undefined>, told: string): ReactNode => (
    <Button
      size="s"
      disabled={isBusy}
      actionId={`settings.voice-runtime.${title}`}
      onClick={() => void run(work, told)}
    >
      {t(label)}
    </Button>
  );
  return (
    <SettingsGroup title={title}>
      <SchemaValueFields
        schema={schema}
        value={configuration}
        disabled={isBusy}
        suggestions={suggestions}
        onChange={setConfiguration}
      />
      <div className="settings-block settings-actions">
        {button('保存运行环境', () => onSave(configuration), '运行环境已检查并保存。')}
        {onRemove && button('移除运行环境', onRemove, '运行环境已移除。')}
        {told && (
          <span className="settings-feedback" role={problem ? 'alert' : 'status'}>
            {t(told)}
          </span>
        )}
      </div>
    </SettingsGroup>
  );
}
