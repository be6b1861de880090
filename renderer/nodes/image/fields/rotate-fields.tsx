/*
 * Adds quarter-turn buttons below the declared rotate controls; both work on the same settings and
 * `onChange`.
 */
import { RotateCcw, RotateCw } from 'lucide-react';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { rotationOf } from '../panel/preview-shape.ts';
import { DeclaredFields, type ToolFieldsProps } from './declared-fields.tsx';

export function RotateFields(props: ToolFieldsProps) {
  const { settings, disabled, onChange } = props;
  const t = useTranslate();
  // Wraps into -180 up to 179: 170 + 90 gives 440, then 80, then -100. The second `+ 360` is
  // needed because `%` keeps a minus sign: -180 - 90 would otherwise end at -270 instead of 90.
  const turn = (by: number) =>
    onChange({ rotateAngle: ((((rotationOf(settings) + by + 180) % 360) + 360) % 360) - 180 });
  return (
    <div className="image-tool-group">
      <DeclaredFields {...props} tool="rotate" />
      <div className="image-tool-buttons">
        <Button size="s" icon={RotateCcw} disabled={disabled} onClick={() => turn(-90)}>
          {t('向左转')}
        </Button>
        <Button size="s" icon={RotateCw} disabled={disabled} onClick={() => turn(90)}>
          {t('向右转')}
        </Button>
      </div>
    </div>
  );
}
