/*
 * Draws the popover in which a line gets its speaker and colour, and a role its name, voice and
 * picture. The caller holds `mode`, which decides the sections: the choice of a speaker alone,
 * that choice with the settings of role and line, or a page of project pictures. Edits aren't kept
 * here: the sections report them through callbacks and draw again from `draft`, `role` and `line`.
 * Choosing a picture leads back to `roles`.
 */
import {
  ArrowLeft,
  Check,
  FolderPlus,
  ImagePlus,
  Images,
  Pencil,
  Plus,
  Settings2,
  UserRound,
} from 'lucide-react';
import { type CSSProperties, useRef, useState } from 'react';
import {
  type AudioDialogueDraft,
  type AudioDialogueLine,
  type AudioDialogueRole,
  DIALOGUE_AVATAR_ID,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { isPresentAsset } from '../../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { AssetRowThumbnail } from '../../canvas-view/assets/asset-row-thumbnail.tsx';
import { useProjectAssetCatalog } from '../../canvas-view/assets/use-project-read-models.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { openGenerationModels } from '../../settings/open-model-settings.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { entersText } from '../../ui/surfaces/surface-stack.ts';
import type { Anchor } from '../../ui/surfaces/use-popover-placement.ts';
import { updateVoiceLibrary, voiceFiles } from '../../voices/library/voice-library.ts';
import { lineColor, paletteOf, roleColor } from '../draft/colors.ts';
import type { DialogueVoiceOption } from '../draft/dialogue-take.ts';
import { canAddRole, shownRoleName } from '../draft/script-edits.ts';
import { AVATAR_TYPES } from '../storage/save-files.ts';
import { RoleFace } from '../timeline/role-face.tsx';
import { PaletteOrder } from './palette-order.tsx';

/**
 * `avatar-assets` needs a role; without one the menu draws the same sections as for `roles`.
 */
export type RoleMenuMode = 'assign-role' | 'roles' | 'avatar-assets';

export interface RoleMenuProps {
  open: boolean;
  anchor: Anchor;
  mode: RoleMenuMode;
  /** Absent where a role is set up apart from any line. */
  line: AudioDialogueLine | undefined;
  role: AudioDialogueRole | undefined;
  draft: AudioDialogueDraft;
  voices: readonly DialogueVoiceOption[];
  /** That the role speaks with. */
  roleVoice: DialogueVoiceOption | undefined;
  projectId: string;
  disabled: boolean;
  onMode: (mode: RoleMenuMode) => void;
  onRole: (roleId: string, patch: Partial<AudioDialogueRole>) => void;
  onLine: (lineId: string, patch: Partial<AudioDialogueLine>) => void;
  onAddRole: (lineId: string) => void;
  onAvatarFile: (roleId: string, picture: File) => void;
  onPalette: (palette: readonly string[]) => void;
  onClose: () => void;
}

/**
 * The input counts UTF-16 units, so an emoji outside the basic plane takes two or more of the 32.
 */
const LONGEST_NAME = 32;
/**
 * How many colours from the start of the palette are offered for one line. The row for reordering
 * shows the whole palette, so moving the fifth colour to the front puts it on offer and pushes the
 * fourth out.
 */
const OFFERED_COLORS = 4;

/** Who speaks a line, and what the roles are like. */
export function RoleMenu(props: RoleMenuProps) {
  const { open, anchor, mode, line, role, onClose } = props;
  return (
    <Popover
      open={open}
      anchor={anchor}
      label={mode === 'assign-role' ? '分配角色' : '设置角色'}
      className="dialogue-role-menu"
      width={280}
      actionId="dialogue.role-menu"
      onClose={onClose}
    >
      {mode === 'avatar-assets' && role ? (
        <AvatarAssets {...props} role={role} />
      ) : (
        <>
          {line && <RoleChoices {...props} line={line} />}
          {mode !== 'assign-role' && role && <RoleSettings key={role.id} {...props} role={role} />}
          {mode !== 'assign-role' && line && <LineColours {...props} line={line} />}
        </>
      )}
    </Popover>
  );
}

/**
 * The buttons that say who speaks the line, headed by one for no role at all. They are drawn with
 * `assign-role` and with `roles`; the way to manage roles is left out where one is there already.
 */
function RoleChoices(props: RoleMenuProps & { line: AudioDialogueLine }) {
  const { line, mode, draft, projectId, disabled, onMode, onLine, onAddRole, onClose } = props;
  const t = useTranslate();
  const choose = (roleId: string) => {
    // With `assign-role` the choice is all there was to do, so the menu closes. With `roles` it
    // stays open, since settings are drawn below the list.
    onLine(line.id, { roleId });
    if (mode === 'assign-role') onClose();
  };
  // Called without a role for the first entry, whose empty string is also what a line without a
  // speaker holds in `roleId`. The comparison with `line.roleId` marks the chosen entry and gives
  // it the first focus when the menu opens.
  const choice = (each: AudioDialogueRole | undefined) => {
    const id = each?.id ?? '';
    return (
      <button
        key={id}
        type="button"
        className="ui-menu-item"
        aria-pressed={line.roleId === id}
        data-initial-focus={line.roleId === id ? '' : undefined}
        disabled={disabled}
        onClick={() => choose(id)}
      >
        <RoleFace projectId={projectId} role={each} color={roleColor(draft, id)} />
        <span className="ui-menu-label">{shownRoleName(each, t)}</span>
        {line.roleId === id && <Icon icon={Check} size="menu" />}
      </button>
    );
  };
  return (
    <section>
      <div className="dialogue-role-list">
        {choice(undefined)}
        {draft.roles.map(choice)}
      </div>
      <div className="dialogue-role-actions">
        {canAddRole(draft) && (
          <Button
            size="s"
            look="quiet"
            icon={Plus}
            disabled={disabled}
            actionId="dialogue.add-role"
            onClick={() => {
              // Nothing comes back from this call: the parent makes the role, and the settings
              // drawn after the change of mode belong to whichever `role` it passes next.
              onAddRole(line.id);
              onMode('roles');
            }}
          >
            {t('添加角色')}
          </Button>
        )}
        {mode === 'assign-role' && (
          <Button
            size="s"
            look="quiet"
            icon={Settings2}
            disabled={disabled}
            actionId="dialogue.manage-roles"
            onClick={() => onMode('roles')}
          >
            {t('管理角色')}
          </Button>
        )}
      </div>
    </section>
  );
}

/**
 * Edits the name, voice and picture of one role. Name and voice go out at once as patches with a
 * single field, so the name is reported with each change of its text, and leaving the field has
 * nothing left to save.
 */
function RoleSettings(props: RoleMenuProps & { role: AudioDialogueRole }) {
  const { role, draft, voices, roleVoice, projectId, disabled, onMode, onRole, onAvatarFile } = props;
  const t = useTranslate();
  const picker = useRef<HTMLInputElement>(null);
  // The menu keys this component by role, so the start value is worked out anew for another role:
  // one without a name opens with the name field, a named one with its name as plain text.
  const [isNaming, setNaming] = useState(role.name === '');
  // A role may hold a voice that `voices` lacks. It is then added as a disabled option, so that
  // the select has an entry for its value: one sees what is set but can't choose it again. An
  // empty `voiceId` counts as listed, since the first option covers it.
  const isListed = role.voiceId === '' || voices.some(({ id }) => id === role.voiceId);
  return (
    <section className="dialogue-role">
      <header>
        <RoleFace projectId={projectId} role={role} color={roleColor(draft, role.id)} />
        {isNaming ? (
          <input
            // biome-ignore lint/a11y/noAutofocus: it was asked for by the press before
            autoFocus
            className="ui-input"
            aria-label={t('角色名称')}
            maxLength={LONGEST_NAME}
            value={role.name}
            disabled={disabled}
            data-action-ui-id="dialogue.role-name"
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => onRole(role.id, { name: target.value })}
            onKeyDown={(event) => entersText(event) && event.currentTarget.blur()}
            onBlur={() => setNaming(false)}
          />
        ) : (
          <strong dir="auto">{shownRoleName(role, t)}</strong>
        )}
        {!isNaming && (
          <IconButton
            icon={Pencil}
            label="重命名角色"
            disabled={disabled}
            actionId="dialogue.rename-role"
            onClick={() => setNaming(true)}
          />
        )}
      </header>
      <div className="dialogue-role-voice">
        <Icon icon={UserRound} size="menu" />
        <SettingsSelect
          label="音色"
          value={role.voiceId}
          options={[
            { value: '', label: '选择音色' },
            ...voices.map(({ id, label }) => ({ value: id, label })),
            ...(isListed
              ? []
              : [{ value: role.voiceId, label: roleVoice?.label ?? '音色已不可用', disabled: true }]),
          ]}
          disabled={disabled}
          actionUiId="dialogue.role-voice"
          onChange={(voiceId) => onRole(role.id, { voiceId })}
        />
      </div>
      {voices.length === 0 && <NoVoices disabled={disabled} />}
      <div className="dialogue-role-actions">
        <Button
          size="s"
          look="quiet"
          icon={ImagePlus}
          disabled={disabled}
          onClick={() => picker.current?.click()}
        >
          {t('更换头像')}
        </Button>
        <input
          ref={picker}
          type="file"
          hidden
          accept={AVATAR_TYPES.join(',')}
          onChange={({ target }) => {
            // The picture is taken out before the reset, because emptying `value` empties `files`
            // as well. Without the reset, choosing the same file again would raise no change
            // event. A choice of nothing leaves `picture` undefined and is dropped.
            const [picture] = target.files ?? [];
            target.value = '';
            if (picture) onAvatarFile(role.id, picture);
          }}
        />
        <Button
          size="s"
          look="quiet"
          icon={Images}
          disabled={disabled || !projectId}
          onClick={() => onMode('avatar-assets')}
        >
          {t('从项目资产选择头像')}
        </Button>
      </div>
    </section>
  );
}

/** Leads to where there are some: recordings of the user's, or a model that brings its own. */
function NoVoices({ disabled }: { disabled: boolean }) {
  const t = useTranslate();
  const { isBusy, problem, attempt } = useAttempt();
  // The button for adding files appears where the backend offers to pick them; elsewhere the way
  // to the speech models remains.
  const canPick = getLocalBackend().offers('selectVoiceFiles');
  const add = async () => {
    // Without entries the library isn't written to. Both steps run inside `attempt`, whose
    // `isBusy` and `problem` drive the button and the alert, so a failure in either one is meant
    // to surface there.
    const entries = await voiceFiles();
    if (entries.length > 0) await updateVoiceLibrary({ action: 'upsert', entries });
  };
  return (
    <div className="dialogue-role-actions">
      <p>{t('还没有可用的音色')}</p>
      {canPick && (
        <Button
          size="s"
          icon={FolderPlus}
          disabled={disabled}
          busy={isBusy}
          actionId="dialogue.add-voices"
          onClick={() => void attempt(add)}
        >
          {t('添加音色文件')}
        </Button>
      )}
      <Button
        size="s"
        look="quiet"
        actionId="dialogue.voice-models"
        onClick={() => openGenerationModels('audio')}
      >
        {t('选择语音模型')}
      </Button>
      {problem && <p role="alert">{t(problem)}</p>}
    </div>
  );
}

/**
 * The upper row colours this one line through `onLine`; the lower one reorders the palette of the
 * draft through `onPalette`. Both are drawn from the same `palette`, so a new order also changes
 * which swatches the upper row offers.
 */
function LineColours(props: RoleMenuProps & { line: AudioDialogueLine }) {
  const { line, draft, disabled, onLine, onPalette } = props;
  const t = useTranslate();
  const palette = paletteOf(draft);
  // Undefined takes the line's own colour away, and the automatic button then shows as pressed.
  // The custom field still has a value, as it asks `lineColor` and not `line.color`.
  const paint = (color: string | undefined) => onLine(line.id, { color });
  return (
    <section className="dialogue-colours">
      <h4>{t('片段配色')}</h4>
      <div className="dialogue-swatches">
        <Button
          size="s"
          aria-pressed={line.color === undefined}
          disabled={disabled}
          onClick={() => paint(undefined)}
        >
          {t('自动')}
        </Button>
        {palette.slice(0, OFFERED_COLORS).map((color) => (
          <button
            key={color}
            type="button"
            className="dialogue-swatch"
            style={{ '--dialogue-color': color } as CSSProperties}
            aria-label={t('片段配色 {color}', { color })}
            aria-pressed={line.color === color}
            disabled={disabled}
            onClick={() => paint(color)}
          />
        ))}
        <input
          type="color"
          className="dialogue-swatch"
          aria-label={t('自定义片段配色')}
          disabled={disabled}
          value={lineColor(draft, line).toLowerCase()}
          onChange={({ target }) => paint(target.value)}
        />
      </div>
      <h4>{t('默认配色顺序')}</h4>
      <PaletteOrder palette={palette} disabled={disabled} onChange={onPalette} />
    </section>
  );
}

/**
 * Offers pictures of the project as the face of the role. A file from disk goes to the parent
 * through `onAvatarFile`; a picture here is an asset already, so a patch with its id is enough.
 */
function AvatarAssets(props: RoleMenuProps & { role: AudioDialogueRole }) {
  const { role, projectId, disabled, onMode, onRole } = props;
  const t = useTranslate();
  const { entries } = useProjectAssetCatalog(projectId);
  // An asset has to be an image, be present and have an id that fits the draft contract's pattern
  // for avatars. If none passes, the page says so instead of staying blank.
  const pictures = entries.filter(
    (asset) => asset.kind === 'image' && isPresentAsset(asset) && DIALOGUE_AVATAR_ID.test(asset.assetId),
  );
  return (
    <section>
      <Button size="s" look="quiet" icon={ArrowLeft} onClick={() => onMode('roles')}>
        {t('返回')}
      </Button>
      <div className="dialogue-avatars">
        {pictures.map(({ assetId, contentVersion, label, name }) => (
          <button
            key={assetId}
            type="button"
            aria-label={label || name || assetId}
            aria-pressed={role.avatarAssetId === assetId}
            disabled={disabled}
            onClick={() => {
              onRole(role.id, { avatarAssetId: assetId });
              onMode('roles');
            }}
          >
            <AssetRowThumbnail row={{ assetId, kind: 'image', contentVersion }} projectId={projectId} />
          </button>
        ))}
        {pictures.length === 0 && <p>{t('项目里还没有图片。')}</p>}
      </div>
    </section>
  );
}
