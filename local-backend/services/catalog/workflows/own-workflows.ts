// Which workflows their user has written here. Their folder, and the list of further ones, lie among the projects: with somebody
// else's, others may have come, whose code is read before it runs.
import { join } from 'node:path';
import { listOf } from '../../../../config/contracts/json-values.ts';
import { workflowsAt } from '../../../comfy/imported-workflows.ts';
import { optionalNames } from '../../../files/optional-file.ts';
import { type OwnValues, openOwnValues } from '../../../files/own-marks.ts';
import { readSettingsFile } from '../../../files/settings-file.ts';

/** By the digests of their files. */
export const openOwnWorkflows = (folder: string): OwnValues =>
  openOwnValues('own-workflows', folder, () =>
    optionalNames(folder).flatMap((name) => workflowsAt(join(folder, name))),
  );

export const openOwnWorkflowFolders = (stateFile: string): OwnValues =>
  openOwnValues('own-workflow-folders', stateFile, () => listOf(readSettingsFile(stateFile)?.directories));
