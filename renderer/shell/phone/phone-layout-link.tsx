import { Smartphone } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import './phone-layout-link.css';

/** The way back for a phone that looks at the whole workspace. */
export function PhoneLayoutLink() {
  const t = useTranslate();
  return (
    <a className="phone-layout-link" href={phoneLayoutAddress(location)}>
      <Icon icon={Smartphone} />
      {t('返回手机布局')}
    </a>
  );
}

function phoneLayoutAddress({ search }: Pick<Location, 'search'>): string {
  const query = new URLSearchParams(search);
  query.set('mode', 'mobile');
  return `/?${query}`;
}
