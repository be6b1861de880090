// A record of the user's may say that a model runs on the ComfyUI that lies around it, or from where its files are fetched. It may have
// come with somebody else's projects, and so may that program, or another file under the model's name: both count only as they were set
// here.
import { isObject, listOf } from '../../../config/contracts/json-values.ts';
import type { ArtifactFile, ModelProductFragment } from '../../../config/contracts/models/model-product.ts';
import { openOwnValues } from '../../files/own-marks.ts';

type Profile = NonNullable<ModelProductFragment['executionProfiles']>[number];
type Artifact = NonNullable<ModelProductFragment['artifacts']>[number];

const chosenIn = ({ id, runtimeSelection }: Profile) => [id, runtimeSelection];
const filesIn = ({ files }: Artifact) => listOf(files).filter(isObject);
const fetchedIn = (artifact: Artifact) => [artifact.id, filesIn(artifact)];

function withoutSource(file: ArtifactFile): ArtifactFile {
  if (!isObject(file)) return file;
  const { source: _theirs, ...rest } = file;
  return rest;
}

/** Files may hold anything. */
const rowsIn = (fragment: ModelProductFragment, name: 'executionProfiles' | 'artifacts') =>
  isObject(fragment) ? listOf(fragment[name]).filter(isObject) : [];
const profilesIn = (fragment: ModelProductFragment): Profile[] =>
  (rowsIn(fragment, 'executionProfiles') as unknown as Profile[]).filter(
    ({ runtimeSelection }) => runtimeSelection !== undefined,
  );
const artifactsIn = (fragment: ModelProductFragment): Artifact[] =>
  (rowsIn(fragment, 'artifacts') as unknown as Artifact[]).filter((artifact) =>
    filesIn(artifact).some(({ source }) => source !== undefined),
  );

export function openOwnRuntimes(file: string, present: () => ModelProductFragment) {
  const own = openOwnValues('own-product-runtimes', file, () => profilesIn(present()).map(chosenIn));
  const ownFiles = openOwnValues('own-product-files', file, () => artifactsIn(present()).map(fetchedIn));
  return Object.freeze({
    /** All that it says, but for what others have chosen: there the user's own ComfyUI is meant, and nothing is fetched. */
    ownIn(fragment: ModelProductFragment): ModelProductFragment {
      const profiles = profilesIn(fragment).filter((profile) => !own.has(chosenIn(profile)));
      const artifacts = artifactsIn(fragment).filter((artifact) => !ownFiles.has(fetchedIn(artifact)));
      return {
        ...fragment,
        ...(profiles.length > 0 && {
          executionProfiles: fragment.executionProfiles!.map((profile) => {
            if (!profiles.includes(profile)) return profile;
            const { runtimeSelection: _theirs, ...rest } = profile;
            return rest;
          }),
        }),
        ...(artifacts.length > 0 && {
          artifacts: fragment.artifacts!.map((artifact) =>
            artifacts.includes(artifact)
              ? { ...artifact, files: artifact.files.map(withoutSource) }
              : artifact,
          ),
        }),
      };
    },
    note(fragment: ModelProductFragment): void {
      for (const profile of profilesIn(fragment)) own.add(chosenIn(profile));
      for (const artifact of artifactsIn(fragment)) ownFiles.add(fetchedIn(artifact));
    },
  });
}
