/*
 * Shows the surfaces that open above a page, with the buttons that open them. The dialogs and the
 * popover follow boolean states held here, while the confirmation, the alert and the toasts are
 * started by a function call and leave no state in this component. The handlers only open, close
 * and show things: nothing is renamed, exported or deleted.
 */
import { Copy, Download, Ellipsis, PencilLine, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button } from '../ui/controls/button.tsx';
import { TextField } from '../ui/controls/field.tsx';
import { SettingsSelect } from '../ui/controls/select.tsx';
import { confirmAction, showAlert } from '../ui/notices/alerts.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { AssetDeleteConfirmDialog } from '../ui/surfaces/asset-delete-dialog.tsx';
import { Dialog } from '../ui/surfaces/dialog.tsx';
import { MenuButton, type MenuEntry } from '../ui/surfaces/menu.tsx';
import { Popover } from '../ui/surfaces/popover.tsx';
import { useSampleText } from './sample-text.ts';
import { Row, Section } from './section.tsx';

/**
 * Value and label are the same text, so the 'PNG' held in the state is also what the select shows.
 */
const FORMATS = ['PNG', 'JPEG', 'WebP'].map((label) => ({ value: label, label }));

export function Surfaces() {
  const t = useSampleText();
  // One flag for each surface, so closing one leaves the others as they are. This one is set from
  // two places: the first button and the rename entry of the menus.
  const [dialog, setDialog] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const [popover, setPopover] = useState(false);
  // Kept when the dialog closes, also on cancel, so a typed name is there again at the next
  // opening. Saving needs more than blanks: '  ' trims to nothing and leaves the button disabled.
  const [name, setName] = useState('');
  // Shared by the select in the popover and the one in the dialog: choosing WebP in one shows WebP
  // in the other.
  const [format, setFormat] = useState('PNG');
  // Sits on the export button and tells the popover what to stand at. It is null until that button
  // has mounted, which comes before any click that could open the popover.
  const anchor = useRef<HTMLButtonElement>(null);
  // Both menu buttons show this one list. It is rebuilt on each render, so its labels follow the
  // language and its handlers the current state setters. The plain string '-' is an entry as well
  // and stands between delete and the rest.
  const entries: MenuEntry[] = [
    { id: 'rename', label: t('重命名'), icon: PencilLine, shortcut: 'F2', onSelect: () => setDialog(true) },
    { id: 'copy', label: t('复制'), icon: Copy, shortcut: 'Ctrl+C', onSelect: () => undefined },
    { id: 'download', label: t('下载'), icon: Download, disabled: true, onSelect: () => undefined },
    '-',
    { id: 'delete', label: t('删除'), icon: Trash2, danger: true, onSelect: () => setDeleting(true) },
  ];
  // The popover and both dialogs are rendered all the time and learn from open whether to show.
  // The export button toggles the popover, whereas onClose and the button inside it can only close
  // it.
  return (
    <Section title={t('浮层')}>
      <Row>
        <Button onClick={() => setDialog(true)} actionId="gallery.dialog">
          {t('重命名')}
        </Button>
        <MenuButton label={t('更多')} entries={entries} actionId="gallery.menu" />
        <MenuButton label={t('更多')} icon={Ellipsis} iconOnly size="s" entries={entries} />
        <Button ref={anchor} onClick={() => setPopover(!popover)} actionId="gallery.popover">
          {t('导出')}
        </Button>
        <Button
          look="danger"
          actionId="gallery.confirm"
          onClick={() =>
            confirmAction({
              title: t('删除画布？'),
              text: t('画布上的节点会一起删除，且无法恢复。'),
              confirmLabel: t('删除'),
              danger: true,
            })
          }
        >
          {t('删除')}
        </Button>
        <Button
          actionId="gallery.alert"
          onClick={() => showAlert(t('项目目录无法写入，画布修改仍保留在本窗口。'))}
        >
          {t('提示')}
        </Button>
      </Row>
      <Row>
        <Button actionId="gallery.toast" onClick={() => showToast(t('已保存'), { tone: 'success' })}>
          {t('保存')}
        </Button>
        <Button
          actionId="gallery.toast-error"
          onClick={() =>
            showToast(t('无法连接本地服务'), {
              tone: 'error',
              action: { label: t('重试'), run: () => undefined },
            })
          }
        >
          {t('连接')}
        </Button>
      </Row>
      <Popover open={popover} onClose={() => setPopover(false)} anchor={anchor} label={t('导出')} width={280}>
        <Row>
          <SettingsSelect label={t('格式')} value={format} options={FORMATS} onChange={setFormat} />
          <Button look="primary" onClick={() => setPopover(false)}>
            {t('导出')}
          </Button>
        </Row>
      </Popover>
      <Dialog
        open={dialog}
        title={t('重命名')}
        size="s"
        onClose={() => setDialog(false)}
        footer={
          <>
            <Button onClick={() => setDialog(false)}>{t('取消')}</Button>
            <Button look="primary" disabled={!name.trim()} onClick={() => setDialog(false)}>
              {t('保存')}
            </Button>
          </>
        }
      >
        <TextField label={t('名称')} value={name} onValueChange={setName} data-initial-focus="" />
        <SettingsSelect label={t('格式')} value={format} options={FORMATS} onChange={setFormat} />
      </Dialog>
      <AssetDeleteConfirmDialog
        open={deleting}
        labels={['海边的清晨.png']}
        onCancel={() => setDeleting(false)}
        onConfirm={() => setDeleting(false)}
      />
    </Section>
  );
}
