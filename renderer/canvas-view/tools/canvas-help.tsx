/*
 * Shows the mouse and key actions of the canvas as sections of a dialog. The rows are a fixed
 * table of text, and each string goes through the translation as it is drawn. No key is bound here
 * and no state is kept: the caller opens and closes the dialog.
 */
import { Fragment } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import './canvas-help.css';

/**
 * Titles are React keys among the sections, and the first strings are keys among the rows of one
 * section, so each must be unique there. A string is translated whole: 'V / H' is one entry, not
 * two. A shortcut that changes in the canvas has to be changed here by hand.
 */
const HELP: readonly { title: string; rows: readonly [keys: string, does: string][] }[] = [
  {
    title: '视图',
    rows: [
      ['滚轮', '平移画布'],
      ['Ctrl+滚轮', '在指针处缩放'],
      ['空格+拖动', '平移画布'],
      ['Ctrl + / Ctrl −', '放大、缩小'],
      ['Ctrl 0', '恢复 100%'],
      ['F', '显示所选节点或全部节点'],
      ['V / H', '选择工具、平移工具'],
      ['Shift 1', '切换自由画布与工作流'],
    ],
  },
  {
    title: '节点',
    rows: [
      ['双击', '写一段文本：在空白处新建，在节点上编辑'],
      ['拖动“+”', '连接节点，或在空白处创建下游节点'],
      ['Shift+点击', '加入或移出所选'],
      ['方向键', '移动所选节点；按住 Shift 移得更远'],
      ['Ctrl C / X / V', '复制、剪切、粘贴'],
      ['Ctrl D', '创建副本'],
      ['Ctrl G / Ctrl Shift G', '编组、解散分组'],
      ['Ctrl Z / Ctrl Y', '撤销、重做'],
      ['Delete', '删除所选节点或连线'],
    ],
  },
  {
    title: '只用键盘',
    rows: [
      ['N', '新建节点'],
      ['Page Down / Page Up', '前往下一个、上一个节点；按住 Shift 加入所选'],
      ['S', '保持选中当前节点，再去选择其他节点；再按一次取消'],
      ['Home / End', '前往第一个、最后一个节点'],
      ['Tab', '从节点前往它的工具，再到下一个节点'],
      ['Enter', '打开节点，开始编辑'],
      ['空格', '从当前节点创建下游节点'],
      ['F2', '重命名当前节点'],
      ['L', '从当前节点连线；在另一个节点上再按一次'],
      ['Esc，再按 Tab', '离开画布'],
    ],
  },
];

/** What mouse and keys do on the canvas. */
export function CanvasHelpDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const t = useTranslate();
  return (
    <Dialog open={open} title="画布操作说明" size="l" onClose={onClose} actionId="canvas.help">
      <div className="canvas-help">
        {HELP.map(({ title, rows }) => (
          <section key={title}>
            <h3>{t(title)}</h3>
            <dl>
              {rows.map(([keys, does]) => (
                <Fragment key={keys}>
                  <dt>
                    <kbd>{t(keys)}</kbd>
                  </dt>
                  <dd>{t(does)}</dd>
                </Fragment>
              ))}
            </dl>
          </section>
        ))}
      </div>
    </Dialog>
  );
}
