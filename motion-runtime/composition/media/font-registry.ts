// The packaged fonts of a composition, in place before a frame is drawn.
import { assetAddress } from './scene-assets.ts';

export interface FontFace {
  asset: unknown;
  weight?: number;
  style?: string;
}

export interface FontDefinition {
  family: string;
  faces: readonly FontFace[];
  cssVariable?: string;
}

export interface FontRegistry {
  register(font: FontDefinition, resolveSceneAsset: (path: string) => string): void;
  /** Done when every registered font can be drawn with. */
  ready(): Promise<void>;
  dispose(): void;
}

/**
 * Names outside this pattern are passed over, so a font can set no other variable of the page.
 */
const CSS_VARIABLE = /^--motion-font-[\w-]+$/;

export function createFontRegistry(): FontRegistry {
  // Keyed by the text of the rules: the same font registered again adds no second element and
  // starts no second loading.
  const styles = new Map<string, HTMLStyleElement>();
  const variables = new Set<string>();
  /** Fonts that nothing in the page uses yet aren't fetched by themselves. */
  const loading = new Map<string, Promise<unknown>>();
  return {
    register({ family, faces, cssVariable }, resolveSceneAsset) {
      // Quoted once, the name serves in the rule, in the font to load and in the variable, also
      // when it contains spaces.
      const name = JSON.stringify(family);
      const rules = faces.map((face) => faceRule(name, face, resolveSceneAsset)).join('\n');
      if (!styles.has(rules)) {
        const style = document.createElement('style');
        style.textContent = rules;
        // The rules must be in the page before the loading below, which finds no packaged face
        // otherwise.
        document.head.append(style);
        styles.set(rules, style);
        for (const { weight, style: slant } of faces) {
          // Reads like: italic 700 16px "Name". The notation demands a size, though the rules here
          // don't depend on one. Weight and slant go through the same helpers as in the rule, so
          // that both name the same face.
          const font = `${slantOf(slant)} ${weightOf(weight)} 16px ${name}`;
          loading.set(font, document.fonts.load(font));
        }
      }
      if (cssVariable && CSS_VARIABLE.test(cssVariable)) {
        document.documentElement.style.setProperty(cssVariable, name);
        variables.add(cssVariable);
      }
    },
    // Waits for the fonts registered up to this call, and fails if one of them can't be loaded.
    async ready() {
      await Promise.all(loading.values());
    },
    dispose() {
      for (const style of styles.values()) style.remove();
      for (const variable of variables) document.documentElement.style.removeProperty(variable);
      styles.clear();
      variables.clear();
      loading.clear();
    },
  };
}

/**
 * Anything but a finite number becomes 400, so the text of a rule stays valid whatever a project
 * passes.
 */
const weightOf = (weight: unknown): number =>
  typeof weight === 'number' && Number.isFinite(weight) ? weight : 400;
const slantOf = (style: unknown): string => (style === 'italic' || style === 'oblique' ? style : 'normal');

function faceRule(family: string, { asset, weight, style }: FontFace, resolve: (path: string) => string) {
  const source = JSON.stringify(assetAddress(asset, resolve));
  return `@font-face{font-family:${family};src:url(${source});font-weight:${weightOf(weight)};font-style:${slantOf(style)};font-display:block}`;
}
