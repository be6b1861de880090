/*
 * Draws the card's placeholder and the reading notice, and works out the title that the
 * placeholder and the live card share.
 */
import { Globe } from 'lucide-react';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { NodeCardProps, ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import './web-page-node.css';

/**
 * An empty title or name is passed over as well, not just a missing one. Callers translate the
 * result, which matters for the fallback.
 */
export const webPageTitle = (node: ProjectedNode): string =>
  dataOf(node).title || dataOf(node).name || '网页';

/** Stands in for the page until what shows it is there. */
export function WebPageNodeCard(props: NodeCardProps) {
  const t = useTranslate();
  return renderNodeFrame(props, t(webPageTitle(props.node)), Globe, <WebPageReading />, 'file', {
    showNodeHoverToolbar: false,
  });
}

export function WebPageReading() {
  const t = useTranslate();
  return (
    <div className="web-page-notice" role="status">
      <Icon icon={Globe} size="hero" />
      <p>{t('正在读取网页…')}</p>
    </div>
  );
}
