import { LoaderCircle } from 'lucide-react';
import { Icon, type IconSize } from './icon.tsx';
import './spinner.css';

/** Something runs and can't say how far it is. Name what runs beside it. */
export function Spinner({ size = 'menu' }: { size?: IconSize }) {
  return (
    <span className="ui-spinner">
      <Icon icon={LoaderCircle} size={size} />
    </span>
  );
}
