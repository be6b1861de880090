// Picture tools that need no back end but the picture program itself, listed like the others: only what works is offered.
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import { findProjection, findRepairModel, type RepairFolders } from './repair-model.ts';

export interface OwnPictureTool {
  readonly id: string;
  readonly label: string;
  readonly actions: readonly string[];
  readonly available: boolean;
}

export function ownPictureTools(
  hasProgram: boolean,
  managedRoot: string,
  folders: RepairFolders,
): OwnPictureTool[] {
  const repairs = Object.entries(IMAGE_PROCESSING.actions).filter(
    ([id, { repairDeclaration }]) => repairDeclaration !== undefined && id !== 'image.outpaint',
  );
  const canRepair = (id: string, declaration: string | undefined) => {
    try {
      if (id === 'image.panorama-repair') {
        findProjection(IMAGE_PROCESSING.panoramaRepair.projectionDirectory, managedRoot);
      }
      return Boolean(findRepairModel(declaration, managedRoot, folders));
    } catch {
      return false;
    }
  };
  return [
    { id: 'picture-program', label: '图片合成', actions: ['image.annotate'], available: hasProgram },
    ...repairs.map(([id, { repairDeclaration }]) => ({
      id: `picture-repair:${id}`,
      label: '图片修补',
      actions: [id],
      available: hasProgram && canRepair(id, repairDeclaration),
    })),
  ];
}
