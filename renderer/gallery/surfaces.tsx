import { Copy, Download, Ellipsis, PencilLine, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import { confirmAction, showAlert } from '../ui/alerts.ts';
import { AssetDeleteConfirmDialog } from '../ui/asset-delete-dialog.tsx';
import { Button } from '../ui/button.tsx';
import { Dialog } from '../ui/dialog.tsx';
import { TextField } from '../ui/field.tsx';
import { MenuButton, type MenuEntry } from '../ui/menu.tsx';
import { Popover } from '../ui/popover.tsx';
import { SettingsSelect } from '../ui/select.tsx';
import { showToast } from '../ui/toasts.ts';
import { Row, Section } from './section.tsx';

const FORMATS = ['PNG', 'JPEG', 'WebP'].map((label) => ({ value: label, label }));

export function Surfaces() {
  const t = useTranslate();
  const [dialog, setDialog] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const [popover, setPopover] = useState(false);
  const [name, setName] = useState('');
  const [format, setFormat] = useState('PNG');
  const anchor = useRef<HTMLButtonElement>(null);
  const entries: MenuEntry[] = [
    { id: 'rename', label: '重命名', icon: PencilLine, hint: 'F2', onSelect: () => setDialog(true) },
    { id: 'copy', label: '复制', icon: Copy, hint: 'Ctrl+C', onSelect: () => undefined },
    { id: 'download', label: '下载', icon: Download, disabled: true, onSelect: () => undefined },
    '-',
    { id: 'delete', label: '删除', icon: Trash2, danger: true, onSelect: () => setDeleting(true) },
  ];
  return (
    <Section title="浮层">
      <Row>
        <Button onClick={() => setDialog(true)} actionId="gallery.dialog">
          {t('重命名')}
        </Button>
        <MenuButton label="更多" entries={entries} actionId="gallery.menu" />
        <MenuButton label="更多" icon={Ellipsis} iconOnly size="s" entries={entries} />
        <Button ref={anchor} onClick={() => setPopover(!popover)} actionId="gallery.popover">
          {t('导出')}
        </Button>
        <Button
          look="danger"
          actionId="gallery.confirm"
          onClick={() =>
            confirmAction({
              title: '删除画布？',
              text: '画布上的节点会一起删除，且无法恢复。',
              confirmLabel: '删除',
              danger: true,
            })
          }
        >
          {t('删除')}
        </Button>
        <Button
          actionId="gallery.alert"
          onClick={() => showAlert('项目目录无法写入，画布修改仍保留在本窗口。')}
        >
          {t('提示')}
        </Button>
      </Row>
      <Row>
        <Button actionId="gallery.toast" onClick={() => showToast('已保存', { tone: 'success' })}>
          {t('保存')}
        </Button>
        <Button
          actionId="gallery.toast-error"
          onClick={() =>
            showToast('无法连接本地服务', {
              tone: 'error',
              action: { label: '重试', run: () => undefined },
            })
          }
        >
          {t('连接')}
        </Button>
      </Row>
      <Popover open={popover} onClose={() => setPopover(false)} anchor={anchor} label="导出" width={280}>
        <Row>
          <SettingsSelect label="格式" value={format} options={FORMATS} onChange={setFormat} />
          <Button look="primary" onClick={() => setPopover(false)}>
            {t('导出')}
          </Button>
        </Row>
      </Popover>
      <Dialog
        open={dialog}
        title="重命名"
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
        <TextField label="名称" value={name} onValueChange={setName} data-initial-focus="" />
        <SettingsSelect label="格式" value={format} options={FORMATS} onChange={setFormat} />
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
