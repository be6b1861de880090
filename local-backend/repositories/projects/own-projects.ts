// Which projects were there before they were signed: they count as begun here until their first save.
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { type OwnMarks, openOwnMarks } from '../../files/own-marks.ts';
import { OWN_PROJECTS, signFolder } from './known-folder.ts';

/** Opened first, when somebody else's can't have come yet. */
export const openOwnProjects = (projectsRoot: string): OwnMarks =>
  openOwnMarks(OWN_PROJECTS, projectsRoot, () => {
    signFolder(projectsRoot);
    return optionalNames(projectsRoot).filter((name) => PROJECT_ID.test(name));
  });
