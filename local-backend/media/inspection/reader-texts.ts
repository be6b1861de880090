// What is said to those who read an inspection, models mostly, so that they don't see more in the pictures than there is.

export const AUDIO_STATEMENT = Object.freeze({
  status: 'unsupported',
  code: 'AUDIO_QC_UNSUPPORTED',
  transcription: 'unsupported',
  reason:
    'This inspection tool returns images and text, not audio input or ASR. Discover separately registered transcription/listening tools through connector.catalog and tool.search; this result does not establish whether another ASR runtime is configured. Duration/stream metadata cannot prove pronunciation, naturalness or word timing.',
});

/**
 * Goes along with a `nativeTransform`, which tells how the asset was registered and not
 * necessarily what was done last.
 */
export const TRANSFORM_SCOPE =
  'asset-registration-history; canonical content may serve multiple operations. Use the current controller operation receipt for its effective recipe.';

/**
 * Needed because a black and white mask could pass for the picture itself.
 */
export const SELECTION_INSTRUCTION =
  'Read-only selection mask, not image content or a generated edit. White pixels select the current original image; black pixels preserve it. No asset or project revision was written.';

/**
 * Ends in a space because `PIXELS` follows directly.
 */
const GRADED =
  'These are read-only graded preview pixels using the requested color settings, not original ungraded pixels or a saved output. ';
const PIXELS =
  'Judge by the pixels that come along; the sizes stand here. Transparency is shown as a checkerboard. Frames prove nothing of the motion and the sound between them.';
/**
 * With a region of 400 pixels from x 400, shown 1024 wide, u=0 gives about 399.7 and is clamped to
 * 400; u=1023 gives about 799.3 and is clamped to 799. In a source 4000 wide, 400 times 100/3999
 * is about 10.0025 percent.
 */
const REGION =
  ' This is a magnified region, not the whole image or added detail. frames[].view supplies rect=sourceRectanglePixels. Map a zero-based preview pixel index u to source pixel index s=clamp(rect.x+(u+0.5)*rect.width/previewWidth-0.5,rect.x,rect.x+rect.width-1); use the same formula for y/v/height. Multiply source pixel indices by sourcePixelIndexToMaskPercent.x/y to obtain full-source mask points; a source axis of size 1 maps to 0. sourceCropPercent describes crop edges, NOT mask-point percentages. Never use region-local percentages as full-source mask points or infer preserved content outside this view.';

/**
 * The general advice is always there. The warning about graded colours stands before it, the
 * mapping of a region after it.
 */
export const pictureInstruction = (view: { graded: boolean; magnified: boolean }): string =>
  (view.graded ? GRADED : '') + PIXELS + (view.magnified ? REGION : '');
