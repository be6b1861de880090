// What a reviewer looks for on a drawn page. Each function runs inside the page, so it holds all it needs.

/** Texts that stand out from their real background by less than 4.5 to 1. Disabled controls may fade. */
export function lowContrastTexts(): string[] {
  type Color = [red: number, green: number, blue: number, alpha: number];
  const pixel = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!;
  const known = new Map<string, Color>();
  const read = (css: string): Color => {
    let color = known.get(css);
    if (!color) {
      pixel.clearRect(0, 0, 1, 1);
      pixel.fillStyle = css;
      pixel.fillRect(0, 0, 1, 1);
      const [red, green, blue, alpha] = pixel.getImageData(0, 0, 1, 1).data;
      color = [red!, green!, blue!, alpha! / 255];
      known.set(css, color);
    }
    return color;
  };
  const over = ([r, g, b, a]: Color, [x, y, z]: Color): Color => [
    r * a + x * (1 - a),
    g * a + y * (1 - a),
    b * a + z * (1 - a),
    1,
  ];
  const behind = (element: Element | null): Color => {
    if (!element) return [255, 255, 255, 1];
    const color = read(getComputedStyle(element).backgroundColor);
    return color[3] === 1 ? color : over(color, behind(element.parentElement));
  };
  const luminance = (color: Color) => {
    const [r, g, b] = color.slice(0, 3).map((channel) => {
      const value = channel / 255;
      return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
  };

  const found = new Set<string>();
  const texts = document.createTreeWalker(document.querySelector('.shell-root')!, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode.textContent!.trim();
    const element = texts.currentNode.parentElement!;
    const drawn = element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
    // Its ground is the picture that lies beside it, which no style tells of.
    if (element.closest('.node-card[data-filled] > .node-card-header')) continue;
    if (!text || !drawn || element.closest(':disabled, [data-disabled], [aria-disabled="true"], [inert]')) {
      continue;
    }
    const background = behind(element);
    const color = over(read(getComputedStyle(element).color), background);
    const [dark, light] = [luminance(color), luminance(background)].sort((a, b) => a - b);
    const ratio = (light! + 0.05) / (dark! + 0.05);
    if (ratio < 4.5) found.add(`${text} ${ratio.toFixed(2)}`);
  }
  return [...found];
}

/** What scrolls sideways, hides part of its text without saying so, or stands outside the window. */
export function clippedElements(): string[] {
  const found: string[] = [];
  const name = (element: Element) =>
    `${element.tagName}.${element.className} ${element.textContent}`.slice(0, 80);
  if (document.documentElement.scrollWidth > innerWidth) found.push('the page scrolls sideways');
  // A drawing cuts off what lies beyond its own edges.
  for (const element of document.querySelectorAll<HTMLElement>('.shell-root :not(svg *)')) {
    if (!element.checkVisibility({ visibilityProperty: true })) continue;
    const style = getComputedStyle(element);
    const hides = style.overflowX !== 'visible' && style.textOverflow !== 'ellipsis';
    const unseen = style.clipPath !== 'none' || element.matches('input');
    if (hides && !unseen && element.scrollWidth > element.clientWidth + 1) found.push(name(element));
    const box = element.getBoundingClientRect();
    if (box.right > innerWidth + 1 || box.left < -1) found.push(`outside: ${name(element)}`);
    if (element.matches('button') && element.scrollWidth > element.clientWidth + 1) found.push(name(element));
  }
  return found;
}
