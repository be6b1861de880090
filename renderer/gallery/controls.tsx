/*
 * Shows buttons, icon buttons, editable titles and text fields in their sizes and states. Most of
 * them do nothing when pressed; only the name, the title and the search text are kept in state.
 * Fields whose handler does nothing hold a fixed value on purpose, so that a state such as an
 * error can't be typed away.
 */
import { Copy, Image, Lock, Play, Plus, Trash2, Wand2 } from 'lucide-react';
import { useState } from 'react';
import { Button, type ButtonLook } from '../ui/controls/button.tsx';
import { CatalogSearchField } from '../ui/controls/catalog.tsx';
import { EditableTitle } from '../ui/controls/editable-title.tsx';
import { TextArea, TextField } from '../ui/controls/field.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useSampleText } from './sample-text.ts';
import { Row, Section } from './section.tsx';

/**
 * Drives the three rows by size and the row of disabled buttons, so a look added here appears in
 * all four. The look is also the key within a row and must not occur twice. Only primary gets an
 * icon, and only in the rows by size.
 */
const LOOKS: { look: ButtonLook; label: string }[] = [
  { look: 'primary', label: '开始创作' },
  { look: 'secondary', label: '导入' },
  { look: 'quiet', label: '取消' },
  { look: 'danger', label: '删除' },
];

export function Controls() {
  const t = useSampleText();
  // Starts empty so that the placeholder of the name field is visible.
  const [name, setName] = useState('');
  // Stored as typed and not passed through t, so an edited title stays as entered.
  const [title, setTitle] = useState('海边的清晨');
  const [search, setSearch] = useState('');
  // The second editable title always rejects its change, which shows what a refused rename looks
  // like. The port field keeps 70000, a value above the limit of 65535, to go with its fixed error
  // text.
  return (
    <Section title={t('按钮与输入')}>
      {(['l', 'm', 's'] as const).map((size) => (
        <Row key={size}>
          {LOOKS.map(({ look, label }) => (
            <Button key={look} look={look} size={size} icon={look === 'primary' ? Plus : undefined}>
              {t(label)}
            </Button>
          ))}
        </Row>
      ))}
      <Row>
        {LOOKS.map(({ look, label }) => (
          <Button key={look} look={look} disabled>
            {t(label)}
          </Button>
        ))}
        <Button busy>{t('正在保存…')}</Button>
      </Row>
      <Row>
        <IconButton icon={Play} label={t('播放')} />
        <IconButton icon={Wand2} label={t('工具')} pressed />
        <IconButton icon={Copy} label={t('复制')} />
        <IconButton icon={Lock} label={t('锁定')} disabled />
        <IconButton icon={Trash2} label={t('删除')} size="m" />
        <IconButton icon={Image} label={t('图片')} size="m" />
        <EditableTitle
          title={title}
          onTitleChange={setTitle}
          editLabel={t('名称')}
          renameLabel={t('重命名')}
          actionId="gallery.title"
        />
        <EditableTitle
          title={t('无法保存的名称')}
          onTitleChange={() => Promise.reject(new Error('refused'))}
          editLabel={t('名称')}
          renameLabel={t('重命名')}
          actionId="gallery.failing-title"
        />
      </Row>
      <div className="gallery-columns">
        <TextField
          label={t('名称')}
          placeholder={t('输入名称')}
          hint={t('最多 120 个字符')}
          value={name}
          onValueChange={setName}
        />
        <TextField
          label={t('端口')}
          value="70000"
          error={t('端口须在 1 到 65535 之间')}
          onValueChange={() => undefined}
        />
        <TextField label={t('目录')} value="/home/studio" disabled onValueChange={() => undefined} />
        <CatalogSearchField value={search} onChange={setSearch} placeholder={t('搜索')} />
      </div>
      <TextArea
        label={t('提示词')}
        value={t('清晨的海边，薄雾，远处一艘小船。')}
        onValueChange={() => undefined}
      />
    </Section>
  );
}
