/*
 * Shows feedback: empty, loading and error states, a copy button with its outcome, a pager, and a
 * disclosure with connected inputs. The inputs appear twice, inside the disclosure with their
 * source text and below it without, so the two forms can be compared.
 */
import { ImageOff } from 'lucide-react';
import { useRef, useState } from 'react';
import { ConnectedInputAttachments } from '../canvas-view/cards/connected-inputs.tsx';
import { Button } from '../ui/controls/button.tsx';
import { CatalogPager } from '../ui/controls/catalog.tsx';
import { MotionDisclosure } from '../ui/controls/disclosure.tsx';
import { EmptyState } from '../ui/controls/empty-state.tsx';
import { useCopyFeedback } from '../ui/notices/copy-feedback.ts';
import { AgentTooltip } from '../ui/surfaces/agent-tooltip.tsx';
import { useSampleText } from './sample-text.ts';
import { Row, Section } from './section.tsx';

/**
 * A function and not a constant, because the words go through t, which is known only while
 * rendering. The attachment has text of its own, while the reference points to an asset.
 */
const inputs = (t: (text: string) => string) => ({
  attachments: [{ nodeId: 'a', title: t('旁白'), text: t('清晨的海边，薄雾，远处一艘小船。') }],
  references: [{ nodeId: 'b', assetId: 'asset:b', title: t('海边的清晨.png') }],
});

export function Messages() {
  const t = useSampleText();
  const [open, setOpen] = useState(false);
  // Kept here and handed to the pager with its setter; the page count is fixed at 3 and no content
  // changes with the page.
  const [page, setPage] = useState(0);
  // Tied to the button that opens the disclosure and passed on as returnFocusRef, the place where
  // the focus goes back. It has to stay on that button, or a keyboard user would lose their place
  // on closing.
  const trigger = useRef<HTMLButtonElement>(null);
  // The button picks its word from these: copied is looked at first, then failed, and with neither
  // set it reads 复制 again.
  const { copied, failed, copy } = useCopyFeedback();
  return (
    <Section title={t('反馈')}>
      <EmptyState
        icon={ImageOff}
        title={t('还没有素材')}
        description={t('把文件拖到这里，或从画布上生成第一张图片。')}
        action={<Button>{t('导入')}</Button>}
      />
      <EmptyState tone="loading" title={t('正在加载…')} compact />
      <EmptyState
        icon={ImageOff}
        tone="error"
        title={t('素材读取失败')}
        description={t('文件已被移动或删除。')}
        variant="inline"
      />
      <Row>
        <AgentTooltip label={t('复制到剪贴板')}>
          <Button onClick={() => copy('Fabrio')} actionId="gallery.copy">
            {t(copied ? '已复制' : failed ? '复制失败' : '复制')}
          </Button>
        </AgentTooltip>
        <Button
          ref={trigger}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          actionId="gallery.disclosure"
        >
          {t('详细信息')}
        </Button>
        <CatalogPager label={t('素材')} page={page} pageCount={3} setPage={setPage} />
      </Row>
      <MotionDisclosure open={open} returnFocusRef={trigger}>
        <ConnectedInputAttachments inputs={inputs(t)} showSourceText />
      </MotionDisclosure>
      <ConnectedInputAttachments inputs={inputs(t)} />
    </Section>
  );
}
