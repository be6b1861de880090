/*
 * Draws the small face of a role as its avatar image or, until a URL for it is there, as a letter
 * on the given color. It is hidden from screen readers, so the name has to be told by what stands
 * around it.
 */
import type { CSSProperties } from 'react';
import type { AudioDialogueRole } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { shownRoleName } from '../draft/script-edits.ts';

export interface RoleFaceProps {
  projectId: string;
  /** Absent for a line that nobody in particular speaks. */
  role: AudioDialogueRole | undefined;
  color: string;
}

/** The picture of a role, else the first sign of its name. */
export function RoleFace({ projectId, role, color }: RoleFaceProps) {
  const t = useTranslate();
  const { url } = useProjectAssetObjectUrl(projectId, {
    id: role?.id ?? '',
    type: 'image',
    assetId: role?.avatarAssetId,
    data: { assetId: role?.avatarAssetId },
  });
  // Taking a string apart goes by code points, so a simple emoji isn't cut in half. A blank name
  // or no role gives '?'.
  const [initial = '?'] = role ? shownRoleName(role, t).trim() : '';
  return (
    <span
      className="dialogue-face"
      data-empty={role === undefined || undefined}
      style={{ '--dialogue-color': color } as CSSProperties}
      aria-hidden="true"
    >
      {url ? <img src={url} alt="" draggable={false} /> : initial}
    </span>
  );
}
