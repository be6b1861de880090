// Whether the weights that the registry declares are on this machine, told from the index of model files alone.
import type { ModelCatalogEntry } from './catalog-entry.ts';
import { modelCatalogRootsFor } from './catalog-roots.ts';
import type {
  ArtifactFile,
  CapabilityProfile,
  ConfiguredProduct,
  ExecutionProfile,
  ModelArtifact,
  ModelComponent,
  ModelProductConfiguration,
} from './model-product.ts';

/** In the order of weight: of several files or parts, the first of these that any has is the status of the whole. */
const STATUSES = ['missing', 'ambiguous', 'mismatch', 'unverified', 'indexed'] as const;
export type ArtifactStatus = (typeof STATUSES)[number];

/** What is read of an entry of the model index. */
export type IndexedModel = Partial<ModelCatalogEntry> &
  Pick<ModelCatalogEntry, 'id'> & {
    /** Known once the whole file was hashed. */
    readonly contentSha256?: string;
  };

export interface ArtifactAvailability {
  readonly artifactId: string;
  readonly status: ArtifactStatus;
  /** Every indexed file that matched. */
  readonly modelIds: readonly string[];
  /** What isn't here, each below the folder in which ComfyUI looks for it. */
  readonly missingFiles?: readonly string[];
  /** Their size, as far as it is known. */
  readonly missingBytes?: number;
  /** Where there are several of one name: nobody can tell which is meant. */
  readonly sameNamedFiles?: readonly string[];
  /** They have the name, but not the size. */
  readonly otherFiles?: readonly string[];
}

export interface ComponentResolution extends ArtifactAvailability {
  readonly role: string;
  /** Only where there are alternatives: the main one first. */
  readonly candidateArtifactIds?: readonly string[];
  readonly candidates?: readonly ArtifactAvailability[];
}

/** A product as menus, inspection and runs see it. */
export interface ModelProduct extends ConfiguredProduct {
  readonly status: 'disabled' | ArtifactStatus;
  readonly primary: ArtifactAvailability;
  readonly dependencies: readonly ComponentResolution[];
  readonly runtimeVerified: false;
  /** Former ids under which this very weight was stored. */
  readonly compatibilityModelIds: readonly string[];
  readonly capabilityProfile: CapabilityProfile;
  readonly executionProfile: ExecutionProfile;
}

/** The indexed files that a declaration means, in the order of the index. */
export function matchArtifactFile<Model extends IndexedModel>(
  file: ArtifactFile,
  models: readonly Model[],
): Model[] {
  return artifactFileMatcher(models)(file);
}

/** The same for many declarations: what is read of the index is read once. */
export function artifactFileMatcher<Model extends IndexedModel>(
  models: readonly Model[],
): (file: ArtifactFile) => Model[] {
  const places = models.map(located);
  return (file) => matchesOf(file, places);
}

export function artifactAvailability(
  artifact: Pick<ModelArtifact, 'id' | 'files'>,
  models: readonly IndexedModel[],
): ArtifactAvailability {
  return availabilityAmong(artifact, models.map(located));
}

export function resolveModelProductComponents(
  configuration: Pick<ModelProductConfiguration, 'artifacts' | 'componentSets'>,
  componentSetId: string,
  models: readonly IndexedModel[],
): ComponentResolution[] {
  return componentsOf(configuration, componentSetId, availabilityReader(configuration, models));
}

export function projectModelProducts(
  configuration: ModelProductConfiguration,
  models: readonly IndexedModel[],
): ModelProduct[] {
  const availabilityOf = availabilityReader(configuration, models);
  const disabled = new Set(configuration.disabledProductIds);
  const capabilityProfiles = new Map(configuration.capabilityProfiles.map((record) => [record.id, record]));
  const executionProfiles = new Map(configuration.executionProfiles.map((record) => [record.id, record]));
  return configuration.products.map((product) => {
    const primary = availabilityOf(product.primaryArtifactId);
    const dependencies = componentsOf(configuration, product.componentSetId, availabilityOf);
    return {
      ...product,
      status: disabled.has(product.id)
        ? 'disabled'
        : worst([primary, ...dependencies].map(({ status }) => status)),
      primary,
      dependencies,
      runtimeVerified: false,
      compatibilityModelIds: configuration.aliases
        .filter(
          ({ productId, primaryArtifactId }) =>
            productId === product.id && primaryArtifactId === product.primaryArtifactId,
        )
        .map(({ id }) => id),
      capabilityProfile: capabilityProfiles.get(product.capabilityProfileId)!,
      executionProfile: executionProfiles.get(product.executionProfileId)!,
    };
  });
}

type AvailabilityOf = (artifactId: string) => ArtifactAvailability;

/** Many products share their parts: each artifact is looked up once. */
function availabilityReader(
  { artifacts }: Pick<ModelProductConfiguration, 'artifacts'>,
  models: readonly IndexedModel[],
): AvailabilityOf {
  const declared = new Map(artifacts.map((artifact) => [artifact.id, artifact]));
  const places = models.map(located);
  const known = new Map<string, ArtifactAvailability>();
  return (artifactId) => {
    const availability = known.get(artifactId) ?? availabilityAmong(declared.get(artifactId)!, places);
    known.set(artifactId, availability);
    return availability;
  };
}

function componentsOf(
  { componentSets }: Pick<ModelProductConfiguration, 'componentSets'>,
  componentSetId: string,
  availabilityOf: AvailabilityOf,
): ComponentResolution[] {
  const set = componentSets.find(({ id }) => id === componentSetId);
  return (set?.components ?? []).map((component) => resolvedComponent(component, availabilityOf));
}

/** Only a missing weight gives way to an alternative: any other fault stays to be seen. */
function resolvedComponent(
  { role, artifactId, alternativeArtifactIds }: ModelComponent,
  availabilityOf: AvailabilityOf,
): ComponentResolution {
  const candidateArtifactIds = [artifactId, ...(alternativeArtifactIds ?? [])];
  const candidates = candidateArtifactIds.map(availabilityOf);
  const selected = candidates.find(({ status }) => status !== 'missing') ?? candidates[0]!;
  return { role, ...selected, ...(alternativeArtifactIds && { candidateArtifactIds, candidates }) };
}

function availabilityAmong(
  { id, files }: Pick<ModelArtifact, 'id' | 'files'>,
  places: readonly LocatedModel[],
): ArtifactAvailability {
  const matches = files.map((file) => matchesOf(file, places));
  const missing = files.filter((_, index) => matches[index]!.length === 0);
  const missingFiles = missing.flatMap(placeInComfy);
  const missingBytes = missing.reduce((sum, { bytes, source }) => sum + (bytes ?? source?.bytes ?? 0), 0);
  const statuses = files.map((file, index) => fileStatus(file, matches[index]!));
  const filesThatAre = (status: ArtifactStatus) =>
    matches.filter((_, index) => statuses[index] === status).flatMap((found) => found.map(pathOf));
  const sameNamedFiles = filesThatAre('ambiguous');
  const otherFiles = filesThatAre('mismatch');
  return {
    artifactId: id,
    status: worst(statuses),
    modelIds: [...new Set(matches.flat().map((model) => model.id))],
    ...(missingFiles.length > 0 && { missingFiles }),
    ...(missingBytes > 0 && { missingBytes }),
    ...(sameNamedFiles.length > 0 && { sameNamedFiles }),
    ...(otherFiles.length > 0 && { otherFiles }),
  };
}

const pathOf = ({ filePath, relativePath, id }: IndexedModel): string => filePath ?? relativePath ?? id;

function placeInComfy({ relativePath, runtimeCategories }: ArtifactFile): string[] {
  if (relativePath === undefined) return [];
  const folder = relativePath.includes('/') ? undefined : runtimeCategories?.[0];
  return [folder ? `${folder}/${relativePath}` : relativePath];
}

const worst = (statuses: readonly ArtifactStatus[]): ArtifactStatus =>
  STATUSES.find((status) => statuses.includes(status)) ?? 'indexed';

function fileStatus({ bytes, sha256 }: ArtifactFile, matches: readonly IndexedModel[]): ArtifactStatus {
  const [model] = matches;
  if (!model) return 'missing';
  if (matches.length > 1) return 'ambiguous';
  const size = model.fileSizeBytes;
  if (bytes !== undefined && Number.isFinite(size) && size !== bytes) return 'mismatch';
  if (sha256 === undefined) return 'indexed';
  const digest = contentDigestOf(model);
  if (!digest) return 'unverified';
  return digest.toLowerCase() === sha256.toLowerCase() ? 'indexed' : 'mismatch';
}

function contentDigestOf({ contentSha256, integrity }: IndexedModel): string | undefined {
  const kind: string | undefined = integrity?.kind;
  return contentSha256 ?? (kind === 'content-sha256' ? integrity?.sha256 : undefined);
}

// Windows paths compare ignoring case, all others exactly.
const isWindowsPath = (path: string): boolean => /^(?:[a-z]:\/|\/\/)/i.test(path);
const normalized = (path: string | undefined): string => (path ?? '').replaceAll('\\', '/');
const identityOf = (path: string): string => (isWindowsPath(path) ? path.toLowerCase() : path);
const withoutEnd = (root: string): string => root.replace(/(?<!\/)\/+$/, '');

/** An entry with its paths in the forms that are compared: every declaration is held against every entry. */
interface LocatedModel<Model extends IndexedModel = IndexedModel> {
  readonly model: Model;
  readonly paths: readonly string[];
  readonly identities: readonly string[];
  readonly root: string;
  readonly relativePath: string;
}

function located<Model extends IndexedModel>(model: Model): LocatedModel<Model> {
  const relativePath = normalized(model.relativePath);
  const paths = [normalized(model.filePath) || relativePath, ...(model.indexedPaths ?? []).map(normalized)];
  const root = withoutEnd(identityOf(normalized(model.root)));
  return { model, paths, identities: paths.map(identityOf), root, relativePath };
}

function matchesOf<Model extends IndexedModel>(
  file: ArtifactFile,
  places: readonly LocatedModel<Model>[],
): Model[] {
  const declared = declarationOf(file);
  const found = places.filter((place) => isDeclared(declared, place));
  const canHaveMoved = declared.configuredPath !== undefined && file.modelId === undefined;
  const matching = found.length || !canHaveMoved ? found : places.filter((place) => isMoved(declared, place));
  return matching.map(({ model }) => model);
}

interface Declaration {
  readonly file: ArtifactFile;
  readonly root: string;
  readonly relativePath: string;
  readonly pathSuffix: string;
  /** The whole path, where root and path are given. */
  readonly configuredPath?: string;
}

function declarationOf(file: ArtifactFile): Declaration {
  const root = normalized(file.root);
  const relativePath = normalized(file.relativePath);
  const declaration = { file, root: identityOf(root), relativePath, pathSuffix: normalized(file.pathSuffix) };
  if (!root || !relativePath) return declaration;
  return { ...declaration, configuredPath: identityOf(`${withoutEnd(root)}/${relativePath}`) };
}

const endsIn = (path: string, end: string): boolean => path === end || path.endsWith(`/${end}`);

function isDeclared(
  { file, root, relativePath, pathSuffix, configuredPath }: Declaration,
  place: LocatedModel,
): boolean {
  const { model, paths, identities } = place;
  if (file.modelId !== undefined && model.id !== file.modelId) return false;
  if (pathSuffix && !paths.some((path) => endsIn(path, pathSuffix))) return false;
  if (configuredPath !== undefined && identities.includes(configuredPath)) return true;
  if (root && (!model.root || place.root !== withoutEnd(root))) return false;
  if (!relativePath) return true;
  if (relativePath.includes('/')) return place.relativePath === relativePath;
  return (model.name || place.relativePath.split('/').at(-1)) === relativePath;
}

/** After the whole folder moved, what a live scan found at the same place below it counts as the file. */
function isMoved(
  { file, relativePath, pathSuffix }: Declaration,
  { model, identities }: LocatedModel,
): boolean {
  const ends = (path: string, end: string) => endsIn(path, isWindowsPath(path) ? end.toLowerCase() : end);
  return (
    Boolean(modelCatalogRootsFor(model)?.length) &&
    (file.bytes === undefined || model.fileSizeBytes === file.bytes) &&
    identities.some((path) => ends(path, relativePath) && (!pathSuffix || ends(path, pathSuffix)))
  );
}
