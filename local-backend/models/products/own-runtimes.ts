// A record of the user's may say that a model runs on the ComfyUI that lies around it. The file may have come with somebody else's
// projects, and so may that program: it counts only as it was set here.
import { isObject, listOf } from '../../../config/contracts/json-values.ts';
import type { ModelProductFragment } from '../../../config/contracts/models/model-product.ts';
import { openOwnValues } from '../../files/own-marks.ts';

type Profile = NonNullable<ModelProductFragment['executionProfiles']>[number];

const chosenIn = ({ id, runtimeSelection }: Profile) => [id, runtimeSelection];

/** Files may hold anything. */
const profilesIn = (fragment: ModelProductFragment): Profile[] =>
  isObject(fragment)
    ? (listOf(fragment.executionProfiles).filter(isObject) as unknown as Profile[]).filter(
        ({ runtimeSelection }) => runtimeSelection !== undefined,
      )
    : [];

export function openOwnRuntimes(file: string, present: () => ModelProductFragment) {
  const own = openOwnValues('own-product-runtimes', file, () => profilesIn(present()).map(chosenIn));
  return Object.freeze({
    /** All that it says, but for runtimes that others have chosen: there the user's own ComfyUI is meant. */
    ownIn(fragment: ModelProductFragment): ModelProductFragment {
      const foreign = profilesIn(fragment).filter((profile) => !own.has(chosenIn(profile)));
      if (foreign.length === 0) return fragment;
      const executionProfiles = fragment.executionProfiles!.map((profile) => {
        if (!foreign.includes(profile)) return profile;
        const { runtimeSelection: _theirs, ...rest } = profile;
        return rest;
      });
      return { ...fragment, executionProfiles };
    },
    note(fragment: ModelProductFragment): void {
      for (const profile of profilesIn(fragment)) own.add(chosenIn(profile));
    },
  });
}
