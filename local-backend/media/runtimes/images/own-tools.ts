// Picture tools that need no back end but the picture program itself, listed like the others.
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import { findProjection, findRepairModels, type RepairFolders } from './repair-model.ts';

export interface OwnPictureTool {
  readonly id: string;
  readonly label: string;
  readonly actions: readonly string[];
  readonly available: boolean;
  /** What it lacks. */
  readonly problem?: Failure;
}

/**
 * Each entry is worked out anew at every call, so a model added to a folder counts from the next
 * one.
 */
export function ownPictureTools(
  /** Why the program itself can't be started. */
  noProgram: Failure | undefined,
  managedRoot: string,
  folders: RepairFolders,
): OwnPictureTool[] {
  const repairs = Object.entries(IMAGE_PROCESSING.actions).filter(
    ([id, { repairDeclaration }]) => repairDeclaration !== undefined && id !== 'image.outpaint',
  );
  // The finders run only for what they throw. Their findings are dropped, and an error becomes the
  // tool's problem.
  const lackOf = (id: string, declaration: string | undefined): Failure | undefined => {
    try {
      // This repair needs a projection besides its models. It is looked for first, so its lack is
      // told even when models are missing too.
      if (id === 'image.panorama-repair') {
        findProjection(IMAGE_PROCESSING.panoramaRepair.projectionDirectory, managedRoot, folders);
      }
      findRepairModels(declaration, managedRoot, folders);
      return undefined;
    } catch (error) {
      return failureOf(error);
    }
  };
  // Both fields come from the same value, so an available tool has no problem and an unavailable
  // one has its reason.
  const listed = (id: string, label: string, actions: string[], problem: Failure | undefined) => ({
    ...{ id, label, actions, available: !problem },
    ...(problem && { problem }),
  });
  // Where the program can't start, every tool gets that reason and the model folders aren't
  // searched.
  return [
    listed('picture-program', '图片合成', ['image.annotate'], noProgram),
    ...repairs.map(([id, { repairDeclaration }]) =>
      listed(`picture-repair:${id}`, '图片修补', [id], noProgram ?? lackOf(id, repairDeclaration)),
    ),
  ];
}
