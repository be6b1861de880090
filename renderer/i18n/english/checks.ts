/** What a check of a story found. */
export const CHECKS_ENGLISH: Readonly<Record<string, string>> = {
  张力变化不足: 'Too little tension',
  张力突变: 'Sudden tension',
  高潮强度偏弱: 'Weak climax',
  高张力持续过久: 'Tense for too long',
  '连续至少三个段落保持在 75 以上，缺少释放会削弱后续高潮的辨识度。':
    'Three parts or more stay above 75. Without a release, the climax after them stands out less.',
  高潮后缺少释放: 'No release after the climax',
  升压缺少铺垫: 'A rise without a setup',
};
