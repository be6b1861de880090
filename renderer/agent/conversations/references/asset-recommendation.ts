// A message may ask to recommend a medium to the asset centre: then it names exactly one.
import type { ComposerReference } from '../../../../config/contracts/agents/composer-references.ts';

export type AssetRecommendation =
  | { readonly kind: 'none' }
  | { readonly kind: 'invalid'; readonly code: string }
  | { readonly kind: 'ready'; readonly assetId: string; readonly label: string };

/**
 * The verb and the asset centre must stand close together within one sentence, since the gaps
 * between them can't cross a full stop, semicolon, question mark or line break.
 */
const ASKED =
  /推荐[^。；;？?\n]{0,40}(?:到|至|给|进)[^。；;？?\n]{0,8}(?:资产中心|素材中心)|\brecommend\b[^.;?\n]{0,60}\bto (?:the )?asset cent(?:er|re)\b/i;
/**
 * A comma ends the reach of a negation: 别急，推荐 forbids nothing, while 不要推荐 does, wherever it stands
 * in the text.
 */
const FORBIDDEN = /(?:不要|别|无需|不用|do not|don['’]t)[^。；;，,\n]{0,12}(?:推荐|recommend)/i;

export function assetRecommendationRequest(
  text: string,
  references: readonly ComposerReference[],
): AssetRecommendation {
  if (!ASKED.test(text) || FORBIDDEN.test(text)) return { kind: 'none' };
  const named = references.flatMap(({ assetId, label }) => (assetId ? [[assetId, label] as const] : []));
  // The map joins references to the same asset, so naming it twice isn't ambiguous. The last label
  // wins.
  const [first, ...others] = new Map(named);
  if (!first) return { kind: 'invalid', code: 'ASSET_RECOMMENDATION_EMPTY' };
  if (others.length > 0) return { kind: 'invalid', code: 'ASSET_RECOMMENDATION_AMBIGUOUS' };
  return { kind: 'ready', assetId: first[0], label: first[1] };
}
