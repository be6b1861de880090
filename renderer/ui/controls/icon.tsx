import type { LucideIcon } from 'lucide-react';

export type IconSize = 'menu' | 'toolbar' | 'large' | 'hero';

const PIXELS: Record<IconSize, number> = { menu: 14, toolbar: 15, large: 20, hero: 28 };

/** One stroke width on the screen, whatever the size. Icons never speak: their control has the name. */
export function Icon({ icon: Shape, size = 'toolbar' }: { icon: LucideIcon; size?: IconSize }) {
  return <Shape size={PIXELS[size]} strokeWidth={1.5} absoluteStrokeWidth aria-hidden="true" />;
}
