/*
 * Checks how the menu of models is put together from local files, workflows, the native image
 * tool, cloud services and a product registry. Small builders make entries that would be offered
 * as they stand, so a case states just what differs. The entries go through
 * buildGenerationModelOptions, and the ids, labels and their order are compared, since order is
 * how the menu tells what can run. The last test asks workflowMediaKind directly, on which the
 * category of a user's workflow rests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowCatalogEntry } from '../../config/contracts/agents/workflow-catalog.ts';
import type { ModelCompatibility } from '../../config/contracts/models/catalog-view.ts';
import type { ModelProductConfiguration } from '../../config/contracts/models/model-product.ts';
import { projectModelProducts } from '../../config/contracts/models/product-projection.ts';
import { exampleRegistry } from '../../config/contracts/models/registry/example-registry.ts';
import type { ModelProductRegistryCatalog } from '../../config/contracts/models/registry/registry-catalog.ts';
import type { LocalModelRecord } from './catalog/local-model-scanner.ts';
import { buildGenerationModelOptions } from './generation-model-options.ts';
import { workflowMediaKind } from './workflow-media-kind.ts';

/**
 * The defaults meet the conditions of adapterChoice; a change that breaks one of them takes the
 * file out of the menu.
 */
const model = (name: string, changes: Partial<ModelCompatibility> = {}): LocalModelRecord => ({
  id: `id of ${name}`,
  name,
  compatibility: {
    status: 'runtime-configured',
    kind: 'image',
    adapterId: 'a',
    adapterLabel: 'Painter worker',
    ...changes,
  } as ModelCompatibility,
});

const workflow = (title: string, executable = true): WorkflowCatalogEntry =>
  ({
    id: `user:${title}.json`,
    title,
    source: 'user',
    executable,
    nodeTypes: ['KSampler', 'SaveImage'],
  }) as WorkflowCatalogEntry;

/** The shipped example with the weights of one of its two products. */
function registry(): ModelProductRegistryCatalog {
  const configuration = exampleRegistry(['painter', 'absent']) as unknown as ModelProductConfiguration;
  // No weight is listed for `absent`, so that product can't run and the first test finds it after
  // the runnable ones.
  const files = ['painter-weight', 'encoder'].map((id) => ({
    id,
    name: `${id}.safetensors`,
    relativePath: `${id}.safetensors`,
  }));
  const products = projectModelProducts({ ...configuration, disabledProductIds: [] }, files);
  return {
    status: 'valid',
    configurationDigest: 'd',
    products,
    loras: [],
  } as unknown as ModelProductRegistryCatalog;
}

test('the menu offers what can run here, by names that people know, and the rest last', () => {
  // Two of these six get through. `text.gguf` is no kind of media, `part` is a piece of a package,
  // `library` runs on the `comfyui-library` engine and `unknown` has no adapter. `model` says
  // nothing as a name, so the label of its adapter takes its place.
  const models = [
    model('fox.safetensors'),
    model('model.safetensors'),
    model('text.gguf', { kind: 'llm' }),
    model('part.safetensors', { packageDependency: true }),
    model('library.safetensors', { runtimeEngine: 'comfyui-library' }),
    model('unknown.safetensors', { status: 'adapter-required', adapterId: undefined }),
  ];
  // No label is given, so the option falls back to the default one. The copy with `available:
  // false` must vanish, not move to the end.
  const tool = { id: 'codex-native-image', available: true, operations: [], compatibilityModelIds: [] };
  const native = { nativeImageGeneration: true, models: [tool, { ...tool, id: 'off', available: false }] };
  const workflows = [workflow('My fox'), workflow('Of the editor', false)];
  // `film-1` belongs to the program's own service, which isn't among the configured ids, so it
  // lands last.
  const options = buildGenerationModelOptions(models, 'film-1', ['bfl'], workflows, native, registry());
  // Seven that can run come in the order of their sources, then three that can't, again in that
  // order.
  assert.deepEqual(
    options.map(({ id, label, category }) => [id, label, category]),
    [
      ['painter', 'Product painter', 'image'],
      ['id of fox.safetensors', 'fox', 'image'],
      ['id of model.safetensors', 'Painter worker', 'image'],
      ['workflow:user:My fox.json', 'My fox', 'image'],
      ['codex-native-image', 'Codex 图片工具', 'image'],
      ['flux-2-pro', 'flux-2-pro', 'image'],
      ['flux-kontext-pro', 'flux-kontext-pro', 'image'],
      ['absent', 'Product absent', 'image'],
      ['workflow:user:Of the editor.json', 'Of the editor', 'image'],
      ['film-1', 'film-1', 'video'],
    ],
  );
  assert.equal(options[0]!.product?.configurationDigest, 'd');
});

test('without ComfyUI, what runs on it comes after all that needs none, and says what it lacks', () => {
  const offered = (lacksComfy: boolean) =>
    buildGenerationModelOptions(
      [model('fox.safetensors')],
      '',
      ['bfl'],
      [workflow('My fox')],
      undefined,
      undefined,
      {
        lacksComfy,
      },
    ).map((option) => [option.id, option.lacksComfy]);
  // With ComfyUI the workflow stands second, before the cloud models, and carries no flag.
  assert.deepEqual(offered(false)[1], ['workflow:user:My fox.json', undefined]);
  assert.deepEqual(offered(true), [
    ['id of fox.safetensors', undefined],
    ['flux-2-pro', undefined],
    ['flux-kontext-pro', undefined],
    ['workflow:user:My fox.json', true],
  ]);
});

test('what comes with the application is offered once, by its own name', () => {
  // The source `bundled` keeps it out of the user's workflows, so it can enter the menu just once,
  // through its bundle.
  const shipped = {
    ...workflow('text-to-image'),
    id: 'bundled:text-to-image.json',
    source: 'bundled',
  } as const;
  const offered = (workflows: WorkflowCatalogEntry[], allowLegacyBundles: boolean) =>
    buildGenerationModelOptions([], '', [], workflows, undefined, undefined, { allowLegacyBundles }).map(
      ({ id, workflowId }) => [id, workflowId],
    );
  assert.deepEqual(offered([shipped], true), [['text-to-image', 'bundled:text-to-image.json']]);
  assert.deepEqual(offered([shipped], false), []);
  // A bundle whose workflow isn't in the catalogue isn't offered, even when bundles are allowed.
  assert.deepEqual(offered([], true), []);
});

test('a workflow is offered for what it saves', () => {
  // What is saved outranks what is loaded or previewed, and a saved video outranks a saved image.
  // A preview counts where nothing is saved; a loader alone gives no kind.
  const cases: [nodeTypes: string[], kind: string | undefined][] = [
    [['SaveImage', 'LoadVideo'], 'image'],
    [['SaveVideo', 'SaveImage', 'PreviewAudio'], 'video'],
    [['VHS_VideoCombine', 'LoadImage'], 'video'],
    [['SaveAudioMP3', 'PreviewImage'], 'audio'],
    [['SaveGLB', 'PreviewImage'], '3d'],
    [['LoadImage', 'PreviewImage'], 'image'],
    [['LoadImage', 'KSampler'], undefined],
  ];
  for (const [nodeTypes, kind] of cases) assert.equal(workflowMediaKind(nodeTypes), kind, nodeTypes.join());
});
