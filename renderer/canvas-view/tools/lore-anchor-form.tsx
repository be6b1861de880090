/*
 * Asks for the details of a character or scene anchor and hands the finished anchor to the caller.
 * An open request mounts AnchorFields, which keeps one draft for both kinds and draws its inputs
 * from the tables of member and label pairs below. Submitting turns the draft into an anchor or a
 * fault; a fault is shown in the form, while an anchor goes to onSubmit, and the form closes once
 * that has succeeded.
 */
import { useState } from 'react';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { CHARACTER_ROLES } from '../../../config/canvas-model/story/lore-anchors.ts';
import {
  type AnchorPicture,
  anchorFromDraft,
  type LoreAnchorDraft,
  newAnchorDraft,
} from '../../canvas-engine/edits/lore-anchor-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { useMounted } from '../../ui/surfaces/presence.ts';
import './lore-anchor-form.css';

export interface LoreAnchorRequest {
  nodeId: string;
  pictures: readonly AnchorPicture[];
}

export interface LoreAnchorFormProps {
  request: LoreAnchorRequest | null;
  onClose: () => void;
  onSubmit: (nodeId: string, anchor: Record<string, unknown>) => Promise<void>;
}

/**
 * The kind is left out because it decides which of the other members are shown, and is drawn by a
 * choice of its own.
 */
type TextMember = Exclude<keyof LoreAnchorDraft, 'kind'>;

/**
 * Shown while the kind is character, and SCENE otherwise. Switching hides inputs without clearing
 * their members, so what was typed is there again after switching back.
 */
const CHARACTER: readonly [TextMember, string][] = [
  ['appearance', '外貌'],
  ['faceIdSlot', 'FaceID 槽位'],
  ['faceIdWeight', 'FaceID 权重'],
  ['loraSlot', 'LoRA 槽位'],
  ['loraTrigger', 'LoRA 触发词'],
];
const SCENE: readonly [TextMember, string][] = [
  ['location', '地点'],
  ['time', '时间'],
  ['weather', '天气'],
  ['lighting', '光线'],
  ['layout', '布局'],
];
/**
 * These are chosen from the request's pictures, not typed; the draft holds the asset id of the
 * picture.
 */
const VIEWS: readonly [TextMember, string][] = [
  ['front', '正面'],
  ['side', '侧面'],
  ['back', '背面'],
];
/**
 * Keyed by the members of CHARACTER_ROLES, so a role added there without a label here fails the
 * type check.
 */
const ROLES: Record<(typeof CHARACTER_ROLES)[number], string> = {
  'male-lead': '男主角',
  'female-lead': '女主角',
  'male-support': '男配角',
  'female-support': '女配角',
  antagonist: '反派',
  supporting: '配角',
  custom: '自定义',
};

/** Pins how a character or a scene looks, by three of the selected pictures. */
export function LoreAnchorForm({ request, onClose, onSubmit }: LoreAnchorFormProps) {
  return (
    <Dialog
      open={request !== null}
      title="角色与场景锚点"
      size="l"
      onClose={onClose}
      actionId="canvas.lore-anchor"
    >
      {request && (
        <AnchorFields key={request.nodeId} request={request} onClose={onClose} onSubmit={onSubmit} />
      )}
    </Dialog>
  );
}

function AnchorFields({
  request: { nodeId, pictures },
  onClose,
  onSubmit,
}: LoreAnchorFormProps & { request: LoreAnchorRequest }) {
  const t = useTranslate();
  // Made once for each mounting. The key on the node's id gives another node a fresh draft, while
  // new pictures for the same node leave the draft as it is.
  const [draft, setDraft] = useState(() => newAnchorDraft(pictures));
  const { isBusy, problem, setProblem, attempt } = useAttempt();
  const mounted = useMounted();
  // Builds on the draft before it, so that several changes in one round do not overwrite each
  // other.
  const change = (member: keyof LoreAnchorDraft) => (value: string) =>
    setDraft((before) => ({ ...before, [member]: value }));
  // Takes a whole pair, so the tables can be mapped over it directly.
  const field = ([member, label]: readonly [TextMember, string]) => (
    <TextField key={member} label={label} value={draft[member]} onValueChange={change(member)} />
  );
  const choice = (
    label: string,
    member: keyof LoreAnchorDraft,
    options: { value: string; label: string }[],
  ) => (
    <div key={member} className="lore-anchor-choice">
      <span className="ui-field-label">{t(label)}</span>
      <SettingsSelect label={label} value={draft[member]} options={options} onChange={change(member)} />
    </div>
  );
  // A draft with a fault does not reach onSubmit. Otherwise the form closes if the attempt answers
  // that it succeeded and these fields are still mounted; after a failed attempt it stays open
  // with the draft kept.
  const submit = async () => {
    const answer = anchorFromDraft(draft, pictures);
    if ('fault' in answer) setProblem(answer.fault);
    // The form for another node may be open by then.
    else if ((await attempt(() => onSubmit(nodeId, answer.anchor))) && mounted.current) onClose();
  };
  const images = pictures.map(({ assetId, label }) => ({
    value: assetId,
    label: shownNodeTitle(label, 'image', t),
  }));
  return (
    <form
      className="lore-anchor"
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load the page anew.
        event.preventDefault();
        void submit();
      }}
    >
      {choice('类型', 'kind', [
        { value: 'character', label: '角色' },
        { value: 'scene', label: '场景' },
      ])}
      {field(['canonicalId', 'Canonical ID'])}
      {field(['version', '版本号'])}
      {VIEWS.map(([member, label]) => choice(label, member, images))}
      {draft.kind === 'character' &&
        choice(
          '角色定位',
          'role',
          CHARACTER_ROLES.map((role) => ({ value: role, label: ROLES[role] })),
        )}
      {(draft.kind === 'character' ? CHARACTER : SCENE).map(field)}
      <div className="lore-anchor-wide">
        <TextArea label="约束（每行一条）" value={draft.constraints} onValueChange={change('constraints')} />
      </div>
      {problem && (
        <p className="ui-error lore-anchor-wide" role="alert">
          {t(problem)}
        </p>
      )}
      <footer className="lore-anchor-wide">
        <Button onClick={onClose}>{t('取消')}</Button>
        <Button look="primary" type="submit" disabled={isBusy}>
          {t(isBusy ? '正在保存…' : '保存锚点')}
        </Button>
      </footer>
    </form>
  );
}
