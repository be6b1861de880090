// What the dialog about model files says of them. Files are only listed: none is loaded.
import type { Failure } from '../../../config/contracts/failure.ts';
import type { ListedModel, ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import type { ModelAutoAdaptationStatus } from '../../model-routes/model-adaptation.ts';

const NEEDS_ADAPTER: readonly unknown[] = ['adapter-required', 'unrecognized'];
const UNDER_WAY: readonly unknown[] = ['running', 'waiting-input', 'cancelling'];
const STILL_RUNNING: readonly unknown[] = [
  'MODEL_AUTO_ADAPTATION_CANCEL_UNCONFIRMED',
  'MODEL_AUTO_ADAPTATION_ALREADY_RUNNING',
];
const OVER: readonly unknown[] = ['failed', 'blocked', 'cancelled'];

export const needsAdapter = ({ compatibility }: ListedModel): boolean =>
  NEEDS_ADAPTER.includes(compatibility?.status);

/** Each folder once, in the order in which they were named. */
export const joinedFolders = (folders: readonly string[]): string => [...new Set(folders)].join(';');

export interface IndexCount extends Readonly<Record<string, number>> {
  readonly files: number;
  readonly ready: number;
  readonly open: number;
}

export const countModels = ({ models }: Pick<ModelCatalogView, 'models'>): IndexCount => ({
  files: models.length,
  ready: models.filter(({ compatibility }) => compatibility?.status === 'runtime-configured').length,
  open: models.filter(needsAdapter).length,
});

/** What can be done about a file now. */
export function adaptationChoice(
  model: ListedModel,
  told: ModelAutoAdaptationStatus | undefined,
): 'cancel' | 'cancelling' | 'retry' | 'begin' | undefined {
  if (told?.taskId && (UNDER_WAY.includes(told.status) || STILL_RUNNING.includes(told.code))) {
    return told.status === 'cancelling' ? 'cancelling' : 'cancel';
  }
  if (OVER.includes(told?.status)) return 'retry';
  return !told && needsAdapter(model) ? 'begin' : undefined;
}

/** Each part of such a model has a folder, in which its weights always have the same name. */
const PACKAGE_PART = /^(.+)[\\/](?:unet|transformer)[\\/]diffusion_pytorch_model[^\\/]*$/;

/** A folder that is a model as a whole, with what is known of its preparation. */
export interface ModelPackageEntry {
  readonly root: string;
  readonly name: string;
  readonly record?: ModelPackageRecord;
}

export interface ModelPackageRecord {
  readonly packageName: string;
  readonly packageRoot?: string;
  readonly status: string;
  readonly reason?: string;
  readonly workflowId?: string;
  readonly dependencyPlan?: { readonly pythonPackages?: readonly string[] };
}

export function modelPackageEntries(
  models: readonly ListedModel[],
  records: readonly ModelPackageRecord[],
): ModelPackageEntry[] {
  const found = models.flatMap(({ diffusersPackage, filePath }) => {
    return diffusersPackage?.root ?? PACKAGE_PART.exec(filePath)?.[1] ?? [];
  });
  const prepared = records.flatMap(({ packageRoot }) => packageRoot ?? []);
  return [...new Set([...found, ...prepared])].map((root) => {
    const record = records.find((each) => each.packageRoot === root);
    return { root, name: root.split(/[\\/]/).findLast(Boolean) ?? root, ...(record && { record }) };
  });
}

/** Why a package has no workflow yet, by the code of its sentence. */
export const packageNeed = ({ reason = '', dependencyPlan }: ModelPackageRecord): Failure => ({
  code: `package_${reason}`,
  values: { packages: dependencyPlan?.pythonPackages?.join('、') ?? '' },
});
